// Translations of what stands in conversations: by the runtime service when it runs, else by an agent.

import { findSecretSpans } from '../../base/log/redaction.ts';
import { mayLeave, type ResidencyMode } from '../../core/company-data/residency.ts';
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

/**
 * Used both for the call and for the check in `mayBeTranslated`. The two must name the same tier,
 * or the check would judge a model other than the one that translates.
 */
const TIER = 'economy';

export interface TranslationRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'residency' | 'scope' | 'settings'> {
  /**
   * Loaded on demand, and only if the policy names sources whose data must stay.
   */
  readonly loadResidency: () => Promise<Pick<ResidencyMode, 'residency'>>;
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
    // Builds the call when the service asks for it, so whether the runtime service is ready is
    // judged then and not at opening.
    llm: () => translationCall(needs),
  });
  settings.accountResets.onAccountReset(() => translations.reset());
  // Turns the answer round: the handlers ask whether translation is blocked, the function below
  // whether it is allowed. It is asked anew each time, so a changed policy or model counts.
  const translationBlockedByResidency = async () => !(await mayBeTranslated(needs));
  registerContentTranslateHandlers(handlers, { translations, translationBlockedByResidency, log });
}

/** What stands in a chat may come from a source whose data only the company's own models may see. */
async function mayBeTranslated({ loadResidency, modelCalls, residency }: TranslationRuntimeNeeds): Promise<boolean> {
  const policy = residency.readResidencyPolicy();
  // Without such sources any model will do, so neither the mode nor the models are looked up.
  if (policy.noEgressSources.length === 0) return true;
  const { residency: mode } = await loadResidency();
  const usual = modelCalls.resolveBrainForRole('general_assistant');
  const ofTier = modelCalls.tierModel?.(TIER);
  // The usual model stays in the list even if the tier has its own. With no model for the tier
  // there is one to check, otherwise two.
  const models = [usual, ...(ofTier ? [modelCalls.applyModelOverride(usual, ofTier)] : [])];
  // Both have to pass: if the usual model may see the data and the tier's model may not, the
  // answer is false and nothing is translated.
  return models.every((model) => mayLeave(policy, model, mode));
}

function translationCall({ modelCalls, yelvoApiBridge }: TranslationRuntimeNeeds): TranslationCall {
  // Settled once for each `TranslationCall`; the texts and the signal are added at every use. When
  // the bridge isn't ready, spreading `false` adds nothing, so `via` is absent and the choice is
  // left to `llmOnce`.
  const request = {
    purpose: 'content-translate',
    tier: TIER,
    plainCompletion: true,
    temperature: 0.1,
    timeoutMs: TIMEOUT_MS,
    ...(yelvoApiBridge.isReady() && { via: 'agent-api' as const }),
  } as const;
  return ({ systemPrompt, prompt }, signal) => llmOnce(modelCalls, { ...request, systemPrompt, prompt, signal });
}
