// Puts conversations right that the last run left behind, one kind after the other. None keeps the next from its repair,
// nor the application from starting.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import {
  backfillTaskConversations,
  healOrphanTaskConversations,
  type WorkspaceTasks,
} from '../../features/conversations/taskConversations.ts';
import { type RepairNeeds, settleStaleWaitStatus } from '../../features/conversations/turns/resume.ts';

export interface ConversationRepairNeeds extends RepairNeeds {
  /**
   * The intersections ask for just what the repairs themselves take, so a repair that needs more
   * of a store shows up here as a type error.
   */
  readonly conversations: RepairNeeds['conversations'] & Parameters<typeof healOrphanTaskConversations>[0];
  readonly transcripts: RepairNeeds['transcripts'] & Parameters<typeof backfillTaskConversations>[2];
  /** Absent in an application without tasks. */
  readonly tasks?: WorkspaceTasks;
  readonly log: Pick<Log, 'info' | 'warn'>;
}

/**
 * Repairs run one after the other, each awaited, so a later one sees what an earlier one has
 * changed. The promise resolves even if all of them fail.
 */
export async function repairConversations(needs: ConversationRepairNeeds): Promise<void> {
  const { conversations, transcripts, tasks, log } = needs;
  const repair = async (done: string, failed: string, work: () => Promise<number>) => {
    try {
      // The count decides what is logged: 3 gives a line with count 3, 0 gives none, and a throw
      // gives a warning instead.
      const count = await work();
      if (count > 0) log.info('conversation', done, { count });
    } catch (error) {
      log.warn('conversation', failed, { error: messageOf(error) });
    }
  };
  if (tasks) {
    await repair('启动期自愈：补建孤儿 task conversation 对应的任务', '孤儿任务自愈失败（不影响启动）', () =>
      healOrphanTaskConversations(conversations, tasks),
    );
    // Comes after the orphans were healed, so tasks created there are already among those looked
    // at here.
    await repair('启动期自愈：为无对话/空预览的任务补建或修复群聊', '任务对话回填失败（不影响启动）', () =>
      backfillTaskConversations(conversations, tasks, transcripts),
    );
  }
  // Needs no tasks, so it runs in every application.
  await repair('启动期自愈：纠正上次遗留的「等你回复」状态', '遗留等待状态纠正失败（不影响启动）', () =>
    settleStaleWaitStatus(needs),
  );
}
