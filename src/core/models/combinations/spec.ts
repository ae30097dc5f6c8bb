// What a combination is made of, in the form of pages and in that of the agent's service.

import { type Loose, list, present, record, text } from '../../../base/loose.ts';
import {
  COMBINATION_STRATEGIES,
  type CombinationDraft,
  type CombinationSpec,
  type CombinationStrategy,
  type MoaSlot,
  type ModelOfProvider,
} from '../../../bridge/requests/models.ts';

/** A plain text names a model as "provider/model"; an empty one names none. */
export function moaSlotToCamel(slot: unknown): MoaSlot {
  // Text is passed on as it stands and split only in `referenceOf`, so a slot keeps the form in
  // which it was written.
  if (typeof slot === 'string') return slot;
  const { enabled, model, provider, reasoning_effort } = record(slot);
  // What isn't a plain record, such as a missing slot, becomes the empty slot, which `modelsOf`
  // later drops.
  if (record(slot) !== slot) return '';
  return {
    provider: text(provider),
    model: text(model),
    ...(text(reasoning_effort) && { reasoningEffort: text(reasoning_effort) }),
    ...(enabled === false && { enabled }),
  };
}

/**
 * The way back to the service, which also trims provider and model. `enabled` is written only when
 * false, so its absence means enabled.
 */
export function moaSlotToSnake(slot: unknown): string | Loose {
  if (typeof slot === 'string') return slot;
  const { enabled, model, provider, reasoningEffort } = record(slot);
  if (record(slot) !== slot) return '';
  return {
    provider: text(provider).trim(),
    model: text(model).trim(),
    ...(text(reasoningEffort) && { reasoning_effort: text(reasoningEffort) }),
    ...(enabled === false && { enabled }),
  };
}

export const strategyOf = (value: unknown): CombinationStrategy | undefined =>
  COMBINATION_STRATEGIES.find((strategy) => strategy === value);

/**
 * Fills each field whatever the strategy is, so `modelsOf` can read them without checks. An
 * unknown strategy is read as `moa`. A step may be an object with a `model` or the slot itself.
 */
export function combinationSpecToCamel(spec: unknown): CombinationSpec {
  const { aggregator_model, params, reference_models, strategy } = record(spec);
  const { candidates, critic_model, judge, steps } = record(params);
  return {
    strategy: strategyOf(strategy) ?? 'moa',
    referenceModels: list(reference_models).map(moaSlotToCamel),
    aggregatorModel: moaSlotToCamel(aggregator_model),
    params: {
      steps: list(steps).map((step) => ({ model: moaSlotToCamel(record(step).model ?? step) })),
      candidates: list(candidates).map(moaSlotToCamel),
      judge: moaSlotToCamel(judge),
      criticModel: moaSlotToCamel(critic_model),
    },
  };
}

/** Only what its strategy needs. */
export function combinationSpecToSnake(strategy: CombinationStrategy, draft: CombinationDraft): Loose {
  const { candidates, criticModel, judge, steps } = record(draft.params);
  const spec = present({ strategy, label: text(draft.label).trim() || undefined });
  switch (strategy) {
    case 'moa':
      return {
        ...spec,
        reference_models: list(draft.referenceModels).map(moaSlotToSnake),
        aggregator_model: moaSlotToSnake(draft.aggregatorModel),
      };
    case 'cascade':
      // Here a step has to be an object with a `model`; a bare slot is accepted only when reading
      // from the service.
      return { ...spec, params: { steps: list(steps).map((step) => ({ model: moaSlotToSnake(record(step).model) })) } };
    case 'best_of_n':
      return { ...spec, params: { candidates: list(candidates).map(moaSlotToSnake), judge: moaSlotToSnake(judge) } };
    case 'critic':
      return { ...spec, params: { critic_model: moaSlotToSnake(criticModel) } };
  }
}

/** All that take part beside the chat's own. */
export function modelsOf({ params, referenceModels, strategy }: CombinationSpec): readonly ModelOfProvider[] {
  const slots = {
    moa: referenceModels,
    cascade: params.steps.map(({ model }) => model),
    best_of_n: params.candidates,
    critic: [params.criticModel],
  }[strategy];
  // A slot without a model takes no part, even if its provider is set.
  return slots.map(referenceOf).filter(({ model }) => model !== '');
}

function referenceOf(slot: MoaSlot): ModelOfProvider {
  if (typeof slot !== 'string') return { provider: slot.provider, model: slot.model };
  // Splits at the first slash only, since a model's name may hold more: "a/b/c" gives provider "a"
  // and model "b/c". Text without a slash becomes a provider with an empty model, which `modelsOf`
  // filters out.
  const [provider = ''] = slot.split('/', 1);
  return { provider, model: slot.slice(provider.length + 1) };
}
