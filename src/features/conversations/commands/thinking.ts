// How hard the employee of a conversation thinks: what holds with its model, and the user's choice.

import { text } from '../../../base/loose.ts';
import type { ConversationThinkingState } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { capabilitiesOf } from '../../../core/models/catalog/registry.ts';
import type { ResolveBrainForRole } from '../../../core/models/settings/roleBrain.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';
import { existing } from './conversations.ts';

/**
 * Reading and setting share these needs, since both must know the model first.
 */
export interface ThinkingNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly runtimeState: Pick<RuntimeState, 'getThinkingState' | 'setThinking'>;
  readonly resolveBrainForRole: ResolveBrainForRole;
}

export async function getConversationThinking(
  needs: ThinkingNeeds,
  { conversationId }: Sent<'CONVERSATION_THINKING_GET'>,
): Promise<ConversationThinkingState> {
  // The model is looked up anew each time, so the state fits the model that holds now, not the one
  // at the time of the choice.
  const { id, capabilities } = await modelOf(needs, conversationId);
  return needs.runtimeState.getThinkingState(id, capabilities);
}

/** Holds from the next turn on. */
export async function setConversationThinking(
  needs: ThinkingNeeds,
  { conversationId, level }: Sent<'CONVERSATION_THINKING_SET'>,
): Promise<ConversationThinkingState> {
  // The level is handed on as it came, together with what the model can do, and the resulting
  // state goes back to the page.
  const { id, capabilities } = await modelOf(needs, conversationId);
  return needs.runtimeState.setThinking(id, level, capabilities);
}

/**
 * The id comes unchecked from the page, so it goes through text first. As in the chat status, the
 * first member decides the model; the id returned is that of the stored conversation.
 */
async function modelOf({ conversations, resolveBrainForRole }: ThinkingNeeds, conversationId: unknown) {
  const { id, members } = existing(await conversations.get(text(conversationId)));
  const { model, provider } = resolveBrainForRole(members[0] ?? '');
  return { id, capabilities: capabilitiesOf(model, provider) };
}
