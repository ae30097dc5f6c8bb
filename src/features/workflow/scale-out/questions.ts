// What is asked of models while a step's work is shared: of who plans it, and of the helpers.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';

/**
 * These shapes are shown to the model word for word, and the readers of replies look for the same
 * field names. Renaming a field on one side alone makes its answers vanish silently.
 */
const SUB_TASKS = '[{"label": "…", "task": "…", "needs": []}]';
const REVIEW = '{"conflicts": ["…"], "followups": [{"label": "…", "task": "…"}]}';
const SPLIT = '{"split": [{"label": "…", "task": "…"}]}';
const ISSUES = '{"issues": ["…"]}';
const INSTRUCTION = '{"instruction": "…"}';

/**
 * Rows are limited first by number and then by the length of their JSON, so a few very wide rows
 * are held back too.
 */
const MAX_GROUPED_ROWS = 2000;
const MAX_GROUPED_CHARS = 60_000;

/**
 * The shape goes in as a parameter, which keeps its braces out of the translated text, where
 * braces mark placeholders.
 */
const onlyJson = (p0: string) => t('只输出 JSON，不要解释，格式：{p0}', { p0 });
const theTask = (task: string) => `${t('【任务】')}\n${task}`;
const theResults = (results: string) => `${t('【各部分的结果】')}\n${results}`;
/**
 * Optional parts can be passed as '' and leave no gap.
 */
const paragraphs = (...parts: readonly string[]) => parts.filter((part) => part !== '').join('\n\n');
export const listed = (lines: readonly string[]): string => lines.map((line) => `- ${line}`).join('\n');

/**
 * Helpers see nothing but their own part, hence the demand for complete tasks and for `needs` as
 * numbers from 0. The final summary is kept out because the lead merges the results.
 */
export const decompositionQuestion = (task: string, p0: number): string =>
  paragraphs(
    t('把下面的任务拆成可以由多人同时做的子任务，最多 {p0} 个；不值得拆就输出 []。', { p0 }),
    t(
      '每个 task 都要写全，拿到它的人只看得到自己这一份。要用到其它子任务的结果时，在 needs 里写它们的序号（从 0 起）。最后的汇总不用列，由负责人来做。',
    ),
    onlyJson(SUB_TASKS),
    theTask(task),
  );

/**
 * The question is repeated in full, because each call to the planner starts a run whose data is
 * this text alone.
 */
export const asJsonOnly = (question: string): string =>
  paragraphs(question, t('上一次的回答不是合法的 JSON 数组。这次只输出 JSON 数组本身，不要任何解释，不要代码块标记。'));

/**
 * Lists the faults found in the last plan but not the plan itself, so the model writes a whole new
 * array instead of a patch.
 */
export const withIssues = (question: string, issues: readonly string[]): string =>
  paragraphs(question, `${t('上一次的拆分有下面这些问题，请改正后重新输出 JSON 数组：')}\n${listed(issues)}`);

export function groupingQuestion(rows: readonly unknown[], mostGroups: number): string {
  // `i` is the row's position in the full list, the same number by which the groups are later
  // turned back into rows.
  const shown = rows.slice(0, MAX_GROUPED_ROWS).map((r, i) => ({ i, r }));
  const counts = { p0: rows.length, p1: mostGroups };
  return [
    t('把下面 {p0} 条数据分成若干组，便于分给多个人并行处理（每组内容相近、工作量大致均衡，最多 {p1} 组）。', counts),
    t('只输出 JSON 数组：每项 label（组名）和 items（行号数组，从 0 起）。每一行必须恰好出现在一个组里。'),
    headOf(JSON.stringify(shown), MAX_GROUPED_CHARS),
  ].join('\n');
}

/**
 * `p0` is the room that is left for follow-ups. The reader of the reply applies the same limit, so
 * a model that names more gains nothing.
 */
export const reviewQuestion = (task: string, results: string, p0: number): string =>
  paragraphs(
    t(
      '下面的任务已经分给多人做完。请指出结果之间对不上的地方（conflicts），以及还缺、需要再派人做的事（followups，最多 {p0} 件，task 要写全）。没有就留空。',
      { p0 },
    ),
    onlyJson(REVIEW),
    theTask(task),
    theResults(results),
  );

/**
 * Shows the results next to the answer, so that invented statements can be told from reported
 * ones.
 */
export const acceptanceQuestion = (task: string, results: string, answer: string): string =>
  paragraphs(
    t('对照任务和各部分的结果，检查最终结论：有没有遗漏、写错或编造的地方。没有问题就留空。'),
    onlyJson(ISSUES),
    theTask(task),
    theResults(results),
    `${t('【最终结论】')}\n${answer}`,
  );

export const compressionQuestion = (result: string, p0: number): string =>
  paragraphs(t('把下面的内容压缩到 {p0} 字以内，保留全部结论、数字和名称，只输出压缩后的内容。', { p0 }), result);

/**
 * A blank instruction means that all is well, which spares the helpers needless hints.
 */
export const leadWatchQuestion = (task: string, notes: string): string =>
  paragraphs(
    t(
      '你负责下面的任务，多名分身正在同时做。看看他们记在团队白板上的内容：口径不一致或方向跑偏时，给所有人一句明确的指示；没有问题就留空。',
    ),
    onlyJson(INSTRUCTION),
    theTask(task),
    `${t('【团队白板】')}\n${notes}`,
  );

/** Of each helper; its own part follows. */
export const helperPrompt = (task: string, isDecomposed: boolean, hasBoard: boolean): string =>
  paragraphs(
    isDecomposed
      ? t('下面的任务由多人分工完成，供你了解背景。你只做最后分给你的那个子任务，直接给出它的完整结果。')
      : t('下面的任务由多人分工完成，每人处理一部分数据。你只处理最后分给你的那一份，直接给出它的完整结果。'),
    hasBoard ? t('别人也用得上的关键事实和口径，随手记到团队白板上；动手前先看看白板。') : '',
    theTask(task),
  );

export const defaultVerifyGoal = (): string => t('内容完整准确，没有编造，并且符合要求');

/**
 * The checker must give the whole result in its old format, not remarks on it, as its output takes
 * the place of the one it checked.
 */
export const verifyPrompt = (task: string, p0: string): string =>
  paragraphs(
    t('检查上一位同事对这一份的结果，有问题就改正，然后按原来的格式输出完整的结果。标准：{p0}', { p0 }),
    theTask(task),
  );

/** What lets a helper pass on a sub-task that is too much for one. */
export const splitOption = (p1: number): string =>
  t('如果这个子任务明显太大，可以先不做，把它拆给最多 {p1} 个人同时做：这时只输出 {p0}，每个 task 都要写全。', {
    p0: SPLIT,
    p1,
  });

/**
 * Stands between the original sub-task and the results of its parts, which follow when the joining
 * shard is handed out.
 */
export const splitMerge = (): string => t('这个子任务已经拆开做完。请把下面各部分的结果合并成它的完整结果。');
