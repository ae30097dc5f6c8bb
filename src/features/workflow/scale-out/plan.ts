// Cuts a step's work into shards: by its data, or into sub-tasks that a model names.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { jsonIn, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { listInReply } from '../../../core/models/replyJson/extract.ts';
import { buildStepContext } from '../steps/stepContext.ts';
import {
  type Decomposition,
  lintDecomposition,
  notParallel,
  readDecomposition,
  repairDecomposition,
} from './decomposition.ts';
import { keyShards } from './keyShards.ts';
import { SCALE_OUT_MAX_SPLIT_PARTS } from './limits.ts';
import { memoryOf, remember } from './memory.ts';
import { askPlanner, askPlannerIfPossible } from './planner.ts';
import { asJsonOnly, decompositionQuestion, groupingQuestion, withIssues } from './questions.ts';
import { type CutData, rowsOf, type Shard, shardDeterministic, validateShardPlan } from './shards.ts';
import type { Team } from './team.ts';
import { upstreamHandoffBlock } from './upstream.ts';

/**
 * Rounds of work read `task` for what planners and follow-ups are told, and `shards` for what is
 * handed out.
 */
export interface WorkPlan {
  /** The step's task, and the same with what earlier steps hand over, as helpers read it. */
  readonly prompt: string;
  readonly task: string;
  readonly shards: readonly Shard[];
  readonly mergeNotes: readonly string[];
  /** Each shard is a group of rows that its helper fetches. */
  readonly isByKey: boolean;
}

/**
 * Told apart from a plan by the presence of `reason`, so a plan must never carry a field of that
 * name.
 */
interface Refusal {
  readonly reason: string;
}

const MAX_ERROR_CHARS = 200;

/**
 * Too few shards is a refusal as well: with the default of 3, a plan of two shards is turned down
 * and a plan of three goes through.
 */
export async function planWork(team: Team, prompt: string): Promise<WorkPlan | Refusal> {
  const plan = await cutWork(team, prompt);
  const { minShards = 3 } = team.scalable;
  if ('reason' in plan || plan.shards.length >= minShards) return plan;
  return { reason: t('只有 {p0} 个子项，不到扩编门槛 {p1}', { p0: plan.shards.length, p1: minShards }) };
}

async function cutWork(team: Team, prompt: string): Promise<WorkPlan | Refusal> {
  const handoffs = buildStepContext(team.step).upstream.map(upstreamHandoffBlock);
  // Empty parts are dropped first, so a step without a prompt or handoffs gets no stray blank
  // lines.
  const task = [prompt, ...handoffs].filter((part) => part !== '').join('\n\n');
  if (team.isDecomposed) {
    // A remembered plan is used without asking the model again, which keeps the shards of a later
    // attempt the same as those whose results are already stored. The prompt and task are put
    // together afresh.
    const plan = memoryOf(team.step).plan ?? (await decompose(team, task));
    return 'reason' in plan ? plan : { ...plan, prompt, task, isByKey: false };
  }
  const { source, ...shardBy } = team.scalable.shardBy ?? {};
  if (!source) return { reason: t('没有声明按什么切分') };
  const value = team.step.live.variables[source];
  // The variable may hold an object or its JSON text, and the `sampled` mark has to be found in
  // both.
  const isSample = record(typeof value === 'string' ? jsonIn(value) : value).sampled === true;
  // Cutting a sample by field would lose the rows outside it, so that case moves to key shards,
  // whose helpers fetch their own rows. Other ways of cutting a sample are refused below.
  const isByKey = shardBy.by === 'key' || (isSample && shardBy.by === 'field');
  if (isSample && !isByKey) {
    return { reason: t('数据量大，变量里只有样本，不能按样本切分；请改成按键分片（by=key）') };
  }
  const cut: CutData = isByKey
    ? keyShards(value, shardBy.field)
    : shardBy.by === 'plan'
      ? await groupRows(team, rowsOf(value))
      : { shards: shardDeterministic(value, shardBy, team.cap) };
  // A stated reason goes before the general message. Data without rows has no reason of its own
  // and ends at the next check.
  if (cut.reason !== undefined) return { reason: cut.reason };
  if (!cut.shards?.length) return { reason: t('数据切不开（来源 {p0} 不是行结构）', { p0: source }) };
  const note = isByKey ? `\n\n${keyNote()}` : '';
  // Helpers get the key note in both texts, because a key shard holds a query in place of the
  // rows.
  return { prompt: prompt + note, task: task + note, shards: cut.shards, mergeNotes: [], isByKey };
}

const keyNote = () =>
  t(
    '【按键分片】你拿到的分片里只有分组键、预期行数和本组查询（sql）。请用数据取数工具执行这条查询拿到本组数据，先在本组内聚合，再完成任务；结果必须是 JSON，并带 rowCount（本组实际行数）。',
  );

async function groupRows(team: Team, rows: readonly unknown[] | undefined): Promise<CutData> {
  if (!rows?.length) return {};
  const { step, cap, line } = team;
  const { roleId, model } = step.node.config ?? {};
  const context = { ...buildStepContext(step), signal: line.signal };
  const question = groupingQuestion(rows, 3 * Math.min(cap, SCALE_OUT_MAX_SPLIT_PARTS));
  const ask = async () => listInReply(await step.live.executors.llmCall(question, roleId, context, model));
  // Remembered groups pass the same check as fresh ones, since their row numbers must fit the rows
  // that are there now.
  const plan = validateShardPlan(memoryOf(step).groups ?? (await ask()), rows.length);
  if (!plan.ok) return { reason: t('切分计划不合格：{p0}', { p0: plan.reason }) };
  await remember(team, { groups: plan.groups });
  // `items` are row numbers from 0: a group with [0, 2] receives the first and third row.
  const shards = plan.groups.map(({ label, items }, index) => ({ index, label, data: items.map((at) => rows[at]) }));
  return { shards };
}

/** What was planned is on disk before any helper begins, so that a later attempt knows what is done. */
async function decompose(team: Team, task: string): Promise<Decomposition | Refusal> {
  const question = decompositionQuestion(task, SCALE_OUT_MAX_SPLIT_PARTS);
  try {
    let read = readDecomposition(await askPlanner(team, question));
    // One more try, and just for a reply that could not be read. A readable answer that the work
    // is not worth splitting is accepted at once.
    if ('reason' in read && read.malformed) read = readDecomposition(await askPlanner(team, asJsonOnly(question)));
    if ('reason' in read) return read;
    const { shards, mergeNotes } = await withoutIssues(team, question, read);
    // Repair comes after the second question, so that the model may mend its own plan first.
    // Without a result here, nothing is remembered.
    const repaired = repairDecomposition(shards);
    if (!repaired) return { reason: notParallel() };
    const plan = { shards: repaired, mergeNotes };
    await remember(team, { plan });
    return plan;
  } catch (error) {
    // A stop must end the step. Without this check it would turn into a refusal, and the employee
    // would begin the work alone.
    team.line.signal.throwIfAborted();
    const p0 = messageOf(error).slice(0, MAX_ERROR_CHARS);
    return { reason: t('拆分子任务失败，由一个员工完成：{p0}', { p0 }) };
  }
}

async function withoutIssues(team: Team, question: string, first: Decomposition): Promise<Decomposition> {
  const issues = lintDecomposition(first.shards);
  if (issues.length === 0) return first;
  const second = readDecomposition(await askPlannerIfPossible(team, withIssues(question, issues)));
  // The second plan must have strictly fewer issues. If both have three, the first stays, and what
  // remains is left to the repair.
  return !('reason' in second) && lintDecomposition(second.shards).length < issues.length ? second : first;
}
