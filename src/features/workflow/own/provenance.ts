// Keeps two kinds of generated workflows from being passed off or altered: those of expert teams are copies of a template,
// and those of bid cases are replaced only by what the bid desk itself makes.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { withTextsChanged } from '../document/variables.ts';

type Flow = Readonly<WorkflowDefinition>;
type Inputs = WorkflowDefinition['inputs'];

export interface WorkflowTemplate {
  readonly id: string;
  readonly expertTeam?: boolean;
  readonly category?: string;
  readonly workflow: Flow;
  readonly inputs?: Inputs;
}

/** The bid desk's own workflow, as it is now. */
export interface BidDeskWorkflow {
  readonly idFor: (caseId: string) => string;
  readonly definition: () => Flow;
}

const EXPERT_TEAM = 'expert-team';
const BID_DESK = 'bid-desk';

/** What decides what a run does: names of steps count, their ids and places don't. Nothing when two steps share an id. */
export function executableDefinition(flow: Flow): Readonly<Record<string, unknown>> | undefined {
  const indexOf = new Map(flow.nodes.map(({ id }, index) => [id, index]));
  if (indexOf.size < flow.nodes.length) return undefined;
  const withIndexes = (text: string) =>
    text.replaceAll(/node_(.{1,200}?)_result/gs, (whole, id: string) =>
      indexOf.has(id) ? `node_#${indexOf.get(id)}_result` : whole,
    );
  const { nodes, inputs = [], agentMode = 'single' } = flow;
  const { triggers = [], triggerQueue } = flow as { triggers?: unknown; triggerQueue?: unknown };
  return {
    nodes: nodes.map((node, index) => {
      const { id: _, next, position: __, ...rest } = node as typeof node & { position?: unknown };
      return { ...withTextsChanged(rest, withIndexes), id: index, next: next.map((one) => indexOf.get(one) ?? one) };
    }),
    ...{ inputs, triggers, triggerQueue, agentMode },
  };
}

/** Two that can't be told apart aren't the same. */
export function sameWorkflowDefinition(one: Flow, other: Flow): boolean {
  const [form, otherForm] = [executableDefinition(one), executableDefinition(other)];
  return form !== undefined && otherForm !== undefined && canonicalJson(form) === canonicalJson(otherForm);
}

export interface ExpertSource {
  /** The workflow to save. */
  readonly input: Flow;
  /** The stored one with its id. */
  readonly existing?: Flow | undefined;
  readonly templates: readonly WorkflowTemplate[];
  readonly stored?: readonly Flow[];
}

/** Fails for a workflow that only claims to come from an expert team. */
export function assertExpertWorkflowSource({ input, existing, templates, stored = [] }: ExpertSource): void {
  if (existing?.origin?.kind === EXPERT_TEAM) return;
  const template = templates.find(
    ({ id, expertTeam, category }) => id === input.templateId && (expertTeam || category === EXPERT_TEAM),
  );
  if (input.origin?.kind !== EXPERT_TEAM && !template) return;
  const sources = stored.filter(({ origin }) => origin?.kind === EXPERT_TEAM);
  if (template) sources.push({ ...template.workflow, inputs: template.inputs ?? [] });
  if (sources.some((source) => sameWorkflowDefinition(input, source))) return;
  throw new CodedError('INVALID_EXPERT_WORKFLOW_SOURCE', t('专家团来源校验失败，请从专家团模板重新创建'));
}

/** Whether the bid desk itself replaces the workflow of its case. */
export function isTrustedBidWorkflowUpdate(existing: Flow, input: Flow, bidDesk: BidDeskWorkflow): boolean {
  const [before, after] = [existing.origin, input.origin];
  if (before?.kind !== BID_DESK || after?.kind !== BID_DESK) return false;
  const { caseId, definitionVersion } = after;
  if (typeof caseId !== 'string' || caseId !== before.caseId) return false;
  if (input.id !== existing.id || input.id !== bidDesk.idFor(caseId)) return false;
  const standard = bidDesk.definition();
  if (definitionVersion !== standard.origin?.definitionVersion) return false;
  const isUnchanged = before.definitionVersion === definitionVersion && sameWorkflowDefinition(input, existing);
  return isUnchanged || sameWorkflowDefinition(input, standard);
}
