// One account's workspaces in their file. Changes show at once and are written together a moment later. A damaged file is
// set aside; one that can't be read now is never written over: what is new is merged with it once it can be read.

import { readFileSync, statSync } from 'node:fs';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { hasPendingWrite, writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { parseJsonFile, quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import { newRetryBudget, retryOnLock } from '../../../base/files/lockRetry.ts';
import { TextBuffer } from '../../../base/files/textBuffer.ts';
import type { Log } from '../../../base/log/log.ts';
import { workspacesOf } from './storedWorkspaces.ts';
import type { TaskWorkspace, WorkspaceTask } from './task.ts';
import { allIds, withAdded } from './tree.ts';

const SOURCE = 'workspaceStore';

export interface TaskFileNeeds {
  readonly log: Log;
  /** Puts in order what was read; the same list where there is nothing to do. */
  readonly settle: (workspaces: readonly TaskWorkspace[]) => readonly TaskWorkspace[];
}

export class TaskFile {
  readonly path: string;
  readonly #needs: TaskFileNeeds;
  readonly #budget = newRetryBudget();
  /** Records never change, so each is put into words once. */
  readonly #texts = new WeakMap<WorkspaceTask, Uint8Array>();
  readonly #buffer = new TextBuffer();
  #workspaces: readonly TaskWorkspace[] = [];
  #state: 'new' | 'read' | 'unreadable' = 'new';
  /** Of the file as it was last read or written. */
  #modifiedAt = 0;
  #written: Promise<Error | undefined> = Promise.resolve(undefined);
  /** All that was there when the file could no longer be read: anything else is new. */
  #idsBefore: ReadonlySet<string> = new Set();

  constructor(path: string, needs: TaskFileNeeds) {
    this.path = path;
    this.#needs = needs;
  }

  /** As they are now, also when another program has written the file. */
  get workspaces(): readonly TaskWorkspace[] {
    // Between a write and the news of it the file looks like somebody else's.
    const isForeign = () =>
      !hasPendingWrite(this.path) && (modifiedAt(this.path) ?? this.#modifiedAt) !== this.#modifiedAt;
    if ((this.#state !== 'read' || isForeign()) && this.#read()) this.#save();
    return this.#workspaces;
  }

  set workspaces(changed: readonly TaskWorkspace[]) {
    this.#workspaces = changed;
    this.#save();
  }

  /** Ends when all is on disk as it is now; fails when that can't be. */
  async saved(): Promise<void> {
    const error = await this.#written;
    if (error) throw error;
  }

  /** True when there is something to write. */
  #read(): boolean {
    const time = modifiedAt(this.path);
    let content: string;
    try {
      content = retryOnLock(() => readFileSync(this.path, 'utf8'), { budget: this.#budget });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return this.#failToRead(messageOf(error));
      // A file that vanishes takes nothing with it.
      return this.#state !== 'read' && this.#take([], time);
    }
    let stored: readonly TaskWorkspace[];
    try {
      stored = workspacesOf(parseJsonFile(content));
    } catch (error) {
      const { log } = this.#needs;
      const copy = quarantineCorruptFile(this.path, messageOf(error), (message) => log.warn(SOURCE, message));
      return copy === undefined ? this.#failToRead(messageOf(error)) : this.#take([]);
    }
    return this.#take(stored, time);
  }

  #take(stored: readonly TaskWorkspace[], time = 0): boolean {
    const merged = this.#state === 'unreadable' ? withAdded(stored, this.#workspaces, this.#idsBefore) : stored;
    this.#workspaces = this.#needs.settle(merged);
    this.#state = 'read';
    this.#modifiedAt = time;
    // What couldn't be written before still waits.
    return this.#workspaces !== stored || hasPendingWrite(this.path);
  }

  #failToRead(error: string): false {
    if (this.#state !== 'unreadable') {
      this.#idsBefore = allIds(this.#workspaces);
      this.#needs.log.warn(SOURCE, '读 workspaces.json 失败，暂不写入、稍后重读:', { error });
    }
    this.#state = 'unreadable';
    return false;
  }

  #save(): void {
    this.#written = writeFileCoalesced(this.path, () => this.#content(), {
      onWritten: () => {
        this.#modifiedAt = modifiedAt(this.path) ?? 0;
      },
      onError: ({ message: error }) => {
        const message =
          this.#state === 'read'
            ? '保存 workspaces.json 失败:'
            : 'workspaces.json 读不出来，本次改动只留在内存、不写盘（防覆盖原文件）';
        this.#needs.log.error(SOURCE, message, { error });
      },
    });
  }

  #content(): Uint8Array {
    if (this.#state !== 'read') this.#read();
    if (this.#state !== 'read') throw new Error('unreadable');
    const texts = this.#workspaces.map(({ departments, ...workspace }) =>
      withList(
        workspace,
        'departments',
        departments.map(({ tasks, ...department }) =>
          withList(
            department,
            'tasks',
            tasks.map((task) => [this.#textOf(task)]),
          ),
        ),
      ),
    );
    return this.#buffer.join(listOf(texts));
  }

  #textOf(task: WorkspaceTask): Uint8Array {
    const known = this.#texts.get(task) ?? Buffer.from(JSON.stringify(task));
    this.#texts.set(task, known);
    return known;
  }
}

type Pieces = readonly (string | Uint8Array)[];

const listOf = (items: readonly Pieces[]): Pieces => [
  '[',
  ...items.flatMap((pieces, index) => (index > 0 ? [',', ...pieces] : pieces)),
  ']',
];
/** The JSON text of a record with one more field. */
const withList = (record: object, field: string, items: readonly Pieces[]): Pieces => [
  `${JSON.stringify(record).slice(0, -1)},"${field}":`,
  ...listOf(items),
  '}',
];

/** Nothing when there is no file to look at, or nobody can look at it now. */
function modifiedAt(path: string): number | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false })?.mtimeMs;
  } catch {
    return undefined; // a network drive that is gone for a moment, for example
  }
}
