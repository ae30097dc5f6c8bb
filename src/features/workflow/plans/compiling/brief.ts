// What the members of a task read about the plan that it belongs to, and what a scheduled job of the plan is told.

import { t } from '../../../../base/texts/translate.ts';
import type { PlanJob } from '../reading/jobs.ts';
import type { ExplicitPlan } from '../reading/plan.ts';
import { withPlanFolder } from '../reading/planFolder.ts';
import { milestoneName } from './gates.ts';

/**
 * In UTF-16 units, measured at the very end, when the folder is in the text and the lines are
 * joined.
 */
const PLAN_JOB_PROMPT_MAX = 4000;

/** What became of a job. */
export interface JobOutcome extends Pick<PlanJob, 'name' | 'schedule'> {
  /** Absent when nobody has made it yet. */
  readonly enabled?: boolean;
  /** Names of the tasks that it waits for. */
  readonly afterNames?: string;
  /** For people. */
  readonly error?: string;
}

/**
 * `index` counts from zero, the text from one: index 0 of two tasks reads 第 1/2. The last task
 * finds no `next`, so its first line names no follower.
 */
export function planTaskBrief(plan: ExplicitPlan, index: number, jobs: readonly JobOutcome[]): string {
  const { title, request, notes = '', tasks, contract } = plan;
  const [task, next] = [tasks[index], tasks[index + 1]];
  const place = { p0: task?.title, p1: title, p2: index + 1, p3: tasks.length };
  const head = t('{p0}｜方案《{p1}》第 {p2}/{p3} 个超级任务', place);
  const milestones = (task?.milestones ?? []).map((milestone) =>
    [t('里程碑闸门 {p0}', { p0: milestoneName(milestone) }), ...milestone.checks.map((check) => `- ${check}`)].join(
      '\n',
    ),
  );
  // Empty and absent blocks fall out at the filter below, so no gaps arise between paragraphs. A
  // request that equals the title would only repeat the first line, hence the empty text.
  const blocks = [
    next ? t('{head}｜下一个：{p0}', { head, p0: next.title }) : head,
    request === title ? '' : request,
    ...[notes, task?.intro, ...milestones, contract, jobLines(jobs)],
  ];
  return blocks.filter(Boolean).join('\n\n');
}

function jobLines(jobs: readonly JobOutcome[]): string {
  if (jobs.length === 0) return '';
  // False counts as known here, only undefined doesn't. A single job with a known state changes
  // the header and the states of the entire list.
  const isChained = jobs.some(({ enabled }) => enabled !== undefined);
  const header = isChained
    ? t('方案里的定时任务：')
    : t('方案里的定时任务（已建好，默认暂停；到对应阶段在「定时任务」页启用）：');
  const lines = jobs.map((job) => {
    const state = stateOf(job, isChained);
    const named = t('{p0}（{p1}）', { p0: job.name, p1: job.schedule });
    return `- ${state ? t('{p0}：{p1}', { p0: named, p1: state }) : named}`;
  });
  return [header, ...lines].join('\n');
}

/**
 * The order of the questions decides. An error wins even in a list that isn't chained, and a job
 * that is enabled no longer says what it waited for.
 */
function stateOf({ name, enabled, afterNames, error }: JobOutcome, isChained: boolean): string {
  if (error) return t('定时任务「{name}」没能创建：{msg}。可到「定时任务」页手动添加。', { name, msg: error });
  if (!isChained) return '';
  if (enabled) return t('已建好并启用');
  if (afterNames) return t('将在「{p0}」完成后自动启用', { p0: afterNames });
  return t('已建好，暂停中，可在「定时任务」里启用');
}

/** One line. `dataFolder`: where the plan's files lie. */
export function planJobPrompt({ title }: Pick<ExplicitPlan, 'title'>, job: PlanJob, dataFolder?: string): string {
  const { name, what, output, contract } = job;
  const parts = [
    t('按方案《{p0}》执行定时任务「{p1}」：{p2}', { p0: title, p1: name, p2: what || name }),
    output && t('产出：{p0}', { p0: output }),
    contract.length > 0 && t('文件按方案的数据契约存放：{p0}', { p0: contract.join('；') }),
  ];
  const prompt = parts.filter(Boolean).join('。');
  // The folder goes in before the cut, so its length counts towards the limit. Then a run of line
  // breaks, with the blanks around it, becomes a single ；: "写\n日报" turns into 写；日报.
  const placed = dataFolder === undefined ? prompt : withPlanFolder(prompt, dataFolder);
  return placed.replaceAll(/\s*[\r\n]\s*/g, '；').slice(0, PLAN_JOB_PROMPT_MAX);
}
