// Where conversations come from: forks link both ways, rollbacks name the files that they restored. Also which
// conversations work in a copy of their repository.

import type { Log } from '../../base/log/log.ts';
import { type Loose, list, number, record, text } from '../../base/loose.ts';
import type { ConversationLineage, ForkLink, Rollback } from '../../bridge/requests/chatCommands.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { isConversationId } from './conversation.ts';
import { ConversationRecords } from './conversationRecords.ts';

/**
 * Beyond this the oldest links go, since new ones are added at the end.
 */
const MAX_FORKS_PER_CONVERSATION = 100;
const MAX_ROLLBACKS_PER_CONVERSATION = 50;
/**
 * Here the first ones stay, unlike with forks and rollbacks.
 */
const MAX_FILES_PER_ROLLBACK = 200;
/**
 * A longer title is cut to this length.
 */
const MAX_TITLE = 200;
/**
 * A longer path is left out whole, because a cut one would name a different file.
 */
const MAX_PATH = 4096;

export type { ConversationLineage, ForkLink, Rollback };

export interface Fork {
  readonly sourceId: string;
  readonly newId: string;
  readonly sourceTitle: string;
  readonly newTitle: string;
  /**
   * Anything but a whole number is stored as 0, and so is a negative one.
   */
  readonly beforeUserTurn: number;
  readonly at?: number;
}

/**
 * The id is the key of the record and isn't repeated in it. A worktree that is off is simply
 * absent.
 */
type LineageRecord = Partial<Omit<ConversationLineage, 'conversationId'>> & { readonly worktree?: true };

export class Lineage {
  readonly #records: ConversationRecords<LineageRecord>;

  constructor({ scope, log }: { readonly scope: Pick<AccountScope, 'accountPath'>; readonly log: Log }) {
    this.#records = new ConversationRecords({ scope, fileName: 'conversation-lineage.json', parse, log });
  }

  /**
   * Does nothing unless both ids are valid and differ; otherwise one side would have a link
   * without its counterpart, or a conversation would descend from itself.
   */
  recordFork({ sourceId, newId, sourceTitle, newTitle, beforeUserTurn, at = Date.now() }: Fork): void {
    if (!isConversationId(sourceId) || !isConversationId(newId) || sourceId === newId) return;
    // Goes through forkLinks for the same limits as stored links. The id was checked above, so
    // there is one result.
    const [source] = forkLinks([{ conversationId: sourceId, title: sourceTitle, beforeUserTurn, at }]);
    const fork = { conversationId: newId, title: newTitle, beforeUserTurn, at };
    this.#records.update(newId, (before) => ({ ...before, forkedFrom: source }));
    // Spreading the record first keeps its rollbacks and worktree. Links aren't compared, so
    // recording the same fork twice lists it twice.
    this.#records.update(sourceId, (before) => ({ ...before, forks: forkLinks([...(before.forks ?? []), fork]) }));
  }

  recordRollback(conversationId: string, turns: number, changedFiles: readonly string[], at = Date.now()): void {
    this.#records.update(conversationId, (before) => ({
      ...before,
      rollbacks: rollbacks([...(before.rollbacks ?? []), { at, turns, changedFiles }]),
    }));
  }

  /**
   * A conversation without a record gets empty lists, and forkedFrom appears only if there is one.
   */
  getLineage(conversationId: string): ConversationLineage {
    const { forkedFrom, forks = [], rollbacks = [] } = this.#records.get(conversationId) ?? {};
    return { conversationId, ...(forkedFrom && { forkedFrom }), forks, rollbacks };
  }

  setWorktreeEnabled(conversationId: string, enabled: boolean): void {
    // Off becomes undefined rather than false, as the type allows nothing but true.
    this.#records.update(conversationId, (before) => ({ ...before, worktree: enabled || undefined }));
  }

  isWorktreeEnabled(conversationId: string): boolean {
    return this.#records.get(conversationId)?.worktree === true;
  }

  /**
   * Links to this conversation in the records of others aren't touched: a source still lists a
   * fork that was forgotten.
   */
  forgetLineage(conversationId: string): void {
    this.#records.forget(conversationId);
  }
}

/**
 * Stored data passes through the same helpers as new data, so the limits hold for a file with
 * longer lists too.
 */
const parse = ({ forkedFrom, forks, rollbacks: undone, worktree }: Loose): LineageRecord => ({
  forkedFrom: forkLinks([forkedFrom])[0],
  forks: forkLinks(list(forks)),
  rollbacks: rollbacks(list(undone)),
  worktree: worktree === true || undefined,
});

/**
 * Cuts after filtering, so entries with invalid ids take no places from valid ones.
 */
const forkLinks = (links: readonly unknown[]): ForkLink[] =>
  links
    .map(record)
    .flatMap(({ conversationId, title, beforeUserTurn, at }) =>
      isConversationId(conversationId)
        ? [
            {
              conversationId,
              title: text(title).slice(0, MAX_TITLE),
              beforeUserTurn: count(beforeUserTurn),
              at: number(at),
            },
          ]
        : [],
    )
    .slice(-MAX_FORKS_PER_CONVERSATION);

/**
 * Can cut first, because no entry is dropped here: a malformed one stays, with 0 turns if those
 * are unusable.
 */
const rollbacks = (entries: readonly unknown[]): Rollback[] =>
  entries
    .slice(-MAX_ROLLBACKS_PER_CONVERSATION)
    .map(record)
    .map(({ at, turns, changedFiles }) => ({ at: number(at), turns: count(turns), changedFiles: paths(changedFiles) }));

function paths(value: unknown): string[] {
  const valid = list(value).filter((path): path is string => {
    return typeof path === 'string' && path !== '' && path.length <= MAX_PATH;
  });
  // Duplicates go before the cut so that they use up no places; a Set keeps the order of first
  // appearance.
  return [...new Set(valid)].slice(0, MAX_FILES_PER_ROLLBACK);
}

/** A whole number of 0 or more. */
const count = (value: unknown): number => (Number.isInteger(value) ? Math.max(number(value), 0) : 0);
