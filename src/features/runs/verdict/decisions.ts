// What people decided while a run went on, in their own words: later steps follow it, and so do those who judge them.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Utterance } from '../../../bridge/requests/transcripts.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../../workflow/document/definition.ts';
import { graphOf, ancestorsOf as stepsBefore } from '../../workflow/document/graph.ts';

const MAX_LINES = 10;
const MAX_CHARS = 600;

/** Ids of all steps that lead to this one, without itself. */
export const ancestorsOf = (nodes: readonly WorkflowNode[], nodeId: string): ReadonlySet<string> =>
  new Set(stepsBefore(graphOf(nodes), nodeId).map(({ id }) => id));

/** Decisions at the steps that lead to this one; the newest ones, in the order in which they were made. */
export function humanDecisionLines(
  utterances: readonly Utterance[],
  workflow: Pick<WorkflowDefinition, 'nodes'>,
  nodeId: string,
): string[] {
  const before = ancestorsOf(workflow.nodes, nodeId);
  return decisionLines(utterances, workflow, (id) => before.has(id));
}

export const allHumanDecisionLines = (
  utterances: readonly Utterance[],
  workflow: Pick<WorkflowDefinition, 'nodes'>,
): string[] => decisionLines(utterances, workflow, () => true);

function decisionLines(
  utterances: readonly Utterance[],
  { nodes }: Pick<WorkflowDefinition, 'nodes'>,
  counts: (nodeId: string) => boolean,
): string[] {
  const nameById = new Map(nodes.map((node) => [node.id, nameOf(node)]));
  return utterances
    .filter(({ speakerId, kind, content }) => speakerId === 'user' && kind === 'interjection' && content.trim() !== '')
    .flatMap(({ nodeId = '', content }) => {
      const p0 = nameById.get(nodeId);
      const p1 = headOf(content.trim(), MAX_CHARS);
      return p0 !== undefined && counts(nodeId) ? t('人在「{p0}」这一步定的：{p1}', { p0, p1 }) : [];
    })
    .slice(-MAX_LINES);
}
