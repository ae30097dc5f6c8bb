// The employee makes one answer of what its helpers found, and corrects it once if it doesn't hold.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { nameOf } from '../document/definition.ts';
import { nodeVariable } from '../engine/run.ts';
import { COMPRESS_INPUT_MAX, clipWithNotice, fairAllowance, SYNTH_INPUT_BUDGET } from './limits.ts';
import { correctionPrompt, mergePrompt, type ShownResult } from './mergePrompt.ts';
import { checkShardCoverage, resultText, type ShardOutcome } from './outcomes.ts';
import type { WorkPlan } from './plan.ts';
import { askPlannerIfPossible } from './planner.ts';
import { acceptanceQuestion, compressionQuestion, listed } from './questions.ts';
import { parseVerify } from './replies.ts';
import type { FinalShardState } from './report.ts';
import { type SharedWork, shownResults } from './rounds.ts';
import type { Team } from './team.ts';

/**
 * Characters of each task that the employee takes over, not of all of them together.
 */
const MAX_TASK = 4000;
/**
 * Characters of all the board's notes together.
 */
const MAX_TEAM_NOTES = 8000;
const MAX_ERROR = 200;

/**
 * Decides whether enough was found, has the employee merge it, has the answer checked, and reports
 * the end. It throws when the step is stopped or too much is missing.
 */
export async function mergeResults(team: Team, plan: WorkPlan, work: SharedWork): Promise<string> {
  const { step, isDecomposed, line, report, helper, scalable } = team;
  const { live, node } = step;
  line.signal.throwIfAborted();
  const outcomes = work.results;
  const { missing, conflicts } = checkShardCoverage(outcomes);
  const labels = missing.map(({ label }) => label);
  // Set before the check below, so the outcomes stay in the run's variables even when this step
  // fails for missing shards.
  live.variables[nodeVariable(node, 'shards')] = outcomes;
  const figures = {
    ...({ engine: 'dynamic_workflow', helperRole: helper.roleName, helpersPeak: report.helpersPeak } as const),
    ...{ shards: work.shards.length, shardStates: finalStates(team, work) },
  };
  const found = outcomes.filter(({ ok }) => ok);
  // Sub-tasks always go on, even with nothing found, because the employee does the missing ones
  // itself. Cut data needs every shard, or `allowPartial` and at least one result: with 3 of 5
  // shards done, it goes on only if that is set.
  const isEnough = isDecomposed || missing.length === 0 || (scalable.allowPartial === true && found.length > 0);
  if (!isEnough) {
    report.tell('failed', { ...figures, missing: labels });
    const why = missing.map(({ label, error }) => `${label}（${error}）`).join('、');
    throw new Error(t('「{p0}」有 {p1} 个分片没做完：{p2}', { p0: nameOf(node), p1: missing.length, p2: why }));
  }

  const { results, shortened } = await fitted(team, found);
  const teamNotes = await notesOnBoard(team);
  // Shortening and reading the board take time, and `notesOnBoard` swallows its errors, so a stop
  // in between has to be noticed here.
  line.signal.throwIfAborted();
  const taskOf = (missed: ShardOutcome) => resultText(work.shards.find(({ index }) => index === missed.index)?.data);
  // The notes are read only now, after the last wait, and the line closes with no wait in between,
  // so no note can fall between the prompt and the closing. What is missing goes into either
  // `takenOver`, with its task, or `missing`, by label alone.
  const prompt = mergePrompt({
    ...{ prompt: plan.prompt, count: work.shards.length, results, shortened, teamNotes, notes: line.notes },
    ...{ mergeNotes: plan.mergeNotes, conflicts: [...conflicts, ...work.conflicts] },
    takenOver: isDecomposed ? missing.map((one) => `${one.label}: ${clipWithNotice(taskOf(one), MAX_TASK)}`) : [],
    missing: isDecomposed ? [] : labels,
  });
  // Whatever people say from here on, the employee hears in its own turn.
  line.close();
  const first = await team.ask(prompt, line.signal);
  const revised = await corrected(team, { plan, found, prompt, answer: first });
  // A step that was stopped during the check or the correction must not be reported as done.
  line.signal.throwIfAborted();
  report.tell('done', {
    ...{ ...figures, missing: isDecomposed ? [] : labels, durationMs: Date.now() - report.startedAt },
    ...whatHappened({
      ...{ takenOver: isDecomposed ? labels : [], shortened, revised: revised !== undefined },
      ...{ followups: work.followups, reviewRounds: work.reviewRounds, splits: work.splits },
      ...{ resumed: report.reused.size, leadHints: team.lead.hints },
    }),
  });
  return revised ?? first;
}

/** Without what didn't. */
const whatHappened = <Fields extends Readonly<Record<string, number | boolean | readonly string[]>>>(fields: Fields) =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : Boolean(value))),
  ) as Partial<Fields>;

/**
 * Goes through all shards, also those that others have superseded; these are not marked as taken
 * over when they failed. A shard without an outcome counts as failed.
 */
function finalStates({ report, isDecomposed }: Team, work: SharedWork): FinalShardState[] {
  const sinceStart = Date.now() - report.startedAt;
  return work.shards.map((shard): FinalShardState => {
    const { index, label } = shard;
    const { ok = false, error } = work.outcomes.get(index) ?? {};
    // Figures are found by label, so two shards with the same label would show the same ones.
    // Where none are known, the time since the start of the whole report stands in.
    const { tokens, durationMs = sinceStart, startedAt = report.startedAt } = report.stateOf(label) ?? {};
    return {
      ...{ label, status: ok ? 'completed' : 'failed', reused: report.reused.has(label) },
      ...{ durationMs, startedAt, ...(tokens !== undefined && { tokens }) },
      ...(error !== undefined && { error: headOf(error, MAX_ERROR) }),
      ...(!ok && isDecomposed && !work.isSuperseded(shard) && { takenOver: true }),
    };
  });
}

/** Results that are too long together give way to short versions, the longest first. */
async function fitted(
  team: Team,
  found: readonly ShardOutcome[],
): Promise<{ results: ShownResult[]; shortened: string[] }> {
  const lengths = found.map(({ output }) => resultText(output).length);
  const isTooLong = lengths.reduce((sum, length) => sum + length, 0) > SYNTH_INPUT_BUDGET;
  // Lengths of 10,000, 50,000 and 90,000 exceed the budget of 120,000. The first two fit their
  // shares and stay whole, which leaves 60,000 for the last, so only that one is shortened.
  const room = isTooLong ? fairAllowance(lengths, SYNTH_INPUT_BUDGET) : Number.POSITIVE_INFINITY;
  const results: ShownResult[] = [];
  const shortened: string[] = [];
  for (const { label, output } of found) {
    const said = resultText(output);
    if (said.length > room) shortened.push(label);
    // A result that fits keeps its own form, while a shortened one becomes plain text. Waiting for
    // each in turn keeps the order of `found`.
    results.push({ shard: label, result: said.length > room ? await shortVersion(team, said, room) : output });
  }
  return { results, shortened };
}

async function shortVersion(team: Team, said: string, room: number): Promise<string> {
  const question = compressionQuestion(clipWithNotice(said, COMPRESS_INPUT_MAX), room);
  // Only results of sub-tasks are put into fewer words by a model; those of cut data are simply
  // clipped. A reply that is blank or still longer than `room` is dropped for the clipped text.
  const short = team.isDecomposed ? (await askPlannerIfPossible(team, question)).trim() : '';
  return short !== '' && short.length <= room ? short : clipWithNotice(said, room);
}

/**
 * Empty text makes `mergePrompt` leave out the part about the board, so the merge goes on without
 * it.
 */
async function notesOnBoard({ line }: Team): Promise<string> {
  try {
    return headOf(listed(await line.readBoard()), MAX_TEAM_NOTES);
  } catch {
    // The results say the same, if less clearly.
    return '';
  }
}

interface Answered {
  readonly plan: WorkPlan;
  readonly found: readonly ShardOutcome[];
  /** What the employee was asked, and what it said. */
  readonly prompt: string;
  readonly answer: string;
}

/** A better answer, if the first one has faults. */
async function corrected(team: Team, { plan, found, prompt, answer }: Answered): Promise<string | undefined> {
  const { step, isDecomposed, line } = team;
  // The check is on unless the setting is exactly false. Without any results there is nothing to
  // hold the answer against.
  if (!isDecomposed || found.length === 0 || step.live.home.configuration.scaleOutVerify === false) return undefined;
  // Clipped for the planner's question only; the correction below gets the whole answer.
  const shownAnswer = clipWithNotice(answer, COMPRESS_INPUT_MAX);
  const issues = parseVerify(
    await askPlannerIfPossible(team, acceptanceQuestion(plan.prompt, shownResults(found), shownAnswer)),
  );
  if (issues.length === 0) return undefined;
  line.signal.throwIfAborted();
  const second = await team.ask(correctionPrompt(prompt, answer, issues), line.signal);
  // The second answer isn't checked again. If it is blank, the first one stands.
  return second.trim() === '' ? undefined : second;
}
