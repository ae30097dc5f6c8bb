// Steps may name a tier in place of a model. A model that fails is replaced once by its tier's fallback, which also hears
// what a person answered meanwhile.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { ErrorMarks, StepContext, WorkflowExecutors } from '../engine/executors.ts';
import { marksOf } from '../engine/executors.ts';
import type { LiveRun } from '../engine/liveRun.ts';
import { additions } from './interpolate.ts';

const MAX_ERROR_CHARS = 300;
const wrapped = new WeakSet<WorkflowExecutors>();

const mayTryAnother = ({ __workflowRerun, __workflowNoRetry }: ErrorMarks) => !__workflowRerun && !__workflowNoRetry;

/** The same executors, whose `llmCall` knows tiers. */
export function withModelTiers(executors: WorkflowExecutors, live: LiveRun): WorkflowExecutors {
  if (wrapped.has(executors) || (!executors.tierModel && !executors.tierFallbackModel)) return executors;
  const llmCall: WorkflowExecutors['llmCall'] = async (prompt, roleId, context, chosen) => {
    const { modelTier: tier, signal } = context;
    const model = chosen ?? (tier && (await modelFrom(() => executors.tierModel?.(tier))));
    const answers: string[] = [];
    const listening = hearAnswers(context, answers);
    try {
      return await executors.llmCall(prompt, roleId, listening, model);
    } catch (error) {
      if (live.isStopped || signal.aborted || !tier || !mayTryAnother(marksOf(error))) throw error;
      const fallback = await modelFrom(() => executors.tierFallbackModel?.(tier, model));
      const node = live.graph.byId.get(context.nodeId);
      if (!fallback || fallback === model || !node) throw error;
      const why = messageOf(error).slice(0, MAX_ERROR_CHARS);
      live.emit('node:model_fallback', { node, from: model, to: fallback, tier, error: why });
      return await executors.llmCall(prompt + additions(answers), roleId, listening, fallback);
    }
  };
  const tiered = { ...executors, llmCall };
  wrapped.add(tiered);
  return tiered;
}

/** What a look-up of tiers gives; a failed one gives nothing. */
export async function modelFrom(
  ask: () => string | undefined | Promise<string | undefined>,
): Promise<string | undefined> {
  try {
    return (await ask()) || undefined;
  } catch {
    // A tier that can't be looked up names no model; the usual one works.
    return undefined;
  }
}

function hearAnswers(context: StepContext, answers: string[]): StepContext {
  const { waitForHumanInput } = context;
  if (!waitForHumanInput) return context;
  return {
    ...context,
    waitForHumanInput: async (request) => {
      const answer = await waitForHumanInput(request);
      answers.push(answer);
      return answer;
    },
  };
}
