// Stops running work at the user's word.

import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ControlResult } from '../../../bridge/requests/agents.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';

const invalid = (message: string): ControlResult => ({ ok: false, code: 'INVALID_REQUEST', message });

/** Also fine when nothing ran. */
export async function cancelTarget(
  { orchestrator }: { readonly orchestrator: Pick<ConversationOrchestrator, 'stop'> },
  { kind, conversationId }: Sent<'CONTROL_CANCEL'>,
): Promise<ControlResult> {
  if (kind !== 'conversation') return invalid(t('未知目标'));
  if (text(conversationId) === '') return invalid(t('conversationId 必填'));
  await orchestrator.stop(text(conversationId));
  return { ok: true };
}
