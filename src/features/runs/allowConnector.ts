// A step needs a connector that people didn't choose for its task: from now on the task and its chat have it. Without a choice
// they have them all.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';

/** More would only confuse employees. */
const MAX_CONNECTORS = 10;

export interface AllowConnectorNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'setTaskRunSettings'>;
  readonly conversations: Pick<ConversationStore, 'findByTaskId' | 'update'>;
  readonly log: Pick<Log, 'warn'>;
}

export async function allowConnector(
  { conversations, log, tasks }: AllowConnectorNeeds,
  taskId: string,
  id: string,
): Promise<void> {
  /** Nothing when it needn't or can't be added. */
  const withIt = (chosen: readonly string[] | undefined) =>
    chosen && !chosen.includes(id) && chosen.length < MAX_CONNECTORS ? [...chosen, id] : undefined;
  try {
    const at = tasks.findTaskLocation(taskId);
    const ofTask = withIt(at?.task.connectorIds);
    if (at && ofTask) tasks.setTaskRunSettings(at.workspaceId, at.departmentId, taskId, { connectorIds: ofTask });
    const chat = await conversations.findByTaskId(taskId);
    const ofChat = withIt(chat?.connectorIds);
    if (chat && ofChat) await conversations.update(chat.id, { connectorIds: ofChat });
  } catch (error) {
    // The step itself says what it couldn't use.
    log.warn('runOrchestrator', '没能把连接器加进任务', { taskId, id, error: messageOf(error) });
  }
}
