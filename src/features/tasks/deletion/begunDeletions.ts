// Which deletions are under way, on disk before the first thing goes. Whoever ends the application in the middle of one finds
// neither the task again nor half of it: the next start ends the deletion.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, record, text } from '../../../base/loose.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';

/** What belongs to a task, read before it leaves the store. */
export interface TaskDataRef {
  readonly taskId: string;
  /** Where its runs work; absent where that can't be told. */
  readonly root?: string;
  readonly runIds: readonly string[];
  /** The transcripts of its group, earlier ones too. */
  readonly sessions: readonly string[];
}

export class BegunDeletions {
  readonly #file: AccountFile<readonly TaskDataRef[]>;
  readonly #log: Pick<Log, 'warn'>;

  constructor(scope: Pick<AccountScope, 'accountPath'>, log: Pick<Log, 'warn'>) {
    this.#file = new AccountFile(scope, 'begun-task-deletions.json', (stored) => list(stored).flatMap(refsOf));
    this.#log = log;
  }

  all(): readonly TaskDataRef[] {
    return this.#file.read();
  }

  has(taskId: string): boolean {
    return this.all().some((ref) => ref.taskId === taskId);
  }

  begin(refs: readonly TaskDataRef[]): void {
    if (refs.length > 0) this.#write([...this.#except(refs), ...refs]);
  }

  end(refs: readonly TaskDataRef[]): void {
    if (refs.length > 0) this.#write(this.#except(refs));
  }

  #except(refs: readonly TaskDataRef[]): readonly TaskDataRef[] {
    return this.all().filter(({ taskId }) => !refs.some((ref) => ref.taskId === taskId));
  }

  /** On a full disk people delete all the more. */
  #write(refs: readonly TaskDataRef[]): void {
    try {
      this.#file.write(refs);
    } catch (error) {
      this.#log.warn('workspace', '删任务数据：进行中的删除记不下来', { error: messageOf(error) });
    }
  }
}

function refsOf(stored: unknown): TaskDataRef[] {
  const { taskId, root, runIds, sessions } = record(stored);
  const idsIn = (ids: unknown) => list(ids).flatMap((id) => text(id) || []);
  if (!text(taskId)) return [];
  return [
    { taskId: text(taskId), ...(text(root) && { root: text(root) }), runIds: idsIn(runIds), sessions: idsIn(sessions) },
  ];
}
