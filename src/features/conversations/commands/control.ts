// Stops running work at the user's word.

import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { requireFields } from '../../../bridge/payloadChecks.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';

export interface ControlResult {
  readonly ok: boolean;
  readonly code?: string;
  /** For people. */
  readonly message?: string;
}

const invalid = (message: string): ControlResult => ({ ok: false, code: 'INVALID_REQUEST', message });

/** Also fine when nothing ran. */
export async function cancelTarget(
  { orchestrator }: { readonly orchestrator: Pick<ConversationOrchestrator, 'stop'> },
  target: unknown,
): Promise<ControlResult> {
  requireFields(target, 'CONTROL_CANCEL');
  const { kind, conversationId } = record(target);
  if (kind !== 'conversation') return invalid(t('未知目标'));
  if (text(conversationId) === '') return invalid(t('conversationId 必填'));
  await orchestrator.stop(text(conversationId));
  return { ok: true };
}
