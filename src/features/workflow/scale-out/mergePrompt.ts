// What the employee is told when it makes one answer of its helpers' results.

import { t } from '../../../base/texts/translate.ts';
import { clipWithNotice } from './limits.ts';
import { listed } from './questions.ts';

const MAX_NOTE = 2000;

/** A result as the employee reads it. */
export interface ShownResult {
  readonly shard: string;
  readonly result: unknown;
}

export interface MergeTask {
  /** The step's own. */
  readonly prompt: string;
  /** All shards, also those whose results are missing. */
  readonly count: number;
  readonly results: readonly ShownResult[];
  /** Labels of results that were too long. */
  readonly shortened: readonly string[];
  /** What helpers left undone, each with its task: the employee does it now. */
  readonly takenOver: readonly string[];
  /** Labels of data that nobody worked through. */
  readonly missing: readonly string[];
  readonly mergeNotes: readonly string[];
  readonly conflicts: readonly string[];
  /** What helpers noted on their board. */
  readonly teamNotes: string;
  /** What people said meanwhile. */
  readonly notes: readonly string[];
}

const notesOf = (notes: readonly string[]) => listed(notes.map((note) => clipWithNotice(note, MAX_NOTE)));

export function mergePrompt(task: MergeTask): string {
  const { prompt, count, results, shortened, takenOver, missing, mergeNotes, conflicts, teamNotes, notes } = task;
  const part = (isThere: boolean, ...lines: readonly string[]) => (isThere ? lines : []);
  return [
    prompt,
    t('【分身结果】这项任务已拆成 {p0} 个分片由分身并行处理，下面是各分片的结果（JSON）。请据此合成最终结论：', {
      p0: count,
    }),
    JSON.stringify(results),
    ...part(
      shortened.length > 0,
      t('以下分片的结果太长，这里是压缩或截短后的版本，引用其中细节时请留意：{p0}', { p0: shortened.join('、') }),
    ),
    ...part(
      takenOver.length > 0,
      t('以下子任务分身没做完，请你现在自己把它们做完，再一起合并进最终结论：'),
      listed(takenOver),
    ),
    ...part(missing.length > 0, t('以下分片没做完，结论里要注明：{p0}', { p0: missing.join('、') })),
    ...part(
      mergeNotes.length > 0,
      t('合并时还要完成下面这些要求（它们要用到全部子任务的结果，所以留给你来做）：'),
      notesOf(mergeNotes),
    ),
    ...part(conflicts.length > 0, t('以下地方分片之间有冲突，请核对后给出结论：{p0}', { p0: conflicts.join('；') })),
    ...part(teamNotes !== '', t('分身在协作过程中记下的关键事实和口径（合并时以这些为准对齐）：'), teamNotes),
    ...part(notes.length > 0, t('【负责人中途的指示】合并时必须照办：'), notesOf(notes)),
  ].join('\n');
}

/** Asks for the whole answer once more, without its faults. */
export const correctionPrompt = (prompt: string, answer: string, issues: readonly string[]): string =>
  [
    prompt,
    '',
    t('【验收意见】你上一版的结论是：'),
    answer,
    '',
    t('对照各分片结果验收后发现下面这些问题。请逐条改正，然后输出完整的最终结论（要完整的一版，不是只写改动）：'),
    listed(issues),
  ].join('\n');

/** What people said before a step's task, or a part of it, was begun. */
export const withNotes = (task: string, notes: readonly string[]): string =>
  notes.length === 0 ? task : [task, '', t('【负责人中途的指示】做的时候必须照办：'), notesOf(notes)].join('\n');
