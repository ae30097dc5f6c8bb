// What a step's helpers had reached when its run ended early. It is kept with the run, and gone once the step is done.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { record, text } from '../../../base/loose.ts';
import { resultKey } from '../document/definition.ts';
import { applyHumanRevisionToText } from '../engine/revisions.ts';
import { VARIABLE } from '../engine/run.ts';
import { interpolate } from '../steps/interpolate.ts';
import { buildStepContext, type Step } from '../steps/stepContext.ts';
import type { Decomposition } from './decomposition.ts';
import { resultText } from './outcomes.ts';
import type { Shard, ShardGroup } from './shards.ts';
import type { Team } from './team.ts';

export interface TeamMemory {
  /** Tells the work from any other. */
  readonly work?: string;
  readonly plan?: Decomposition;
  /** How a model grouped the rows. */
  readonly groups?: readonly ShardGroup[];
  /** What a person said about the cost. */
  readonly isApproved?: boolean;
  /** What people said to the helpers. */
  readonly notes?: readonly string[];
  /** Results by shard. */
  readonly done: Readonly<Record<string, unknown>>;
  /** The shards that were under way, and the names under which their helpers' results are kept, the newest first. */
  readonly batch?: { readonly shards: readonly string[]; readonly checkpoints: readonly string[] } | undefined;
}

export const shardKey = ({ label, data }: Pick<Shard, 'label' | 'data'>): string => `${label}\0${resultText(data)}`;

const allMemories = ({ live: { variables } }: Step) => record(variables[VARIABLE.scaleOut]);

export const memoryOf = (step: Step): TeamMemory => ({ done: {}, ...record(allMemories(step)[step.node.id]) });

/** What an earlier attempt left counts only when the step, and all that it builds on, are still the same. */
export function openMemory(step: Step): void {
  const { live, node } = step;
  const { config = {} } = node;
  const goal = interpolate(text(config.prompt) || text(config.goal), live.variables);
  // Who wants it done anew wants all of it.
  const task = applyHumanRevisionToText(goal, live.variables, node.id);
  const results = buildStepContext(step).upstream.map(({ nodeId }) => live.variables[resultKey(nodeId)]);
  const work = sha256Hex(canonicalJson([config, task, results]));
  const { work: before, notes } = memoryOf(step);
  if (before === work) return;
  live.variables[VARIABLE.scaleOut] = { ...allMemories(step), [node.id]: { work, ...(notes && { notes }) } };
}

/** Ends when it is on disk. Throws once the step has been stopped: another attempt may be under way. */
export async function remember({ step, line }: Pick<Team, 'step' | 'line'>, news: Partial<TeamMemory>): Promise<void> {
  line.signal.throwIfAborted();
  const { live, node } = step;
  live.variables[VARIABLE.scaleOut] = { ...allMemories(step), [node.id]: { ...memoryOf(step), ...news } };
  await live.checkpoint();
}

export function forgetTeam(step: Step): void {
  const { [step.node.id]: mine, ...others } = allMemories(step);
  if (mine) step.live.variables[VARIABLE.scaleOut] = others;
}
