// What the user has made the application forget lately. Older turns of a chat may still tell it, so its agent is told not to
// count on them.

import { list, number, record, text } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import { AccountFile } from '../../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { describeLocalTime } from '../../context/localTime.ts';

const MAX_ENTRIES = 50;
const TOMBSTONE_WINDOW_MS = 14 * 24 * 3_600_000;

export interface MemoryDeletion {
  /** Milliseconds since 1970. */
  readonly at: number;
  readonly kind: string;
}

export class MemoryDeletions {
  readonly #file: AccountFile<{ readonly deletions: readonly MemoryDeletion[] }>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'memory-deletions.json', (stored) => ({
      deletions: list(record(stored).deletions)
        .map(record)
        .filter(({ at }) => Number.isFinite(at))
        .map(({ at, kind }) => ({ at: number(at), kind: text(kind) || 'memory' })),
    }));
  }

  readTombstones(): readonly MemoryDeletion[] {
    return this.#file.read().deletions;
  }

  /** Never fails: the memory is gone all the same. */
  recordMemoryDeletion(kind = 'memory', at = Date.now()): void {
    try {
      this.#file.write({ deletions: [...this.readTombstones(), { at, kind }].slice(-MAX_ENTRIES) });
    } catch {
      // Only a later reminder of it is lost.
    }
  }
}

/** Empty when there is nothing to say. */
export function memoryDeletionNote(deletions: readonly MemoryDeletion[], now = Date.now()): string {
  const recent = deletions.map(({ at }) => at).filter((at) => at <= now && now - at <= TOMBSTONE_WINDOW_MS);
  if (recent.length === 0) return '';
  const { date, time } = describeLocalTime(new Date(Math.max(...recent)), '');
  return [
    '<memory_change_note>',
    t('用户最近在「设置 → 记忆管理」里删除过 {p0} 条记忆（最近一次在 {p1}）。', {
      p0: recent.length,
      p1: `${date} ${time}`,
      n: recent.length,
    }),
    t(
      '历史里有、当前记忆里没有的信息，可能来自用户写下后又删除的记忆：不要再当作事实使用，也不要说是你编造的；可以告诉用户“这条信息已从记忆中删除”，需要时请用户重新说明。',
    ),
    '</memory_change_note>',
  ].join('\n');
}
