// The way from a plan to the results of all shards: wave after wave, with sub-tasks that helpers split further, and with
// what the employee finds missing when it looks through the results.

import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { wrapExternalData } from '../outsideData.ts';
import { type Assignment, runAssignments } from './batch.ts';
import { freeLabel } from './decomposition.ts';
import { COMPRESS_INPUT_MAX, clipWithNotice, fairAllowance, SCALE_OUT_MAX_SPLIT_PARTS } from './limits.ts';
import { memoryOf, shardKey } from './memory.ts';
import { withNotes } from './mergePrompt.ts';
import { resultText, type ShardOutcome } from './outcomes.ts';
import type { WorkPlan } from './plan.ts';
import { askPlannerIfPossible } from './planner.ts';
import { reviewQuestion, splitMerge, splitOption } from './questions.ts';
import { parseReview, parseSplit } from './replies.ts';
import type { Shard } from './shards.ts';
import { outsideSourceOf, type Team } from './team.ts';
import { withUpstream } from './upstream.ts';
import { shardWaves } from './waves.ts';

/** Beyond it nothing is added to a plan. */
const MOST_SHARDS = 60;

/**
 * Holds what changes while waves run: the growing list of shards and the latest outcome of each.
 * Shards are never removed. One that was split stays listed, and its parts point to it by
 * `parent`.
 */
export class SharedWork {
  readonly shards: Shard[];
  /**
   * By shard `index`. No entry means that the shard has not been done yet, or that it was split
   * and awaits its joining.
   */
  readonly outcomes = new Map<number, ShardOutcome>();
  /** Where results contradict each other, as the last review saw it. */
  conflicts: readonly string[] = [];
  followups = 0;
  reviewRounds = 0;
  splits = 0;

  constructor(shards: readonly Shard[]) {
    // A copy, as `add` appends to it and the plan's own list must stay as it was.
    this.shards = [...shards];
  }

  /** Its work is part of another result. */
  isSuperseded({ parent }: Shard): boolean {
    const whole = this.shards.find(({ index }) => index === parent);
    // Climbs through all levels of splitting. If shard 1 was split into 4 and 5, both count until
    // 1 is joined successfully. If the joining fails, their results are still there for the merge.
    return whole !== undefined && (this.outcomes.get(whole.index)?.ok === true || this.isSuperseded(whole));
  }

  /** In the order of the shards, without those that went into others. */
  get results(): ShardOutcome[] {
    const counting = this.shards.filter((shard) => !this.isSuperseded(shard));
    // A shard without an outcome becomes an empty list, which flatMap drops.
    return counting.flatMap(({ index }) => this.outcomes.get(index) ?? []);
  }

  add({ label, ...shard }: Omit<Shard, 'index'>): Shard {
    const taken = new Set(this.shards.map((other) => other.label));
    // One above the highest index: 0, 1 and 2 are followed by 3, and an empty list starts at 0
    // thanks to the -1.
    const index = Math.max(-1, ...this.shards.map((other) => other.index)) + 1;
    const added = { ...shard, index, label: freeLabel(label, taken) };
    this.shards.push(added);
    return added;
  }
}

/**
 * Runs one wave at a time, since a later one reads the outcomes of those before it. The list of
 * waves may grow on the way, and the loop ends when neither a split nor a review adds to it.
 */
export async function shareWork(team: Team, plan: WorkPlan): Promise<SharedWork> {
  const work = new SharedWork(plan.shards);
  const waves = team.isDecomposed ? shardWaves(plan.shards) : [[...plan.shards]];
  for (let wave = waves.shift(); wave; wave = waves.shift()) {
    await doWave(team, plan, work, wave);
    // Parts and their joining go to the front, because waves still waiting may need the result of
    // the shard that was split.
    waves.unshift(...splitFurther(team, work, wave));
    // A review waits until no wave is left, so it judges finished results. What it adds can be
    // split and reviewed in turn, within the limits on rounds and shards.
    if (waves.length === 0) waves.push(...(await reviewed(team, plan, work)));
  }
  return work;
}

async function doWave(team: Team, plan: WorkPlan, work: SharedWork, wave: readonly Shard[]): Promise<void> {
  const { done } = memoryOf(team.step);
  const isDone = (shard: Shard) => Object.hasOwn(done, shardKey(shard));
  // Results of an earlier attempt are entered first, so that open shards of this wave and the
  // count of finished ones below take them into account.
  for (const shard of wave.filter(isDone)) {
    const { index, label } = shard;
    work.outcomes.set(index, { index, label, ok: true, output: done[shardKey(shard)] });
    team.report.reused.add(label);
  }
  const open = wave.filter((shard) => !isDone(shard)).map((shard) => assignmentOf(team, work, shard));
  if (open.length === 0) return;
  const before = { shards: work.shards.length, done: work.results.filter(({ ok }) => ok).length };
  for (const outcome of await runAssignments(team, plan, open, before)) work.outcomes.set(outcome.index, outcome);
}

function assignmentOf(team: Team, work: SharedWork, shard: Shard): Assignment {
  const { isDecomposed, line } = team;
  if (typeof shard.data !== 'string' || !isDecomposed) {
    const source = outsideSourceOf(team);
    // A key shard holds a query to run, not fetched content, so it must not be wrapped as outside
    // data.
    const isQuery = record(shard.data).expectedRows !== undefined;
    return { shard, data: source === '' || isQuery ? shard.data : wrapExternalData(resultText(shard.data), source) };
  }
  // A sub-task is followed by the notes, then the offer to split if there is still room, and last
  // the results it needs.
  const parts = [
    withNotes(shard.data, line.notes),
    ...(maySplit(team, work, shard) ? [splitOption(SCALE_OUT_MAX_SPLIT_PARTS)] : []),
  ];
  return { shard, data: withUpstream({ ...shard, data: parts.join('\n\n') }, [...work.outcomes.values()]).data };
}

function maySplit({ step }: Team, work: SharedWork, { depth = 0 }: Shard): boolean {
  const { scaleOutNested, scaleOutMaxDepth = 3 } = step.live.home.configuration;
  // `depth` starts at 0. With the default of 3 levels, shards at depth 0 and 1 may split and those
  // at 2 may not. Unless nesting is turned off, at least two levels are allowed, even if 1 is
  // configured.
  const levels = scaleOutNested === false ? 1 : Math.max(2, Math.floor(scaleOutMaxDepth));
  return depth + 1 < levels && work.shards.length + 2 <= MOST_SHARDS;
}

/** Two waves for the sub-tasks that their helpers passed on: the parts of each, then the joining of them. */
function splitFurther(team: Team, work: SharedWork, wave: readonly Shard[]): Shard[][] {
  const parts: Shard[] = [];
  const whole: Shard[] = [];
  for (const shard of team.isDecomposed ? wave : []) {
    const { index, label, needs = [], depth = 0 } = shard;
    const split = parseSplit(work.outcomes.get(index)?.output, SCALE_OUT_MAX_SPLIT_PARTS);
    if (!split) continue;
    // Asked again because other shards of this wave may have used up the room since the offer was
    // made. With 58 shards a split into two just fits, and one into three makes the shard fail.
    if (!maySplit(team, work, shard) || work.shards.length + split.length > MOST_SHARDS) {
      work.outcomes.set(index, { index, label, ok: false, error: t('分身想再拆分，但已经到了上限') });
      continue;
    }
    // The stored output is the wish to split, not an answer, and would otherwise pass for a good
    // result.
    work.outcomes.delete(index);
    work.splits += 1;
    const added = split.map((part) =>
      work.add({ label: `${label} / ${part.label}`, data: part.task, needs, parent: index, depth: depth + 1 }),
    );
    parts.push(...added);
    // The joining keeps the shard's index and label, so whatever needs this shard finds the joined
    // result. Its `needs` now point to the parts.
    const data = `${resultText(shard.data)}\n\n${splitMerge()}`;
    // It can't be passed on again.
    whole.push({ ...shard, data, needs: added.map((part) => part.index), depth: Number.MAX_SAFE_INTEGER });
  }
  return parts.length > 0 ? [parts, whole] : [];
}

/** What the employee wants to have done in addition. */
async function reviewed(team: Team, plan: WorkPlan, work: SharedWork): Promise<Shard[][]> {
  const { scaleOutReview, scaleOutReviewRounds = 3 } = team.step.live.home.configuration;
  const mostParts = Math.min(team.cap, SCALE_OUT_MAX_SPLIT_PARTS);
  // Over all rounds there may be three follow-ups for each possible part, and never more shards
  // than the plan can hold. With four parts and five follow-ups so far, seven are left.
  const left = Math.min(3 * mostParts - work.followups, MOST_SHARDS - work.shards.length);
  const results = work.results.filter(({ ok }) => ok);
  const isUseful = team.isDecomposed && scaleOutReview !== false && left > 0 && results.length >= 2;
  if (!isUseful || work.reviewRounds >= Math.floor(scaleOutReviewRounds)) return [];
  // Counted before asking, so a question without an answer uses up a round too.
  work.reviewRounds += 1;
  const room = Math.min(SCALE_OUT_MAX_SPLIT_PARTS, left);
  const question = reviewQuestion(plan.task, shownResults(results), room);
  const reply = await askPlannerIfPossible(team, question);
  // What the last review found still stands.
  if (reply === '') return [];
  const { conflicts, followups } = parseReview(reply, room);
  // Replaces the earlier list, as this review has seen all results so far, including those of
  // follow-ups meant to settle old conflicts.
  work.conflicts = conflicts;
  work.followups += followups.length;
  const p0 = conflicts.join('；');
  const note = t('主员工复核时发现前面的结果有这些对不上的地方，你做的时候注意核实并说明以哪个为准：{p0}', { p0 });
  // Starting at depth 1 leaves a follow-up one level less to split than a planned sub-task.
  const added = followups.map(({ label, task }) =>
    work.add({ label, data: conflicts.length > 0 ? `${task}\n\n${note}` : task, depth: 1 }),
  );
  return added.length > 0 ? [added] : [];
}

/** All results for a planner's question, the long ones cut. */
export function shownResults(results: readonly ShardOutcome[]): string {
  const texts = results.map(({ output }) => resultText(output));
  // One limit for all texts, worked out from their lengths: short results stay whole and leave
  // what they don't use to the long ones.
  const room = fairAllowance(
    texts.map(({ length }) => length),
    COMPRESS_INPUT_MAX,
  );
  return texts.map((said, at) => `## ${results[at]?.label}\n${clipWithNotice(said, room)}`).join('\n\n');
}
