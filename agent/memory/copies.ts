// A session's history as the beginning of another one.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { beginsTurn, contentOf, sessionFile } from './lines.ts';

/** Copies all that was said before this turn, counted from 0. Gives the number of turns; nothing without a history. */
export function copyBefore(home: string, id: string, turn: number, newId: string): number | undefined {
  const path = sessionFile(home, id);
  if (!existsSync(path)) return undefined;
  const bytes = readFileSync(path);
  const starts = contentOf(bytes).lines.filter(({ entry }) => beginsTurn(entry));
  const copy = sessionFile(home, newId);
  mkdirSync(dirname(copy), { recursive: true });
  writeFileSync(copy, bytes.subarray(0, starts[turn]?.start), { mode: 0o600, flag: 'wx' });
  return Math.min(turn, starts.length);
}
