// A session's history as the beginning of another one.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { beginsTurn, contentOf, isTurn, sessionFile } from './lines.ts';

/** Copies all that was said before this turn: its id, or its place from 0 on. Gives the number of turns; nothing without it. */
export function copyBefore(home: string, id: string, turn: number | string, newId: string): number | undefined {
  const path = sessionFile(home, id);
  if (!existsSync(path)) return undefined;
  const bytes = readFileSync(path);
  const starts = contentOf(bytes).lines.filter(({ entry }) => beginsTurn(entry));
  const position = typeof turn === 'string' ? starts.findIndex(({ entry }) => isTurn(entry, turn)) : turn;
  if (position < 0) return undefined;
  const copy = sessionFile(home, newId);
  mkdirSync(dirname(copy), { recursive: true });
  writeFileSync(copy, bytes.subarray(0, starts[position]?.start), { mode: 0o600, flag: 'wx' });
  return Math.min(position, starts.length);
}
