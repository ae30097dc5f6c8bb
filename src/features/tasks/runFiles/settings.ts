// What somebody chose for the runs of a task: the folder that gets the results, and the connectors that they may use.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { SUPER_TASK_FOLDER_ID } from '../../../bridge/vocabulary/workFolders.ts';
import type { ConversationStore } from '../../conversations/conversationStore.ts';
import { validateConnectorIds } from '../../conversations/settings/chosenConnectors.ts';
import type { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import type { WorkspaceTask } from '../store/task.ts';

export interface RunSettingsNeeds {
  readonly workFolders: Pick<WorkFolderStore, 'get'>;
  readonly connectors: { usableIds(): readonly string[] };
  readonly conversations: Pick<ConversationStore, 'findByTaskId' | 'update'>;
}

/** An absent field changes nothing, null clears it. */
export interface TaskRunSettingsPatch {
  readonly outputFolderId?: string | null;
  readonly connectorIds?: readonly string[] | null;
}

/** `current` are the task's connectors: one that was switched off meanwhile doesn't stand in the way of other changes. */
export async function validateTaskRunSettings(
  { workFolders, connectors }: Pick<RunSettingsNeeds, 'workFolders' | 'connectors'>,
  { outputFolderId, connectorIds }: Loose,
  current: readonly string[] = [],
): Promise<TaskRunSettingsPatch> {
  if (outputFolderId !== undefined && outputFolderId !== null && outputFolderId !== '') {
    const folder = outputFolderId === SUPER_TASK_FOLDER_ID ? undefined : await workFolders.get(text(outputFolderId));
    if (!folder) throw new CodedError('WORK_FOLDER_NOT_FOUND', t('找不到该工作空间'));
  }
  const allowed = () => validateConnectorIds(connectorIds, [...connectors.usableIds(), ...current]);
  return {
    ...(outputFolderId !== undefined && { outputFolderId: text(outputFolderId) || null }),
    ...(connectorIds !== undefined && { connectorIds: connectorIds === null ? null : allowed() }),
  };
}

/** The task's chat uses the task's connectors. Gives those that were left out because they can no longer be used. */
export async function syncTaskConnectorsToConversation(
  { conversations, connectors }: Pick<RunSettingsNeeds, 'conversations' | 'connectors'>,
  { id, connectorIds }: Pick<WorkspaceTask, 'id' | 'connectorIds'>,
  { dropUnusable = false } = {},
): Promise<readonly string[]> {
  if (!connectorIds) return [];
  const usable = dropUnusable ? connectors.usableIds() : connectorIds;
  const chosen = connectorIds.filter((one) => usable.includes(one));
  const conversation = await conversations.findByTaskId(id);
  if (conversation && conversation.connectorIds?.join() !== chosen.join()) {
    await conversations.update(conversation.id, { connectorIds: chosen });
  }
  return connectorIds.filter((one) => !chosen.includes(one));
}
