// What people do with a chat beside talking, and what they ask models outside of chats.

import { getLocale } from '../../base/texts/translate.ts';
import { refuseHeldData } from '../../core/company-data/heldData.ts';
import { type LlmNeeds, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import { type ChatCommandNeeds, registerChatCommands } from '../../features/conversations/commands/chatCommands.ts';
import { type OneShotNeeds, registerLlmHandlers } from '../../features/conversations/commands/oneShot.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const RECAP = 'conversation-recap';
const RECAP_MS = 120_000;

export interface ChatCommandRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'residency' | 'settings'>,
    Omit<OneShotNeeds, 'askModel'>,
    Omit<ChatCommandNeeds, 'askModel' | 'isSandboxEnabled' | 'log' | 'runtime'> {
  readonly modelCalls: LlmNeeds;
  readonly runtime: Omit<ChatCommandNeeds['runtime'], 'tokenTracker'>;
  readonly tokenTracker?: Pick<TokenTracker, 'record'>;
}

export function answerChatCommands(needs: ChatCommandRuntimeNeeds): void {
  const { desktop, handlers, modelCalls, residency, resolveBrainForRole, runtime, settings, tokenTracker } = needs;
  registerLlmHandlers(handlers, { ...needs, askModel: (question) => llmOnce(modelCalls, question) });
  registerChatCommands(handlers, {
    ...needs,
    log: desktop.log,
    runtime: { ...runtime, tokenTracker },
    isSandboxEnabled: () => settings.settingsStore.get('experimental.exec_sandbox'),
    askModel: (prompt, { members }, utterances) => {
      const [roleId = ''] = members;
      const { model, provider, baseUrl } = resolveBrainForRole(roleId);
      const calls = utterances.flatMap(({ toolCalls = [] }) => toolCalls);
      refuseHeldData(calls, residency.readResidencyPolicy(), { provider, ...(baseUrl && { baseUrl }) });
      return llmOnce(modelCalls, {
        ...{ purpose: RECAP, systemPrompt: `[task:${RECAP}]`, plainCompletion: true, prompt, timeoutMs: RECAP_MS },
        ...{ model, provider, roleId, responseLocale: getLocale() },
      });
    },
  });
}
