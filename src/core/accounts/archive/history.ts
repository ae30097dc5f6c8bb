// What was exported from an account's home and imported into it, the newest first. The migration key isn't kept.

import { join } from 'node:path';
import { StateFile } from '../../../base/files/stateFile.ts';
import { list, record, text } from '../../../base/loose.ts';
import type { DataMove } from '../../../bridge/requests/dataMoves.ts';

/**
 * `add` puts the newest in front, so with 50 moves stored, one more pushes the oldest out.
 */
const MAX_MOVES = 50;
/**
 * `parseMoves` reads a status outside this list as 'staged'.
 */
const STATUSES: readonly DataMove['status'][] = ['staged', 'done', 'partly', 'failed'];

export class MoveHistory {
  readonly #file: StateFile<readonly DataMove[]>;

  constructor(home: string) {
    // `parseMoves` is a constant declared further down. That works since the constructor runs only
    // after the whole module has been evaluated.
    this.#file = new StateFile(join(home, 'data-migration', 'history.json'), parseMoves);
  }

  all(): readonly DataMove[] {
    return this.#file.read();
  }

  add(move: DataMove): void {
    this.#file.write([move, ...this.all()].slice(0, MAX_MOVES));
  }

  /** Nothing happens when it isn't there any more. */
  setStatus(id: string, status: DataMove['status']): void {
    this.#file.write(this.all().map((move) => (move.id === id ? { ...move, status } : move)));
  }
}

/**
 * Reads an odd entry rather than rejecting it: a type other than 'export' counts as 'import', and
 * a binding other than 'account' as 'none'.
 */
const parseMoves = (stored: unknown): DataMove[] =>
  list(stored)
    .map(record)
    .flatMap(({ id, type, at, file, binding, categories, status }) => ({
      id: text(id),
      type: type === 'export' ? type : 'import',
      at: text(at),
      file: text(file),
      binding: binding === 'account' ? binding : 'none',
      categories: list(categories).filter((category) => typeof category === 'string'),
      status: STATUSES.find((known) => known === status) ?? 'staged',
    }));
