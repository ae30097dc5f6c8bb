// What earlier steps hand on to an employee: their results, each told once, and what an earlier attempt at the step did. Texts
// from outside stand in marked blocks.

import { t } from '../../../base/texts/translate.ts';
import type { WorkflowNode } from '../document/definition.ts';
import type { NeighbourStep, StepContext, UpstreamSummary } from '../engine/executors.ts';
import { externalDataRule, wrapExternalData } from '../outsideData.ts';

/** By the step's id. */
type IsFromOutside = (nodeId: string) => boolean;

export const givesOutsideData = ({ config, type }: WorkflowNode): boolean =>
  type === 'tool_call' || config?.external === true;

/** `prompt` may hold some of them already. */
export function upstreamBlock(
  upstream: readonly UpstreamSummary[],
  prompt: string,
  isFromOutside: IsFromOutside,
): string {
  const outside = upstream.some(({ nodeId }) => isFromOutside(nodeId));
  const entries = upstream.flatMap((one) => {
    const { deliverable, files, nodeId, nodeName, summary } = one;
    const isInPrompt = summary !== '' && prompt.includes(summary);
    const said = isFromOutside(nodeId) ? wrapExternalData(summary, nodeName) : summary;
    const lines = [
      ...(files.length > 0 ? [t('文件：{p0}', { p0: files.join(t('、')) })] : []),
      ...(isInPrompt || summary === '' ? [] : [said]),
    ];
    const title = deliverable
      ? t('「{p0}」交付的{p1}：', { p0: nodeName, p1: deliverable })
      : t('「{p0}」的产出：', { p0: nodeName });
    return lines.length > 0 ? [[title, ...lines].join('\n')] : [];
  });
  if (entries.length === 0) return '';
  return [t('【前面步骤的产出】'), ...(outside ? [externalDataRule()] : []), ...entries].join('\n');
}

interface Told {
  /** The employee has just done the step before, and remembers it. */
  readonly goesOn?: boolean;
  /** What `upstreamBlock` gave. */
  readonly told: string;
  readonly isFromOutside: IsFromOutside;
}

/** The step before, without what was told already. */
export function prevFor(
  { prev, upstream }: Pick<StepContext, 'prev' | 'upstream'>,
  { goesOn = false, isFromOutside, told }: Told,
): NeighbourStep | undefined {
  const last = upstream.at(-1);
  if (!prev || !last) return prev;
  if (goesOn) return { ...prev, outputPreview: t('（就是你刚才的回复）') };
  if (last.summary !== '' && told.includes(last.summary)) {
    return { ...prev, outputPreview: t('（见上面「前面步骤的产出」）') };
  }
  if (!isFromOutside(last.nodeId)) return prev;
  return { ...prev, outputPreview: wrapExternalData(prev.outputPreview, prev.nodeName) };
}

/** An attempt that was broken off may have sent a mail already. */
export const doneBefore = (executedTools: readonly string[] = []): string =>
  executedTools.length === 0
    ? ''
    : [
        t('【这一步之前已经做过的操作】不要重复执行，先确认它们的结果再接着做：'),
        ...executedTools.map((line) => `- ${line}`),
      ].join('\n');
