// Lets helpers do shards: as many at once as there are seats. What they finish is on disk before the next ones begin.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, present } from '../../../base/loose.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { nameOf } from '../document/definition.ts';
import { marksOf } from '../engine/executors.ts';
import { externalDataRule } from '../outsideData.ts';
import {
  type DynamicRunProgress,
  dynamicRunUsage,
  NO_USAGE,
  type ShardState,
  shardStatesFromAgents,
  type TokenUsage,
  usageIn,
} from './dynamicRun.ts';
import { reconcileKeyShards, withRowCount } from './keyShards.ts';
import { SCALE_OUT_RUN_TOKEN_CEILING, SCALE_OUT_TOKENS_PER_HELPER, scaleOutGuardrails } from './limits.ts';
import { memoryOf, remember, shardKey } from './memory.ts';
import { collectShardOutcomes, type ShardOutcome } from './outcomes.ts';
import type { WorkPlan } from './plan.ts';
import { helperPrompt, verifyPrompt } from './questions.ts';
import type { Shard } from './shards.ts';
import { outsideSourceOf, stagesOf, type Team } from './team.ts';

/** Where there are seats for all helpers, each takes on several shards before new seats are looked for. */
const SHARDS_PER_HELPER = 4;
/**
 * The newest name and up to ten older ones; the oldest fall off the end.
 */
const MAX_CHECKPOINTS = 11;

export interface Assignment {
  readonly shard: Shard;
  /** What the helper gets: the shard's data with all that belongs to them now. */
  readonly data: unknown;
}

interface Batch {
  readonly assignments: readonly Assignment[];
  /** Names under which earlier attempts at the very same batch kept results. */
  readonly earlier: readonly string[];
  /**
   * Never more than the batch has assignments. The seat that the step already holds counts as one.
   */
  readonly helpers: number;
}

interface BatchEnd {
  readonly outcomes: readonly ShardOutcome[];
  /** Another attempt might do what this one didn't. */
  readonly mayRetry: boolean;
}

/** The step's shards so far, and how many of them are done. */
interface Progress {
  readonly shards: number;
  readonly done: number;
}

/** What fails is tried once more, unless it might write something outside a second time. */
export async function runAssignments(
  team: Team,
  plan: WorkPlan,
  assignments: readonly Assignment[],
  before: Progress,
): Promise<ShardOutcome[]> {
  // By shard index, so that the outcome of a second round takes the place of the first.
  const outcomes = new Map<number, ShardOutcome>();
  const progress = () => ({ ...before, done: before.done + [...outcomes.values()].filter(({ ok }) => ok).length });
  let open = assignments;
  // The second round gets only what failed and may be retried; when that is nothing, its inner
  // loop doesn't run. What fails there too stays failed.
  for (const _attempt of ['first', 'second']) {
    const again = new Set<Assignment>();
    while (open.length > 0) {
      team.line.signal.throwIfAborted();
      // The step has one seat already, hence the `- 1` here and the `1 +` below: with a cap of 12
      // and 5 open shards it asks for 4 more. `using` gives them back at the end of each turn,
      // before the next batch looks for seats.
      using seats = team.step.live.takeFreeSeats(team.step.node, Math.min(team.cap, open.length) - 1);
      const batch = nextBatch(team, open, 1 + seats.count);
      const end = await runBatch(team, plan, batch, progress());
      for (const outcome of end.outcomes) outcomes.set(outcome.index, outcome);
      for (const one of batch.assignments) {
        if (end.mayRetry && !team.step.node.config?.sideEffect && !outcomes.get(one.shard.index)?.ok) again.add(one);
      }
      open = open.filter((one) => !batch.assignments.includes(one));
    }
    open = [...again];
  }
  return [...outcomes.values()];
}

/**
 * Goes on with a remembered batch if it can, else cuts a new one from the front of `open`. With a
 * cap of 3 and 20 open shards, 3 helpers are all there can be, so the batch takes 12 shards; with
 * only 2 helpers it takes 2, and seats are looked for again sooner.
 */
function nextBatch(team: Team, open: readonly Assignment[], helpers: number): Batch {
  const { batch } = memoryOf(team.step);
  if (batch) {
    const byKey = new Map(open.map((one) => [shardKey(one.shard), one]));
    // In the order of the remembered keys, not of `open`. A key that isn't open any more drops
    // out, and the lengths then differ.
    const assignments = batch.shards.flatMap((key) => byKey.get(key) ?? []);
    // Kept results belong to places in the batch, so only the very same one can go on.
    const isWhole = assignments.length === batch.shards.length;
    if (isWhole) return { assignments, earlier: batch.checkpoints, helpers: Math.min(helpers, assignments.length) };
  }
  const hasAllSeats = helpers === Math.min(team.cap, open.length);
  // Tokens are reckoned for each stage, so two stages allow about half as many shards as one.
  const most = Math.floor(SCALE_OUT_RUN_TOKEN_CEILING / SCALE_OUT_TOKENS_PER_HELPER / stagesOf(team));
  const size = Math.min(most, hasAllSeats ? helpers * SHARDS_PER_HELPER : helpers);
  return { assignments: open.slice(0, size), earlier: [], helpers: Math.min(helpers, size) };
}

/**
 * Runs one batch and stores its results before they are told. An ordinary failure of the run
 * becomes a failed outcome for each shard; an abort or a marked error is thrown on.
 */
async function runBatch(team: Team, plan: WorkPlan, batch: Batch, before: Progress): Promise<BatchEnd> {
  const { step, line } = team;
  const { assignments, earlier, helpers } = batch;
  const shards = assignments.map(({ shard }) => shard);
  const checkpointId = `shards-${crypto.randomUUID()}`;
  // Each call starts from the same `earlier`, so a name from onCheckpoint replaces `checkpointId`
  // rather than joining it.
  const keep = (checkpoint: string) =>
    remember(team, {
      batch: { shards: shards.map(shardKey), checkpoints: [checkpoint, ...earlier].slice(0, MAX_CHECKPOINTS) },
    });
  // Awaited before the run starts, so that an attempt after a crash finds the batch and its name.
  await keep(checkpointId);
  line.signal.throwIfAborted();

  const watch = new BatchWatch(team, plan, shards, helpers, before);
  const [resumeFrom, ...resumeFallbacks] = earlier;
  line.batchesRunning += 1;
  try {
    const run = team.dynamicRun({
      ast: programOf(team, plan),
      vars: { shards: assignments.map(({ shard: { index, label }, data }) => ({ index, label, data })) },
      guardrails: scaleOutGuardrails(helpers, shards.length, stagesOf(team)),
      signal: line.signal,
      approvalContext: { runId: step.live.run.id, nodeId: step.node.id },
      checkpointId,
      ...(resumeFrom !== undefined && { resumeFrom, resumeFallbacks }),
      onCheckpoint: (checkpoint) => {
        // A checkpoint that comes in after the end must not put the batch back into memory, from
        // which it has been cleared.
        if (watch.isOpen && !line.signal.aborted) void keep(checkpoint);
      },
      onProgress: (progress) => watch.hear(progress),
    });
    const result = await untilAborted(run, line.signal);
    const collected = collectShardOutcomes(result, shards);
    // Before `done` is gathered, since a group with 29 of its 30 rows would otherwise be kept as
    // finished.
    const outcomes = plan.isByKey ? reconcileKeyShards(collected, shards) : collected;
    // Outcomes and shards are matched by place, so both lists must have the same order.
    const done = outcomes.flatMap((outcome, at) =>
      outcome.ok && shards[at] ? [[shardKey(shards[at]), outcome.output] as const] : [],
    );
    await remember(team, { done: { ...memoryOf(step).done, ...Object.fromEntries(done) }, batch: undefined });
    line.signal.throwIfAborted();
    // On disk before anybody hears of it: what was told stays true.
    watch.end(outcomes, dynamicRunUsage(result), list(result.agents));
    return { outcomes, mayRetry: result.retry_blocked !== true };
  } catch (error) {
    // An abort says nothing about the shards, so none of them is told as failed.
    line.signal.throwIfAborted();
    const { __workflowNoRetry, __workflowRerun, __dynamicUsage } = marksOf(error);
    const outcomes = shards.map(({ index, label }) => ({ index, label, ok: false, error: messageOf(error) }));
    watch.end(outcomes, usageIn(__dynamicUsage));
    // After any other error of the run the batch is still remembered. A second round with the very
    // same shards goes on from its checkpoints, unless another batch was remembered in between.
    if (__workflowNoRetry || __workflowRerun) throw error;
    return { outcomes, mayRetry: true };
  } finally {
    // Reached when an error is thrown on, too; otherwise the line would count this batch as
    // running for good.
    line.batchesRunning -= 1;
  }
}

/**
 * Builds what each shard goes through: a stage for the work and, where there is a goal to verify,
 * one for the check. The stages differ only in their prompts.
 */
function programOf(team: Team, plan: WorkPlan) {
  const { step, helper, scalable, isDecomposed, line, verifyGoal } = team;
  const { roleName: role, persona, toolsets, model } = helper;
  const declared = scalable.shardSchema;
  const schema = plan.isByKey ? withRowCount(declared) : declared;
  const agent = {
    ...{ type: 'agent' as const, role, persona, toolsets },
    ...present({ model, board: line.board, schema: isDecomposed ? undefined : schema }),
  };
  // The rule about outside data gets into both prompts, as each is made from this text.
  const task = outsideSourceOf(team) !== '' ? `${externalDataRule()}\n\n${plan.task}` : plan.task;
  const prompts = [
    helperPrompt(task, isDecomposed, line.board !== undefined),
    ...(verifyGoal === undefined ? [] : [verifyPrompt(task, verifyGoal)]),
  ];
  const title = nameOf(step.node);
  return { title, goal: title, stages: prompts.map((prompt) => ({ ...agent, prompt })) };
}

/** Tells how a batch goes on, whenever something has changed. */
class BatchWatch {
  isOpen = true;
  readonly #team: Team;
  readonly #plan: WorkPlan;
  readonly #shards: readonly Shard[];
  /**
   * How the step stood when the batch began. `done` doesn't grow here: what the batch finishes is
   * added whenever it is told.
   */
  readonly #fields: Progress & { readonly batch: number; readonly helpers: number };
  #usage: TokenUsage = NO_USAGE;
  #states: readonly ShardState[] | undefined;
  #told = '';

  constructor(team: Team, plan: WorkPlan, shards: readonly Shard[], helpers: number, before: Progress) {
    const { report } = team;
    this.#team = team;
    this.#plan = plan;
    this.#shards = shards;
    report.batches += 1;
    this.#fields = { batch: report.batches, helpers, ...before };
    report.helpersPeak = Math.max(report.helpersPeak, helpers);
    report.tell('batch_start', this.#fields);
  }

  hear({ agents, completed = 0, usage }: DynamicRunProgress): void {
    if (!this.isOpen || this.#team.line.signal.aborted) return;
    const stages = stagesOf(this.#team);
    this.#usage = usageIn(usage) ?? this.#usage;
    const states = shardStatesFromAgents(this.#shards, agents, stages);
    this.#states = states ?? this.#states;
    // Without states, finished agent calls are converted into shards: 5 calls in 2 stages make 2
    // whole shards.
    const done = states
      ? states.filter(({ status }) => status === 'completed').length
      : Math.min(this.#shards.length, Math.floor(completed / stages));
    // As text, two messages can be compared by value, and the same news isn't told twice in a row.
    const news = JSON.stringify([done, this.#usage, states?.map((one) => [one.status, one.tokens, one.activity])]);
    if (news !== this.#told) {
      const progress = { done: this.#fields.done + done, ...(states && { shardStates: states }), usage: this.#usage };
      this.#team.report.tell('batch_progress', { ...this.#fields, ...progress });
    }
    this.#told = news;
    // Outside the check for news, so repeated messages lead here too. Nobody waits for it.
    if (states?.some(({ status }) => status === 'running')) void this.#team.lead.look(this.#team, this.#plan.task);
  }

  /** Without `usage`, what was heard last counts. */
  end(outcomes: readonly ShardOutcome[], usage = this.#usage, agents: readonly unknown[] = []): void {
    this.isOpen = false;
    const { report } = this.#team;
    const last = shardStatesFromAgents(this.#shards, agents, stagesOf(this.#team));
    const final = outcomes.map(({ label, ok }, at): ShardState => {
      // What the final agents say wins over what was heard before, and the activity is dropped
      // because the work is over. The status comes from the outcome alone: a helper may have
      // completed while its shard failed, as with a wrong row count.
      const { activity: _, ...known } = { ...this.#states?.[at], ...last?.[at] };
      return { ...known, label, status: ok ? 'completed' : 'failed' };
    });
    report.keepStates(final);
    const done = this.#fields.done + outcomes.filter(({ ok }) => ok).length;
    report.tell('batch_done', { ...this.#fields, done, shardStates: final, usage });
  }
}
