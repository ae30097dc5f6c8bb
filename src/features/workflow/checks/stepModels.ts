// Which model a step's texts go to. Where several employees work on it, the one that counts is whoever's model stands
// outside of the company.

import { list, record, text } from '../../../base/loose.ts';
import type { ModelPlace } from '../../../base/onPremises.ts';
import type { LlmNeeds } from '../../../core/models/calls/llmOnce.ts';
import { isModelTier } from '../../../core/models/tiers/tierState.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import type { WorkflowNode } from '../document/definition.ts';
import { nodeRoles } from '../document/roles.ts';

export type StepModelNeeds = Pick<LlmNeeds, 'applyModelOverride' | 'resolveBrainForRole' | 'tierModel'>;

/** Nothing while no model is set up. */
export function modelOfStep(
  needs: StepModelNeeds,
  node: WorkflowNode,
  isOwn: (model: ModelPlace) => boolean = () => false,
): ModelPlace | undefined {
  const roles = nodeRoles(node);
  // The step's own model and those of its tasks. As soon as one is named, the tier is no longer
  // looked at.
  const named = [node.config?.model, ...list(node.config?.tasks).map((task) => record(task).model)];
  const chosen = named.map((model) => text(model)).filter(Boolean);
  const tier = node.config?.modelTier;
  const usual = (isModelTier(tier) && needs.tierModel?.(tier)) || '';
  // Every role is paired with every model: two roles and two named models give four places. A step
  // without roles is counted as the general assistant's.
  const models = (roles.length > 0 ? roles : [GENERAL_ASSISTANT]).flatMap((role) =>
    (chosen.length > 0 ? chosen : [usual]).map((model) => placeOf(needs, role, model)),
  );
  // One outside model is enough to decide for the step. If all are the company's own, the first
  // stands for them; with the default isOwn this is simply the first that could be resolved.
  return models.find((model) => model && !isOwn(model)) ?? models[0];
}

function placeOf(
  { applyModelOverride, resolveBrainForRole }: StepModelNeeds,
  role: string,
  named: string,
): ModelPlace | undefined {
  // A role whose model can't be resolved gives undefined instead of failing the check.
  try {
    const brain = resolveBrainForRole(role);
    // An empty name keeps the role's own model.
    const { provider, model, baseUrl } = named ? applyModelOverride(brain, named) : brain;
    return { provider, model, baseUrl };
  } catch {
    return undefined;
  }
}
