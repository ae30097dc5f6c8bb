// How much the employee of a conversation may do unasked: what holds, and the user's choice.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ConversationModeState } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { ProjectSettings } from '../settings/permissionMode.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';
import { existing } from './conversations.ts';

export interface ModeNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState' | 'setConversationMode'>;
  /** Also makes the settings of that folder's project known. */
  readonly resolveConversationWorkingDirectory: (conversationId: string) => Promise<string>;
  /** What a work folder says; null stands for the current one. */
  readonly workFolderSettings?: (workFolderId: string | null) => Promise<ProjectSettings | undefined>;
}

const MAX_FOLDER_ID = 200;

/** With `workFolderId` for a conversation that is yet to begin in that folder. */
export async function getConversationMode(
  needs: ModeNeeds,
  { conversationId, workFolderId }: Sent<'CONVERSATION_MODE_GET'>,
): Promise<ConversationModeState> {
  const { runtimeState, resolveConversationWorkingDirectory, workFolderSettings } = needs;
  const id = text(conversationId);
  if (workFolderId !== undefined && workFolderSettings) {
    const settings = await workFolderSettings(folderIdOf(workFolderId));
    return runtimeState.getConversationModeState(id, settings ?? {});
  }
  await resolveConversationWorkingDirectory(id).catch(() => {}); // without a folder no project has a say
  return runtimeState.getConversationModeState(id);
}

/** Holds at once, also for a turn that runs. */
export async function setConversationMode(
  needs: ModeNeeds,
  { conversationId, mode }: Sent<'CONVERSATION_MODE_SET'>,
): Promise<ConversationModeState> {
  const { id } = existing(await needs.conversations.get(text(conversationId)));
  return needs.runtimeState.setConversationMode(id, mode);
}

function folderIdOf(value: unknown): string | null {
  if (value === null || (typeof value === 'string' && value.length <= MAX_FOLDER_ID)) return value;
  throw new CodedError('INVALID_PAYLOAD', t('工作空间不存在'));
}
