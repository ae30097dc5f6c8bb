// One question to a model outside of any chat, also in the voice of an employee: light work of other pages.

import { CodedError } from '../../../base/codedError.ts';
import { number, text } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { LlmOnceRequest } from '../../../core/models/calls/llmOnce.ts';
import type { LoadedRole } from '../roles/catalogue.ts';

/**
 * What the handler borrows from the rest of the program. Of a role only its system prompt is used
 * here.
 */
export interface OneShotNeeds {
  readonly askModel: (question: LlmOnceRequest) => Promise<string>;
  readonly ensureRolesInstalled: (roleIds: readonly string[]) => Promise<void>;
  readonly resolveRoleById: (roleId: string) => Pick<LoadedRole, 'systemPrompt'>;
}

const MAX_PER_MINUTE = 30;
const MAX_TIMEOUT_MS = 600_000;

export function registerLlmHandlers({ handle }: Registrar, needs: OneShotNeeds): void {
  const { askModel, ensureRolesInstalled, resolveRoleById } = needs;
  handle('LLM_ONESHOT', async (request) => {
    // Runs before the prompt is looked at, so a question that turns out empty meets the limit too.
    rateLimit('LLM_ONESHOT', MAX_PER_MINUTE);
    // The system prompt goes first and blank parts drop out: with a blank one and "Hi", the model
    // gets just "Hi", without empty lines before it.
    const prompt = [request.systemPrompt, request.prompt].map((part) => text(part).trim());
    const asked = prompt.filter(Boolean).join('\n\n');
    if (asked === '') throw new CodedError('INVALID_PAYLOAD', t('LLM_ONESHOT: empty prompt'));
    const roleId = text(request.roleId).trim();
    // Has to end before resolveRoleById reads the role's system prompt below.
    if (roleId) await ensureRolesInstalled([roleId]);
    // A wish for 900000 becomes 600000. Zero, a negative number or NaN fails the test further
    // down, and the request then carries no timeout at all.
    const timeoutMs = Math.min(number(request.timeoutMs), MAX_TIMEOUT_MS);
    const reply = await askModel({
      purpose: 'llm-oneshot-ipc',
      prompt: asked,
      responseLocale: getLocale(),
      ...(roleId && { roleId, systemPrompt: resolveRoleById(roleId).systemPrompt }),
      ...(timeoutMs > 0 && { timeoutMs }),
      ...(request.plainCompletion === true && { plainCompletion: true }),
    });
    return { text: reply };
  });
}
