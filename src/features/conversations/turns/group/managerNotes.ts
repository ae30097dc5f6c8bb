// What the project manager keeps in mind of each task's discussion: the latest summary, and how far it goes. A note that can't
// be read now is never written over, and of two changes at once none is lost.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../../base/digest.ts';
import { list, number, record, text } from '../../../../base/loose.ts';
import { type OneAtATime, workQueue } from '../../../../base/workQueue.ts';
import { AccountFile } from '../../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../../core/accounts/accountScope.ts';

const FOLDER = 'pm-notes';
const plainId = /^[\w-]{1,128}$/;

export interface PmNote {
  readonly taskId: string;
  /** Markdown; empty when nothing was summed up yet. */
  readonly summary: string;
  /** `by`: "system" for what kept the project manager from its work. */
  readonly decisions: readonly { readonly at: string; readonly by: string; readonly what: string }[];
  readonly pendingItems: readonly { readonly what: string; readonly owner: string }[];
  readonly blockers: readonly unknown[];
  readonly lastCheckpoint: PmCheckpoint | null;
  readonly updatedAt: string;
}

/** Up to where the discussion is summed up. */
export interface PmCheckpoint {
  /** How many lines there were. */
  readonly hop: number;
  /** The last of them. */
  readonly utteranceId: string | null;
  readonly at: string;
}

export class PmNoteStore {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  readonly #now: () => number;
  /** By task. */
  readonly #queues = new Map<string, OneAtATime>();

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    this.#scope = scope;
    this.#now = now;
  }

  get(taskId: string): PmNote {
    return this.#fileOf(taskId).read();
  }

  /**
   * `change` gives the new note; it may take its time, for changes of one note wait for each other. Nothing is kept when the
   * note was to be forgotten meanwhile.
   */
  update(taskId: string, change: (note: PmNote) => PmNote | Promise<PmNote>): Promise<PmNote | undefined> {
    const queue = this.#queues.get(taskId) ?? workQueue();
    this.#queues.set(taskId, queue);
    return queue(async () => {
      const file = this.#fileOf(taskId);
      const note = { ...(await change(file.read())), updatedAt: this.#time() };
      if (this.#queues.get(taskId) !== queue) return undefined;
      file.write(note);
      return note;
    });
  }

  setCheckpoint(taskId: string, hop: number, utteranceId: string | null): Promise<PmNote | undefined> {
    return this.update(taskId, (note) => ({ ...note, lastCheckpoint: { hop, utteranceId, at: this.#time() } }));
  }

  forget(taskId: string): void {
    rmSync(this.#scope.accountPath(FOLDER, nameOf(taskId)), { force: true });
    this.#queues.delete(taskId);
  }

  #fileOf(taskId: string): AccountFile<PmNote> {
    return new AccountFile(this.#scope, join(FOLDER, nameOf(taskId)), (stored) => this.#parse(taskId, stored));
  }

  #parse(taskId: string, stored: unknown): PmNote {
    const { summary, decisions, pendingItems, blockers, lastCheckpoint, updatedAt } = record(stored);
    const { hop, utteranceId, at } = record(lastCheckpoint);
    return {
      taskId,
      summary: text(summary),
      decisions: records(decisions, ['at', 'by', 'what']),
      pendingItems: records(pendingItems, ['what', 'owner']),
      blockers: list(blockers),
      lastCheckpoint: at ? { hop: number(hop), utteranceId: text(utteranceId) || null, at: text(at) } : null,
      updatedAt: text(updatedAt) || this.#time(),
    };
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }
}

const nameOf = (taskId: string): string =>
  `${plainId.test(taskId) ? taskId : `~${sha256Hex(taskId).slice(0, 32)}`}.json`;

/** Each with these texts. */
const records = <Field extends string>(stored: unknown, fields: readonly Field[]): Record<Field, string>[] =>
  list(stored)
    .map(record)
    .map((entry) => Object.fromEntries(fields.map((field) => [field, text(entry[field])])) as Record<Field, string>);
