// A short goal needs nobody to read its demands: its workflow is written at once, and the checklist names what the steps hand
// over.

import { headOf } from '../../../base/texts/clip.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../../workflow/document/definition.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';
import { requirementHasFileAttachment } from '../../workflow/generation/requirementData.ts';
import type { BuiltChecklist } from '../../workflow/requirements/extract.ts';
import type { LineRange } from '../../workflow/requirements/merge.ts';
import { requirementUnits } from './units.ts';

const FAST_PATH_MAX_CHARS = 400;
const FAST_PATH_MAX_UNITS = 4;
const ITEM_TEXT_MAX = 300;

/** A number of a list: "1." or "（2）", at the beginning of a line or behind a blank or a mark. */
const LIST_NUMBER_RE = /(?:^|[\s：:；;，,。、！!？?])(?:[（(]\s{0,9})?(1\d|[1-9])\s{0,9}(?:[）)、]|\.(?!\d))/gm;
const CIRCLED = '①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳';
const CN_NUM = '一二三四五六七八九十';

export interface FastPathQuestion {
  readonly fastPath: boolean;
  /** A plan that was broken off goes on as it began. */
  readonly resume: unknown;
  readonly later: LineRange | undefined;
  readonly text: string;
}

export const isFastPathCandidate = ({ fastPath, resume, later, text }: FastPathQuestion): boolean =>
  fastPath &&
  !resume &&
  !later &&
  text.length <= FAST_PATH_MAX_CHARS &&
  !requirementHasFileAttachment(text) &&
  explicitStepCount(text) < 2 &&
  requirementUnits(text).units.length <= FAST_PATH_MAX_UNITS;

/** The longest count from 1 on in a text; 0 when it doesn't reach 2. */
export function explicitStepCount(text: string): number {
  const numbers = [
    ...[...text.matchAll(LIST_NUMBER_RE)].map(([, number]) => Number(number)),
    ...[...text].flatMap((character) => (CIRCLED.includes(character) ? [CIRCLED.indexOf(character) + 1] : [])),
    ...[...text.matchAll(/第([一二三四五六七八九十])步/g)].map(([, numeral = '']) => CN_NUM.indexOf(numeral) + 1),
  ];
  const counts = numbers.flatMap((number, start) => {
    if (number !== 1) return [];
    let count = 1;
    for (const next of numbers.slice(start + 1)) if (next === count + 1) count = next;
    return [count];
  });
  const longest = Math.max(0, ...counts);
  return longest >= 2 ? longest : 0;
}

export function synthesizeFastChecklist(
  text: string,
  { workflow }: { readonly workflow: Pick<WorkflowDefinition, 'nodes'> },
): BuiltChecklist {
  const steps = workflow.nodes.filter((node) => node.type === 'llm_call' && !isPmSummaryNode(node));
  const said = { doc: 'trigger', lineFrom: 1, lineTo: text.split('\n').length } as const;
  return { items: steps.map((node, at) => itemOf(node, at, said)), origin: 'short', omittedSections: [], segments: 1 };
}

function itemOf(node: WorkflowNode, at: number, said: RequirementItem['source'][number]): RequirementItem {
  const { deliverable, goal } = node.config ?? {};
  const name = nameOf(node);
  const result = typeof deliverable === 'string' ? deliverable.trim() : '';
  const [firstLine = ''] = (goal || name).trim().split('\n');
  return {
    id: `R${String(at + 1).padStart(3, '0')}`,
    kind: result ? 'deliverable' : 'step',
    priority: 'must',
    text: headOf(result ? `${name}：${result}` : firstLine.trim() || name, ITEM_TEXT_MAX),
    source: [said],
    nodeIds: [node.id],
  };
}
