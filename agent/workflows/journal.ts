// What the agents of a run finish, on disk before anybody hears of it: a later run of the same shards takes it over, and goes
// on with the histories of those that were at work. Such a run has all of it in its own journal.

import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicSync } from '../../src/base/files/atomicWrite.ts';
import { jsonIn, type Loose, record, text } from '../../src/base/loose.ts';
import type { DynamicJournal, DynamicResult } from '../contract.ts';
import { forgetAll } from '../memory/forget.ts';

const FOLDER = 'workflow-journals';
/** Nobody goes on with a run after so long. */
const KEPT_DAYS = 30;
const DAY_MS = 24 * 60 * 60 * 1000;

/** A line of the file: an agent begins, with this history, may have done something outside, or has finished. */
type Line =
  | { readonly label: string; readonly session: string }
  | { readonly label: string; readonly acted: true }
  | { readonly label: string; readonly result: DynamicResult };

export class Journal {
  readonly #home: string;
  readonly #path: string;
  readonly #results = new Map<string, DynamicResult>();
  /** Histories of agents that haven't finished. */
  readonly #sessions = new Map<string, string>();
  readonly #acting = new Set<string>();
  /** How many results earlier runs have left. */
  readonly replayed: number;

  constructor(home: string, runId: string, earlier: readonly string[]) {
    this.#home = home;
    this.#path = fileOf(home, runId);
    const source = [runId, ...earlier].map((id) => linesIn(home, id)).find((lines) => lines.length > 0) ?? [];
    for (const line of source) this.#take(line);
    // Whatever failed is tried again, unless that might do something outside twice.
    for (const [label, result] of this.#results) {
      if (!result.ok && !this.#acting.has(label)) this.#results.delete(label);
    }
    this.replayed = this.#results.size;
    const results = [...this.#results].map(([label, result]) => ({ label, result }));
    const sessions = [...this.#sessions].map(([label, session]) => ({ label, session }));
    const acting = [...this.#acting].map((label) => ({ label, acted: true }) as const);
    writeFileAtomicSync(this.#path, [...results, ...sessions, ...acting].map(written).join(''));
  }

  resultOf(label: string): DynamicResult | undefined {
    return this.#results.get(label);
  }

  /** The history with which the agent works: an earlier one where it had begun. */
  begin(label: string): string {
    const known = this.#sessions.get(label);
    if (known) return known;
    const session = `helper-${crypto.randomUUID()}`;
    this.#add({ label, session });
    return session;
  }

  noteActing(label: string): void {
    if (!this.#acting.has(label)) this.#add({ label, acted: true });
  }

  /** Somebody may have done something outside and has no result: from the beginning, it might be done twice. */
  get mayHaveActedInVain(): boolean {
    return [...this.#acting].some((label) => !this.#results.get(label)?.ok);
  }

  finish(label: string, result: DynamicResult): void {
    const session = this.#sessions.get(label);
    this.#add({ label, result });
    if (session) forgetAll(this.#home, session);
  }

  #add(line: Line): void {
    appendFileSync(this.#path, written(line));
    this.#take(line);
  }

  #take(line: Line): void {
    if ('session' in line) this.#sessions.set(line.label, line.session);
    if ('acted' in line) this.#acting.add(line.label);
    if (!('result' in line)) return;
    this.#results.set(line.label, line.result);
    this.#sessions.delete(line.label);
  }
}

/** Nothing when there is none of this name. */
export function readJournal(home: string, runId: string): DynamicJournal | undefined {
  if (!existsSync(fileOf(home, runId))) return undefined;
  const finished = linesIn(home, runId).flatMap((line) => ('result' in line ? [line] : []));
  return { journal: finished.map(({ label, result }) => ({ result: { label, ...result } })) };
}

/** With the histories of whoever never finished. What can't be read or removed stays. */
export function dropOldJournals(home: string, now = Date.now()): void {
  const folder = join(home, FOLDER);
  const isThere = statSync(folder, { throwIfNoEntry: false })?.isDirectory();
  for (const name of isThere ? readdirSync(folder) : []) {
    const path = join(folder, name);
    try {
      if (statSync(path).mtimeMs > now - KEPT_DAYS * DAY_MS) continue;
      for (const line of linesOfFile(path)) if ('session' in line) forgetAll(home, line.session);
      rmSync(path, { force: true });
    } catch (error) {
      console.error(`${error}`);
    }
  }
}

const fileOf = (home: string, runId: string) => join(home, FOLDER, `${encodeURIComponent(runId)}.jsonl`);

const linesIn = (home: string, runId: string): readonly Line[] => linesOfFile(fileOf(home, runId));

/** The line break goes first: a line that a killed process left unfinished stays alone. */
const written = (line: Line) => `\n${JSON.stringify(line)}`;

function linesOfFile(path: string): readonly Line[] {
  if (!existsSync(path)) return [];
  const lines: Loose[] = readFileSync(path, 'utf8')
    .split('\n')
    .map((line) => record(jsonIn(line)));
  return lines.filter(
    ({ label, session, acted, result }) => text(label) && (text(session) || acted || result),
  ) as unknown as Line[];
}
