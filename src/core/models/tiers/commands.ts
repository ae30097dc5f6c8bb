// What pages ask of tiers, and the health checks that nobody asked for.

import { SERVICE_PATHS } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { oneOf } from '../../../bridge/payloadChecks.ts';
import type { ModelTiersView, TierView } from '../../../bridge/requests/modelTiers.ts';
import { type LlmNeeds, llmOnce } from '../calls/llmOnce.ts';
import type { YelvoApiBridge } from '../runtimeBridge/bridge.ts';
import { candidateModels, modelsInUse } from '../settings/candidateModels.ts';
import { benchmarkModel } from './healthCheck.ts';
import { MODEL_TIERS, modelMeetsTier, modelTierLabel } from './rules.ts';
import type { ModelTiers } from './tierState.ts';

export interface TierCommandNeeds {
  readonly modelTiers: ModelTiers;
  readonly modelCalls: LlmNeeds;
  /** Nothing when nobody knows it. */
  readonly pricePer1k: (model: string) => number | undefined;
}

/**
 * Goes with each question, not with the whole check, which asks its eight questions one after
 * another.
 */
const PROBE_TIMEOUT_MS = 60_000;

/**
 * The handlers that change something answer with a view built after the change, so a page needn't
 * ask again.
 */
export function registerModelTierHandlers({ handle }: Registrar, needs: TierCommandNeeds): void {
  const { modelTiers } = needs;
  handle('MODEL_TIERS_STATE', () => viewOf(needs));
  handle('MODEL_TIERS_SET', ({ tier, primary, fallback, pinned }) => {
    // A field of the wrong type becomes undefined and is dropped by present, so the stored value
    // stays. An empty string is kept, because it tells setTierAssignment to take the model away.
    const patch = {
      primary: typeof primary === 'string' ? primary.trim() : undefined,
      fallback: typeof fallback === 'string' ? fallback.trim() : undefined,
      pinned: typeof pinned === 'boolean' ? pinned : undefined,
    };
    modelTiers.setTierAssignment(oneOf(MODEL_TIERS, tier), present(patch));
    // Whoever leaves the choice to the checks has it at once.
    if (patch.pinned === false) modelTiers.applyEvalResults([]);
    return viewOf(needs);
  });
  handle('MODEL_TIERS_BENCHMARK', async ({ model }) => {
    // Trimmed first, so that a name of nothing but blanks is refused before any question is asked.
    const named = text(model).trim();
    if (named === '') throw new CodedError('NO_MODEL', t('请填写模型'));
    // The check is awaited before applyEvalResults reads the state. Choices made while the
    // questions were running are thus kept and not overwritten.
    const { reverted, warnings } = modelTiers.applyEvalResults([await checkModel(needs, named)]);
    return { state: viewOf(needs), reverted, warnings };
  });
  handle('MODEL_TIERS_AUTO_REGRESSION', ({ enabled }) => {
    // Anything but a plain true switches it off.
    modelTiers.setAutoRegression(enabled === true);
    return viewOf(needs);
  });
}

/**
 * The reason ends up in the record of the check; a check that a person asked for has none.
 */
const checkModel = (needs: TierCommandNeeds, model: string, reason?: string) =>
  benchmarkModel(
    model,
    (prompt) =>
      llmOnce(needs.modelCalls, {
        purpose: 'model-check',
        systemPrompt: '[task:model-check]',
        prompt,
        model,
        plainCompletion: true,
        timeoutMs: PROBE_TIMEOUT_MS,
      }),
    { pricePer1k: needs.pricePer1k(model), reason },
  );

/** To be called when the models or the agent may have changed. Whoever wants that has them checked anew. */
export async function noteModelsInUse(
  needs: TierCommandNeeds & { readonly yelvoApiBridge: Pick<YelvoApiBridge, 'getClientIfReady'> },
): Promise<void> {
  const { modelCalls, modelTiers, yelvoApiBridge } = needs;
  // Without a client that is ready the version is unknown, and only the models are compared.
  const { version } = record(await yelvoApiBridge.getClientIfReady()?.get(SERVICE_PATHS.health));
  const models = modelsInUse(modelCalls.appConfig);
  // This also stores what is in use now, so it comes before the look at autoRegression. Otherwise,
  // switching that on later would report changes from long ago.
  const change = modelTiers.detectModelChange(present({ models, agentVersion: text(version) || undefined }));
  if (!change) return;
  modelCalls.log.info('model-tiers', change);
  if (!modelTiers.readModelTierState().autoRegression) return;
  // A tier without a primary gives an empty list, which flatMap drops.
  const serving = Object.values(modelTiers.effectiveTierMapping()).flatMap(({ primary }) => primary ?? []);
  // The set has a model checked once even when it is in use and also serves two tiers.
  for (const model of new Set([...models, ...serving])) {
    // A check that fails costs only that model its new record; the loop goes on with the next.
    try {
      modelTiers.applyEvalResults([await checkModel(needs, model, change)]);
    } catch (error) {
      modelCalls.log.warn('model-tiers', '模型体检没有做成', { model, error: messageOf(error) });
    }
  }
}

/**
 * The tiers shown are those in force, which may be the team's, while the checks and autoRegression
 * come from the state stored here.
 */
function viewOf({ modelCalls, modelTiers }: TierCommandNeeds): ModelTiersView {
  const tiers = modelTiers.readModelTierState();
  const { autoRegression, evals } = tiers;
  const mapping = modelTiers.effectiveTierMapping();
  // Sorted from old to new, so a later check replaces an earlier one under the same key: of checks
  // at 1 and 5, the one at 5 stays. The models keep the order of their oldest stored checks.
  const newest = new Map(evals.toSorted((one, other) => one.at - other.at).map((check) => [check.model, check]));
  return {
    tiers: MODEL_TIERS.map((tier) => {
      const { primary, fallback, pinned = false } = mapping[tier] ?? {};
      return present<TierView>({ tier, name: modelTierLabel(tier), primary, fallback, pinned });
    }),
    models: [...newest.values()].map(({ model, at }) => ({
      model,
      at,
      passes: MODEL_TIERS.filter((tier) => modelMeetsTier(evals, model, tier)),
    })),
    candidates: candidateModels({ ...modelCalls, tiers }),
    autoRegression,
    isFromTeam: modelTiers.isFromTeam(),
  };
}
