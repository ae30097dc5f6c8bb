// What helpers learn of work that is done: of the steps before theirs, and of the shards that their own one builds on.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { UpstreamSummary } from '../engine/executors.ts';
import { clipWithNotice } from './limits.ts';
import { resultText, type ShardOutcome } from './outcomes.ts';
import type { Shard } from './shards.ts';

/** Characters of what one step hands over. */
const UPSTREAM_BLOCK_MAX = 6000;
const MIN_SUMMARY = 800;
const MAX_FILES = 30;
const MIN_RESULT = 2000;

/** Blank when the step hands over nothing. */
export function upstreamHandoffBlock({
  nodeName,
  files,
  summary,
  outputPreview,
}: Pick<UpstreamSummary, 'nodeName' | 'files' | 'summary' | 'outputPreview'>): string {
  const fileLines = files.slice(0, MAX_FILES).map((path) => `- ${path}`);
  const said = (summary || outputPreview).trim();
  if (fileLines.length === 0 && said === '') return '';
  const room = Math.max(MIN_SUMMARY, UPSTREAM_BLOCK_MAX - fileLines.join('\n').length);
  return [
    t(
      '【上游已完成的工作】前面的步骤（{p0}）已经做完，下面是它们交接过来的结论和文件。拆分和执行都直接基于这些结果，不要重做上游已经做完的工作（例如重新找数据、重新清洗）；需要细节时读这些文件。',
      { p0: nodeName },
    ),
    ...(fileLines.length > 0 ? [t('上游写出的文件：'), ...fileLines] : []),
    said.length > room ? `${headOf(said, room)}…` : said,
  ]
    .filter((part) => part !== '')
    .join('\n');
}

/** The shard with the results that it needs. */
export function withUpstream(shard: Shard, outcomes: readonly ShardOutcome[], budget = 40_000): Shard {
  const needed = (shard.needs ?? []).flatMap((need) => outcomes.find(({ index }) => index === need) ?? []);
  if (needed.length === 0) return shard;
  const room = Math.max(MIN_RESULT, Math.floor(budget / needed.length));
  const missing = t('（这一项没做完，用到它的地方请说明缺什么，不要编造）');
  const lines = needed.map(
    ({ ok, label, output }) => `- ${label}: ${ok ? clipWithNotice(resultText(output), room) : missing}`,
  );
  const intro = t('【前置子任务的结果】下面是你要用到的其它子任务的结果，直接使用，不要重做：');
  return { ...shard, data: [resultText(shard.data), '', intro, ...lines].join('\n') };
}
