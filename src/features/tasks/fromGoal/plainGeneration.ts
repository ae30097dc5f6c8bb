// From a goal in ordinary words to workflows with their checklists: one task, or several in a row when the goal demands much.
// What was planned once for a goal serves again, and a plan that was broken off goes on where it was. Whoever adds a word or
// stops it ends whatever is going on, with the error that asks for a new start.

import { type RequirementChecklist, TOO_LONG_FOR_STEPS } from '../../../bridge/requests/taskRequirements.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { readAttachmentTexts } from '../../../core/models/calls/attachments.ts';
import type { LlmNeeds } from '../../../core/models/calls/llmOnce.ts';
import { inputBudgetChars } from '../../../core/models/calls/tokenEstimate.ts';
import { usualBrain } from '../../../core/models/settings/roleBrain.ts';
import type { GeneratedWorkflow, GenerationRequest } from '../../workflow/generation/generate.ts';
import { makeGenerationRestartError, type RegisterAbort } from '../../workflow/generation/interjection.ts';
import { randomText } from '../../workflow/generation/summaryStep.ts';
import { type RequirementWork, requirementsLlm } from '../../workflow/requirements/askModel.ts';
import { goalWithSupplements } from '../../workflow/requirements/supplementedGoal.ts';
import { type GeneratePhase, generateFromPlainRequirement } from './fromRequirement.ts';
import {
  type CachedPlan,
  keepProgress,
  keepRoute,
  plainPlanKey,
  planCacheAt,
  readProgress,
  readRoute,
} from './planCache.ts';

export interface PlainGenerationNeeds {
  readonly llm: LlmNeeds;
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly ensureRolesInstalled: (roleIds: readonly string[]) => Promise<void>;
}

/** What plain generation adds to the request to the generator; with a `requirement` in place of the whole goal. */
export type GenerationExtras = Pick<GenerationRequest, 'skipLibrary' | 'requirementsBrief' | 'coverage'> & {
  readonly requirement?: string;
  readonly registerAbort: RegisterAbort;
};

export interface PlainGenerationRequest {
  /** The goal as the user gave it. */
  readonly requirement: string;
  /** What was added since the work on it began. */
  readonly supplements?: readonly string[];
  readonly registerAbort: RegisterAbort;
  readonly generate: (extras: GenerationExtras) => Promise<GeneratedWorkflow>;
  readonly onProgress?: RequirementWork['onProgress'];
  /** How many employees may work on a task. */
  readonly quota: number;
  /** Says what the department does. */
  readonly department: string;
  /** Plans anew, whatever was planned before. */
  readonly regenerate?: boolean;
  /** The folder of earlier plans, from `planCacheAt`. */
  readonly at?: string;
}

export interface PlainTask extends Required<Pick<RequirementChecklist, 'items' | 'uncovered' | 'omittedSections'>> {
  readonly gen: Omit<GeneratedWorkflow, 'coverage'>;
  /** Only when the goal became several tasks. */
  readonly phase?: TaskPhase;
}

export interface TaskPhase {
  readonly title: string;
  /** What this task is about, in place of the whole goal. */
  readonly brief: string;
}

export interface PlainPlan {
  /** In the order in which they are to be done. */
  readonly tasks: readonly PlainTask[];
  /** Of the whole goal. */
  readonly checklist: Pick<RequirementChecklist, 'origin'>;
  /** The goal with what was added to it and the texts of its files: the lines that the items cite. */
  readonly text: string;
  readonly cache: 'hit' | 'saved' | 'skipped';
}

/** Fails with the error that asks for a new start once somebody has added a word or stopped it, otherwise as its steps do. */
export async function runPlainGeneration(
  needs: PlainGenerationNeeds,
  request: PlainGenerationRequest,
): Promise<PlainPlan> {
  const { llm: model, scope } = needs;
  const { requirement, supplements = [], registerAbort, onProgress, quota, department, regenerate = false } = request;
  const at = request.at ?? planCacheAt(scope);
  const said = goalWithSupplements(requirement, supplements);
  const { text } = await readAttachmentTexts(said);
  const key = plainPlanKey(model, { text, quota, department });
  const route = regenerate ? undefined : readRoute(at, key);
  if (route && 'plan' in route) {
    await needs.ensureRolesInstalled([...new Set(route.plan.tasks.flatMap(({ gen }) => gen.members))]);
    return { ...withFreshIds(route.plan), text, cache: 'hit' };
  }

  const handle = new AbortController();
  const { signal } = handle;
  const stop = () => handle.abort(makeGenerationRestartError());
  const llm = requirementsLlm(model, signal);
  const generate: GeneratePhase = async ({ items = [], ...extras }) => {
    signal.throwIfAborted();
    const generated = await request.generate({
      ...extras,
      ...(items.length > 0 && { coverage: { items, llm, onProgress, signal } }),
      // Whoever stops the generator's turn stops this work too, which goes on when that turn has ended.
      registerAbort: (stopTurn) => registerAbort(stopTurn ? both(stop, stopTurn) : stop),
    });
    signal.throwIfAborted();
    return generated;
  };
  try {
    registerAbort(stop);
    signal.throwIfAborted();
    const plan = await generateFromPlainRequirement({
      text,
      budget: requirementBudgetFor(usualBrain(model.resolveBrainForRole)),
      later: supplements.length > 0 ? { from: linesIn(requirement) + 2, to: linesIn(said) } : undefined,
      fastPath: true,
      resume: regenerate ? undefined : readProgress(at, key),
      onCheckpoint: (progress) => keepProgress(at, key, progress),
      generate,
      llm,
      onProgress,
      signal,
    });
    keepProgress(at, key, undefined);
    const cache = isWorthKeeping(plan) ? 'saved' : 'skipped';
    if (cache === 'saved') keepRoute(at, key, { plan });
    else if (regenerate) keepRoute(at, key, undefined);
    model.log.info('longTask', '超级任务方案已生成', { cache, regenerate, tasks: plan.tasks.length });
    return { ...plan, text, cache };
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    registerAbort(null);
  }
}

const both = (one: () => void, other: () => void) => () => {
  one();
  other();
};

const linesIn = (text: string) => text.split('\n').length;

/** In characters. The rest of what the model takes is for the checklist, the employees and the rules. */
const requirementBudgetFor = (brain: Parameters<typeof inputBudgetChars>[0]) => Math.floor(inputBudgetChars(brain) / 2);

/** Several tasks may come of one plan, and each has a workflow of its own. */
function withFreshIds({ tasks, checklist }: CachedPlan): CachedPlan {
  const now = Date.now();
  const fresh = () => ({
    id: `wf_${now.toString(36)}_${randomText(Math.random, 6)}`,
    createdAt: now,
    updatedAt: now,
  });
  return {
    checklist,
    tasks: tasks.map(({ gen, ...task }) => ({ ...task, gen: { ...gen, workflow: { ...gen.workflow, ...fresh() } } })),
  };
}

/** Not when a part of the goal couldn't be read, or nobody could tell which steps see to what: the next try may do better. */
const isWorthKeeping = ({ tasks, checklist }: CachedPlan): boolean =>
  checklist.origin !== 'fallback' &&
  tasks.every(
    ({ items, uncovered, omittedSections }) =>
      omittedSections.every(({ reason }) => reason === TOO_LONG_FOR_STEPS) &&
      (uncovered.length > 0 || items.some(({ nodeIds }) => nodeIds.length > 0)),
  );
