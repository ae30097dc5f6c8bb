// A session's history on disk, one JSON line for each message. A message is in the file before the turn goes on, so a
// killed agent continues where it was. Several processes may use one file: lines are only ever appended, or blanked
// where they stand.

import {
  appendFileSync,
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { sha256Hex } from '../../src/base/digest.ts';
import { number, record, text } from '../../src/base/loose.ts';
import type { Message } from '../model/message.ts';

/** Stands for everything up to a message's number. */
interface Summary {
  readonly role: 'summary';
  readonly content: string;
  readonly through: number;
}

/** Numbers rise along the file. */
type Entry = (Message | Summary) & { readonly number: number };

interface Line {
  readonly entry: Entry;
  readonly start: number;
  readonly length: number;
}

export interface Removal {
  /** Counted from 0. */
  readonly userTurn: number;
  /** "turn": the person's message with all that followed from it; "assistant": only what followed. */
  readonly part: 'turn' | 'assistant';
  /** Nothing is removed unless the person's message ends with this: before it, earlier ones may be told again. */
  readonly expected: string;
}

export class Session {
  readonly #path: string;
  #entries: Entry[] = [];
  /** How much of the file is known here; another process writes when it grows beyond. */
  #size = 0;

  constructor(home: string, id: string) {
    this.#path = join(home, 'conversations', `${sha256Hex(id)}.jsonl`);
  }

  /** Reads what another process changed. False: the file was damaged beyond use and now lies beside its old place. */
  refresh(): boolean {
    const size = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
    if (size === this.#size) return true;
    const bytes = size > 0 ? readFileSync(this.#path) : Buffer.alloc(0);
    this.#entries = linesOf(bytes).map(({ entry }) => entry);
    this.#size = bytes.length;
    if (this.#entries.length > 0 || bytes.toString().trim() === '') return true;
    renameSync(this.#path, `${this.#path}.damaged-${Date.now()}`);
    this.#size = 0;
    return false;
  }

  get isEmpty(): boolean {
    return this.#entries.length === 0;
  }

  /** What a summary doesn't cover, and the summary. */
  get recent(): { readonly summary: string; readonly messages: readonly Message[] } {
    const summary = this.#entries.findLast((entry) => entry.role === 'summary');
    const messages = this.#entries.filter(
      (entry): entry is Message & Entry => entry.role !== 'summary' && entry.number > (summary?.through ?? 0),
    );
    return { summary: summary?.content ?? '', messages };
  }

  add(message: Message): void {
    this.#append(message);
  }

  /** From now on this text stands for the oldest messages of `recent`. */
  summarise(content: string, count: number): void {
    const last = this.recent.messages[count - 1] as Entry | undefined;
    if (last) this.#append({ role: 'summary', content, through: last.number });
  }

  /** Takes messages out for good, also out of the file. Answers why nothing was removed. */
  remove({ userTurn, part, expected }: Removal): 'not_found' | 'mismatch' | undefined {
    const lines = linesOf(readFileSync(this.#path));
    const starts = lines.flatMap(({ entry }, index) => (beginsTurn(entry) ? [index] : []));
    const first = starts[userTurn];
    const trigger = lines[first ?? -1]?.entry;
    if (first === undefined || !trigger) return 'not_found';
    if (!trigger.content.trimEnd().endsWith(expected.trim())) return 'mismatch';

    const turn = lines.slice(part === 'turn' ? first : first + 1, starts[userTurn + 1]);
    const lowest = turn[0]?.entry.number ?? Number.POSITIVE_INFINITY;
    // A summary may tell what is to be forgotten; without it the messages themselves count again.
    const summaries = lines.filter(({ entry }) => entry.role === 'summary' && entry.through >= lowest);
    const file = openSync(this.#path, 'r+');
    for (const { start, length } of new Set([...turn, ...summaries]))
      writeSync(file, Buffer.alloc(length, ' '), 0, length, start);
    closeSync(file);
    // The file grows, so that a running agent notices.
    appendFileSync(this.#path, '\n');
    return undefined;
  }

  /** Forgets the whole session. */
  erase(): void {
    rmSync(this.#path, { force: true });
  }

  #append(content: Message | Summary): void {
    const entry = { ...content, number: (this.#entries.at(-1)?.number ?? 0) + 1 };
    // The line break goes first: a line that a killed process left unfinished stays alone.
    const line = `\n${JSON.stringify(entry, (name, value) => (name === 'thoughts' ? undefined : value))}`;
    mkdirSync(dirname(this.#path), { recursive: true });
    appendFileSync(this.#path, line, { mode: 0o600 });
    this.#entries.push(entry);
    this.#size += Buffer.byteLength(line);
  }
}

const beginsTurn = (entry: Entry) => entry.role === 'user' && !entry.steer;

/** Unreadable lines are passed over. */
function linesOf(bytes: Buffer): Line[] {
  const lines: Line[] = [];
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf('\n', start);
    const length = (end < 0 ? bytes.length : end) - start;
    const entry = entryIn(bytes.toString('utf8', start, start + length));
    if (entry) lines.push({ entry, start, length });
    start += length + 1;
  }
  return lines;
}

function entryIn(line: string): Entry | undefined {
  if (line.trim() === '') return undefined;
  try {
    const entry = record(JSON.parse(line));
    const isEntry = text(entry.role) !== '' && typeof entry.content === 'string' && number(entry.number) > 0;
    return isEntry ? (entry as unknown as Entry) : undefined;
  } catch {
    return undefined;
  }
}
