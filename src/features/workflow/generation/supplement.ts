// Adds steps to a workflow for demands that none of its steps meets.

import { isRecord, list, text } from '../../../base/loose.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import { pickRelevantRoles, type RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../document/definition.ts';
import { freeName } from '../document/freeName.ts';
import { headcountOf, isPmSummaryNode } from '../document/roles.ts';
import type { AskModel } from '../requirements/askModel.ts';
import type { SupplementLink, SupplementOutcome, SupplementWorkflow } from '../requirements/supplements.ts';
import { finderOf } from './normalize.ts';
import { readStep } from './steps.ts';

/**
 * What the returned function keeps between calls. `quota` is compared with the member count before
 * the model is asked, and with the growing crew while steps are added.
 */
export interface SupplementNeeds {
  readonly llm: AskModel;
  readonly roles: readonly RoleCatalogEntry[];
  readonly quota: number;
}

/**
 * Asks the model once and adds its steps to the given workflow in place. An error while asking
 * comes before any change; one while adding puts the old nodes back and is thrown on.
 */
export const supplementWorkflow =
  ({ llm, roles, quota }: SupplementNeeds): SupplementWorkflow =>
  async (workflow, members, missing) => {
    const wanted = missing.map((item) => item.text).join('\n');
    // With a quota of 5 and 3 members, roles from the whole catalog that suit the demands are
    // offered. With 5 members only their own roles are, since nobody else could join.
    const open = quota > members.length;
    const offered = open ? pickRelevantRoles(roles, wanted) : roles.filter(({ id }) => members.includes(id));
    const reply = objectInReply(await llm(supplementPrompt(workflow, missing, offered)));
    // The copy has to be deep: adding a step also rewrites `next` of steps that were there before,
    // which a copied array alone wouldn't undo.
    const before = structuredClone(workflow.nodes);
    try {
      return addSteps(workflow, list(reply?.nodes), { members, missing, roles, quota });
    } catch (error) {
      workflow.nodes = before;
      throw error;
    }
  };

function supplementPrompt(
  { nodes }: WorkflowDefinition,
  missing: readonly RequirementItem[],
  roles: readonly RoleCatalogEntry[],
): string {
  // Start and end do no work, so the model isn't shown them as steps.
  const steps = nodes.filter(({ type }) => type !== 'start' && type !== 'end');
  return [
    '[task:workflow-supplement]',
    'A workflow was planned for a request, but no step of it meets some demands. Add steps that do, as few as possible: one may meet several demands. Write in the language of the demands.',
    '',
    'Reply with one JSON object and nothing else:',
    '{"nodes": [{"id": "…", "name": "…", "roleId": "id of an employee", "goal": "what to do, with every detail", "deliverable": "…", "covers": ["R003"], "after": ["ids of steps whose results it needs"], "before": ["ids of steps that need its result"]}]}',
    '',
    'Demands:',
    ...missing.map(({ id, kind, text }) => `${id} [${kind}] ${text}`),
    '',
    'Steps (id | name | employee | goal):',
    ...steps.map((node) => [node.id, nameOf(node), node.config?.roleId ?? '', goalOf(node)].join(' | ')),
    '',
    'Employees (id | name | what they do):',
    ...roles.map(({ id, name, description }) => [id, name, description].join(' | ')),
  ].join('\n');
}

/**
 * Blanks and line breaks shrink to one space because each step takes a single line in the prompt.
 */
const goalOf = ({ config }: WorkflowNode): string =>
  (config?.goal ?? config?.question ?? '').replaceAll(/\s+/g, ' ').slice(0, 160);

interface Crew extends Omit<SupplementNeeds, 'llm'> {
  readonly members: readonly string[];
  readonly missing: readonly RequirementItem[];
}

function addSteps(
  workflow: WorkflowDefinition,
  given: readonly unknown[],
  { members, missing, roles, quota }: Crew,
): SupplementOutcome {
  const { nodes } = workflow;
  // New steps go before the summary step if there is one, else before the end. With neither, each
  // proposal is skipped below.
  const terminal = nodes.find(isPmSummaryNode) ?? nodes.find(({ type }) => type === 'end');
  const findRole = finderOf(roles);
  // Grows with each added step, so later proposals are measured against the roles that earlier
  // ones brought in.
  const crew = new Set(members);
  const demands = new Set(missing.map(({ id }) => id));
  const added: SupplementOutcome['added'][number][] = [];
  const links: SupplementLink[] = [];
  // Leads from the ids that the model uses to those in the workflow. Steps that were there before
  // stand for themselves.
  const named = new Map(nodes.map(({ id }) => [id, id]));
  for (const raw of given.filter(isRecord)) {
    // Keeps only demands that were really missing. A proposal left with none, or without a goal,
    // is dropped.
    const covers = list(raw.covers).filter((id): id is string => demands.has(text(id)));
    if (!terminal || covers.length === 0 || text(raw.goal).trim() === '') continue;
    // "tax check-2" becomes "tax_check_2", and an empty id becomes "more". The set of taken ids is
    // built anew each time because the previous turn may have added a node.
    const wish = text(raw.id).replaceAll(/\W+/g, '_') || 'more';
    const id = freeName(wish, new Set(nodes.map((node) => node.id)));
    named.set(text(raw.id), id);
    const node = readStep({ ...raw, next: [terminal.id] }, id, 'llm_call', findRole);
    const roleId = text(node.config?.roleId);
    // With a quota of 2 and a crew of a and b, a step meant for c goes to the first member. The
    // role is read again afterwards, as this may have changed it.
    if (!crew.has(roleId) && crew.size >= quota) giveTo(node, members[0] ?? roleId);
    crew.add(text(node.config?.roleId));
    // Ids that stand for no step so far are left out, so a proposal can refer only to existing
    // steps and to those added before it.
    const known = (ids: unknown) => list(ids).flatMap((one) => named.get(text(one)) ?? []);
    const [first, ...others] = known(raw.after);
    // Only the first predecessor is wired here. The others, and the steps that need this result,
    // are handed back as links.
    insert(nodes, node, terminal, first);
    added.push({ id, covers });
    links.push({ id, from: others, to: [id] }, { id, from: [id], to: known(raw.before) });
  }
  return { added, members: headcountOf(workflow), links };
}

function giveTo(node: WorkflowNode, roleId: string): void {
  node.config = { ...node.config, roleId, candidateRoleIds: [roleId] };
}

/** After the step whose result it needs, or after what is done last; before the workflow's last step in any case. */
function insert(nodes: WorkflowNode[], node: WorkflowNode, terminal: WorkflowNode, after: string | undefined): void {
  // A branch or the end is never given the new step as its successor.
  const mayLead = ({ type }: WorkflowNode) => type !== 'branch' && type !== 'end';
  const before =
    nodes.find((one) => one.id === after && mayLead(one) && one !== terminal) ??
    nodes.findLast((one) => mayLead(one) && one.next.includes(terminal.id)) ??
    nodes.find(({ type }) => type === 'start');
  // The new step takes the place of the edge to the terminal: [b, end] becomes [b, new], and the
  // new step itself leads to the end. A later proposal without a predecessor then finds this step
  // as the last one before the terminal and follows it.
  if (before) before.next = [...before.next.filter((id) => id !== terminal.id), node.id];
  nodes.splice(nodes.indexOf(terminal), 0, node);
}
