// Takes out of a session's file what a person took back, so that no trace of it stays, and says what went. A running
// agent notices that the file grew, and forgets it as well.

import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type ForgetReply, type ForgetRequest, MAX_EXPECT_TEXT } from '../contract.ts';
import { forgetGoal } from './goal.ts';
import {
  beginsTurn,
  type Content,
  contentOf,
  type Entry,
  isTurn,
  type Line,
  lineOf,
  rewriteLines,
  sessionFile,
} from './lines.ts';

type Change = readonly [line: Line, text: string];

const DAMAGE = '\0';

/** Nothing when there is no such session. */
export function forget(home: string, id: string, request: ForgetRequest): ForgetReply | undefined {
  const path = sessionFile(home, id);
  if (!existsSync(path)) return undefined;
  const { lines, torn, damaged } = contentOf(readFileSync(path));
  const turn = turnIn(lines, request);
  if (typeof turn === 'string') return { ok: false, reason: turn };
  const changes = request.part === 'text' ? withoutText(turn, request.text?.trim()) : turn.map(blanked);
  if (changes.length === 0) return { ok: false, reason: 'not_found' };
  erase(path, { lines, torn, damaged }, changes);
  const turnIds = changes.flatMap(([{ entry }]) => (entry.role === 'user' && entry.turn) || []);
  return { ok: true, forgotten: { messages: changes.length, turn_ids: turnIds } };
}

export interface RolledBack {
  readonly messages: number;
  /** With which the first of the turns began. */
  readonly request: string;
}

/** Takes the last turns back, or all from the one with this id on. Nothing when there are none. */
export function rollBack(home: string, id: string, turns: number | string): RolledBack | undefined {
  const path = sessionFile(home, id);
  if (!existsSync(path) || Number(turns) < 1) return undefined;
  const content = contentOf(readFileSync(path));
  const said = content.lines.filter(isSaid);
  const starts = said.flatMap(({ entry }, index) => (beginsTurn(entry) ? [index] : []));
  const isMeant = (start: number) => isTurn(said[start]?.entry, turns);
  const first = typeof turns === 'string' ? starts.find(isMeant) : (starts.at(-turns) ?? starts[0]);
  if (first === undefined) return undefined;
  const taken = said.slice(first);
  erase(path, content, taken.map(blanked));
  return { messages: taken.length, request: taken[0]?.entry.content ?? '' };
}

const isSaid = ({ entry }: Line) => entry.role !== 'summary' && entry.role !== 'withheld';

function erase(path: string, { lines, torn, damaged }: Content, changes: readonly Change[]): void {
  const lowest = Math.min(...changes.map(([{ entry }]) => entry.number));
  // A summary may tell what is to be forgotten; without it the messages themselves count again.
  const summaries = lines.filter(({ entry }) => entry.role === 'summary' && entry.through >= lowest);
  // Damage stays known, but not what stood there.
  const emptied = damaged.map((place) => [place, DAMAGE] as const);
  const unfinished = torn ? [[torn, ''] as const] : [];
  rewriteLines(path, [...changes, ...summaries.map(blanked), ...unfinished, ...emptied]);
  appendFileSync(path, '\n');
  eraseCopies(path);
}

const blanked = (line: Line): Change => [line, ''];

/** The beginning of a reply that will be said once more, as a whole. */
export function forgetCutOff(home: string, id: string): void {
  const path = sessionFile(home, id);
  if (!existsSync(path)) return;
  const last = contentOf(readFileSync(path)).lines.at(-1);
  if (last?.entry.role !== 'assistant' || !last.entry.isCutOff) return;
  rewriteLines(path, [blanked(last)]);
  appendFileSync(path, '\n');
}

export function forgetAll(home: string, id: string): void {
  forgetHistory(home, id);
  forgetGoal(home, id);
}

/** What the agent works towards stays. */
export function forgetHistory(home: string, id: string): void {
  const path = sessionFile(home, id);
  rmSync(path, { force: true });
  eraseCopies(path);
}

/** The lines that the request is about, or why there are none. */
function turnIn(lines: readonly Line[], request: ForgetRequest): readonly Line[] | 'not_found' | 'mismatch' {
  const { turn_id, user_turn = -1, part, expect_text = '' } = request;
  const said = lines.filter(isSaid);
  if (part === 'text' && !turn_id) return said;
  const starts = said.flatMap(({ entry }, index) => (beginsTurn(entry) ? [index] : []));
  const isWanted = (start: number, position: number) =>
    turn_id ? isTurn(said[start]?.entry, turn_id) : position === user_turn;
  const position = starts.findIndex(isWanted);
  const first = starts[position];
  if (first === undefined) return 'not_found';
  if (!endsWith(said[first]?.entry.content ?? '', expect_text.trim())) return 'mismatch';
  return said.slice(part === 'assistant' ? first + 1 : first, starts[position + 1]);
}

/** Before the text, earlier messages may be told again. A long one comes without its end. */
const endsWith = (content: string, expected: string) =>
  content.trimEnd().endsWith(expected) || (expected.length >= MAX_EXPECT_TEXT && content.includes(expected));

/** What the agent got along with another message, or as an addition to a running turn, is a part of the person's words. */
function withoutText(lines: readonly Line[], wanted = ''): Change[] {
  const found = lines.filter(({ entry }) => entry.role === 'user' && wanted !== '' && entry.content.includes(wanted));
  return found.map((line) => {
    const content = line.entry.content.replaceAll(wanted, '').trim();
    if (!content && !beginsTurn(line.entry)) return blanked(line);
    return [line, lineOf({ ...line.entry, content: content || '…' } as Entry)];
  });
}

/** What is forgotten may stand in copies of damaged files as well, and nobody reads them again. */
function eraseCopies(path: string): void {
  const folder = dirname(path);
  try {
    const copies = readdirSync(folder).filter((name) => name.startsWith(`${basename(path)}.damaged-`));
    for (const name of copies) rmSync(join(folder, name), { force: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}
