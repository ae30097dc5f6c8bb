// Reminds each step of a run what the whole is for, which demands are its own, and what others see to.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RequirementChecklist, RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { kindLabel } from '../../../bridge/vocabulary/requirements.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../../workflow/document/definition.ts';
import { ancestorsOf, graphOf } from '../../workflow/document/graph.ts';
import { ANCHOR_MAX_CHARS } from '../../workflow/requirements/limits.ts';
import { splitSupplements } from '../../workflow/requirements/supplementedGoal.ts';

/** Names the reminder among what a step's turn is told. */
export const TASK_ANCHOR_BLOCK_ID = 'task_anchor';

const GOAL_MAX_CHARS = 600;
const ITEM_TEXT_IN_ANCHOR = 160;
const OTHER_IDS_MAX = 40;
const UPSTREAM_HINTS_MAX = 5;

export interface AnchorSource {
  readonly rootGoal: string;
  readonly workflow: Pick<WorkflowDefinition, 'nodes'>;
  readonly checklist?: RequirementChecklist | undefined;
}

export interface AnchorOptions {
  /** By step, what those who come later should know of it. */
  readonly upstreamNotes?: ReadonlyMap<string, string>;
}

/** Nothing when there is nothing to remind of. */
export function buildAnchorBlock(
  { rootGoal, workflow, checklist }: AnchorSource,
  nodeId: string,
  { upstreamNotes = new Map() }: AnchorOptions = {},
): { readonly content: string } | undefined {
  const graph = graphOf(workflow.nodes);
  const node = graph.byId.get(nodeId);
  const goal = goalSummary(rootGoal);
  const items = checklist?.items ?? [];
  if (!node || (goal === '' && items.length === 0)) return undefined;
  const own = items.filter(({ nodeIds }) => nodeIds.includes(nodeId));
  const others = items.filter((item) => item.nodeIds.length > 0 && !own.includes(item)).map(({ id }) => id);
  const hints = ancestorsOf(graph, nodeId)
    .flatMap((before) => {
      const note = upstreamNotes.get(before.id)?.trim();
      return note ? [`- ${nameOf(before)}: ${clipped(note, ITEM_TEXT_IN_ANCHOR)}`] : [];
    })
    .slice(0, UPSTREAM_HINTS_MAX);
  const following = graph.successorsOf(nodeId).filter(({ type }) => type !== 'end');
  const blocks = [
    goal && [t('【整个任务的目标】'), goal],
    [t('【你的这一步】{p0}', { p0: nameOf(node) }), ...boundary(following)],
    hints.length > 0 && [t('【前面步骤留下的提示】'), ...hints],
    own.length > 0 && [t('【这一步要满足的需求】'), ...own.map(itemLine)],
    others.length > 0 && [
      t('【由其他步骤负责的需求】{p0}', {
        p0: others.slice(0, OTHER_IDS_MAX).join('、') + (others.length > OTHER_IDS_MAX ? '…' : ''),
      }),
    ],
  ];
  const lines = blocks.flatMap((block) => (block ? [block.join('\n')] : []));
  return { content: headOf(lines.join('\n\n'), ANCHOR_MAX_CHARS) };
}

const boundary = (following: readonly WorkflowNode[]): string[] =>
  following.length === 0
    ? []
    : [t('只做这一步。接下来的「{p0}」由后面的步骤完成，不要提前做。', { p0: following.map(nameOf).join(t('、')) })];

const itemLine = (item: RequirementItem) =>
  `- ${refOf(item)} [${kindLabel(item.kind)}] ${clipped(item.text, ITEM_TEXT_IN_ANCHOR)}`;

/** The goal's first words and what was added to it, without documents that follow them. */
export function goalSummary(rootGoal: string): string {
  const { goal, supplements } = splitSupplements(rootGoal.trim());
  // A heading, a code block or a mark in brackets begins what only belongs to the goal.
  const [head = ''] = goal.split(/\n(?=#{1,6}\s*\S|```|\[)/, 1);
  return [head, supplements].flatMap((part) => shortened(part.trim(), GOAL_MAX_CHARS) || []).join('\n');
}

/** An item with the place where it was said, such as "R003 Scope L12-14". */
export function refOf({ id, source: [first] }: RequirementItem): string {
  if (!first) return id;
  const { section, lineFrom, lineTo = lineFrom, paragraph } = first;
  const lines = lineFrom && (lineTo === lineFrom ? `L${lineFrom}` : `L${lineFrom}-${lineTo}`);
  return [id, section, lines, !section && paragraph && `¶${paragraph}`].filter(Boolean).join(' ');
}

const shortened = (text: string, length: number) => (text.length > length ? `${headOf(text, length)}…` : text);
const clipped = (text: string, length: number) => shortened(text.replaceAll(/\s+/g, ' ').trim(), length);
