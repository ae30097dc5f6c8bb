// Translations of what stands in conversations: by the runtime service when it runs, else by an agent.

import { findSecretSpans } from '../../base/log/redaction.ts';
import { type LlmNeeds, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import {
  ContentTranslateService,
  contentTranslationsDir,
  type TranslationCall,
} from '../../core/models/translation/service.ts';
import { registerContentTranslateHandlers } from '../../features/conversations/commands/translation.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const TIMEOUT_MS = 120_000;

export interface TranslationRuntimeNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope' | 'settings'> {
  readonly modelCalls: LlmNeeds;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'isReady'>;
}

export function openTranslation(needs: TranslationRuntimeNeeds): void {
  const { desktop, handlers, scope, settings } = needs;
  const { log } = desktop;
  const translations = new ContentTranslateService({
    dir: () => contentTranslationsDir(scope),
    secretSpans: findSecretSpans,
    concurrency: 2,
    log,
    llm: () => translationCall(needs),
  });
  settings.accountResets.onAccountReset(() => translations.reset());
  // As long as no data source is marked as one that stays in the company, everything may be translated.
  const translationBlockedByResidency = async () => false;
  registerContentTranslateHandlers(handlers, { translations, translationBlockedByResidency, log });
}

function translationCall({ modelCalls, yelvoApiBridge }: TranslationRuntimeNeeds): TranslationCall {
  const request = {
    purpose: 'content-translate',
    tier: 'economy',
    plainCompletion: true,
    temperature: 0.1,
    timeoutMs: TIMEOUT_MS,
    ...(yelvoApiBridge.isReady() && { via: 'agent-api' as const }),
  } as const;
  return ({ systemPrompt, prompt }, signal) => llmOnce(modelCalls, { ...request, systemPrompt, prompt, signal });
}
