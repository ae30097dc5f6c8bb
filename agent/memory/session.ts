// A session's history on disk. A message is in the file before the turn goes on, so a killed agent continues where it
// was. Only one process adds lines; others may blank them where they stand.

import { appendFileSync, mkdirSync, readFileSync, renameSync, statSync, truncateSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Message } from '../model/message.ts';
import {
  beginsTurn,
  contentOf,
  type Entry,
  lineOf,
  type NewEntry,
  type Place,
  rewriteLines,
  type Said,
  type Summary,
  sessionFile,
  type Withheld,
} from './lines.ts';

export const WITHHELD = '[This was left out: the model service refused its content.]';

export interface Recent {
  /** Stands for everything before the messages. */
  readonly summary: string;
  readonly messages: readonly Message[];
}

export class Session {
  /** The model that reads the history: what it refused is kept from it, but not from others. */
  reader = '';
  /** How many tokens the provider counts where we guess one; absent until it has told. */
  density: number | undefined;
  readonly #path: string;
  #entries: Entry[] = [];
  /** The newest entries, as long as they can't be written. */
  #unwritten: Entry[] = [];
  /** How much of the file is known here; another process wrote when it differs. */
  #size = 0;
  #torn: Place | undefined;

  constructor(home: string, id: string) {
    this.#path = sessionFile(home, id);
  }

  /** Reads what another process changed. False: a part of the history was lost, and the rest now lies beside its old place. */
  refresh(): boolean {
    const size = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
    if (size === this.#size) return true;
    const { lines, torn, damaged } = contentOf(size > 0 ? readFileSync(this.#path) : Buffer.alloc(0));
    const isDamaged = damaged.length > 0;
    if (isDamaged) renameSync(this.#path, `${this.#path}.damaged-${Date.now()}`);
    this.#entries = isDamaged ? [] : lines.map(({ entry }) => entry);
    this.#size = isDamaged ? 0 : size;
    this.#torn = torn;
    for (const entry of this.#unwritten.splice(0)) this.#take(entry);
    return !isDamaged;
  }

  get isEmpty(): boolean {
    return this.#entries.length === 0;
  }

  /** What followed the message that began this turn; nothing when it isn't the latest one. */
  after(turnId: string): readonly Message[] | undefined {
    const start = this.#entries.findLastIndex(beginsTurn);
    const request = this.#entries[start];
    if (request?.role !== 'user' || request.turn !== turnId) return undefined;
    return this.#entries.slice(start + 1).filter(isSaid) as Said[];
  }

  /** All that was said, also what a summary stands for. */
  get said(): readonly Message[] {
    return this.#entries.filter(isSaid) as Said[];
  }

  /** What a summary doesn't cover, and the summary. */
  get recent(): Recent {
    const summary = this.#summary;
    const messages = this.#entries.filter((entry) => isSaid(entry) && entry.number > (summary?.through ?? 0));
    return { summary: summary?.content ?? '', messages: this.#asRead(messages as Said[]) };
  }

  /** The person's first words, and the latest ones before a position in `recent.messages`. */
  requestsBefore(position: number): readonly string[] {
    const next = this.#numberAt(position) ?? Number.POSITIVE_INFINITY;
    const refused = this.#entries.findLast(
      (entry): entry is Summary => entry.role === 'summary' && entry.content === WITHHELD && this.#isOwn(entry),
    );
    const requests = this.#entries.filter(
      (entry) => beginsTurn(entry) && entry.number > (refused?.through ?? 0) && entry.number < next,
    ) as Said[];
    const ends = [...new Set([requests[0], requests.at(-1)])].filter((entry) => entry !== undefined);
    return this.#asRead(ends).map(({ content }) => content);
  }

  add(message: Message): void {
    if (beginsTurn(message as Said)) this.#dropOriginals();
    this.#append(message);
  }

  /** From now on this text stands for the oldest messages of `recent`. */
  summarise(content: string, count: number): void {
    const through = this.#numberAt(count - 1);
    const by = this.#summary?.by;
    if (through) this.#append({ role: 'summary', content, through, ...(by && { by }) });
  }

  /** The model refuses something among the oldest messages of `recent`: it gets none of them any more. */
  withholdOldest(count: number): void {
    const through = this.#numberAt(count - 1) ?? this.#summary?.through;
    if (through) this.#append({ role: 'summary', content: WITHHELD, through, by: this.reader });
  }

  /** The model refuses the newest messages, from this position in `recent` on: it gets a note in their place. */
  withholdFrom(position: number): void {
    const from = this.#numberAt(position);
    const through = this.#entries.at(-1)?.number;
    if (from && through) this.#append({ role: 'withheld', content: '', from, through, by: this.reader });
  }

  get #summary(): Summary | undefined {
    return this.#entries.findLast(
      (entry): entry is Summary => entry.role === 'summary' && (!entry.by || this.#isOwn(entry)),
    );
  }

  #isOwn({ by }: Summary | Withheld): boolean {
    return by === this.reader;
  }

  #numberAt(position: number): number | undefined {
    return (this.recent.messages[position] as Said | undefined)?.number;
  }

  #asRead(messages: readonly Said[]): readonly Said[] {
    const spans = this.#entries.filter((entry): entry is Withheld => entry.role === 'withheld' && this.#isOwn(entry));
    if (spans.length === 0) return messages;
    return messages.map((message) =>
      spans.some(({ from, through }) => from <= message.number && message.number <= through)
        ? withoutContent(message)
        : message,
    );
  }

  /** Signed thoughts count only behind the messages that they answered, as long as the turn runs. */
  #dropOriginals(): void {
    this.#entries = this.#entries.map((entry) => {
      if (entry.role !== 'assistant' || !entry.original) return entry;
      const { original: _, ...rest } = entry;
      return rest;
    });
  }

  #append(entry: NewEntry): void {
    if (!isSaid(entry)) this.#dropOriginals();
    this.#take(entry);
    this.#write();
  }

  #take(entry: NewEntry): void {
    const numbered = { ...entry, number: (this.#entries.at(-1)?.number ?? 0) + 1 } as Entry;
    this.#entries.push(numbered);
    this.#unwritten.push(numbered);
  }

  /** On a full disk this throws, and the next entry brings along what is missing. */
  #write(): void {
    // The line break goes first: a line that a killed process left unfinished stays alone.
    const text = this.#unwritten.map((entry) => `\n${lineOf(entry)}`).join('');
    mkdirSync(dirname(this.#path), { recursive: true });
    if (this.#torn) rewriteLines(this.#path, [[this.#torn, '']]);
    this.#torn = undefined;
    const size = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
    try {
      appendFileSync(this.#path, text, { mode: 0o600 });
    } catch (error) {
      // Half a line may have found room.
      if (statSync(this.#path, { throwIfNoEntry: false })?.isFile()) truncateSync(this.#path, size);
      throw error;
    }
    this.#unwritten = [];
    this.#size += Buffer.byteLength(text);
  }
}

const isSaid = ({ role }: NewEntry): boolean => role !== 'summary' && role !== 'withheld';

function withoutContent(message: Said): Said {
  if (message.role !== 'assistant') return { ...message, content: WITHHELD };
  const { number, calls } = message;
  const emptied = calls?.map((call) => ({ ...call, input: '{}' }));
  return { role: 'assistant', content: WITHHELD, number, ...(emptied && { calls: emptied }) };
}
