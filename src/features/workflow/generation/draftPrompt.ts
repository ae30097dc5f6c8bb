// What a model is told when it writes a workflow. The form of its reply is read by `normalize.ts`, which forgives a lot.

import type { RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import { minimumBusinessNodes, requirementHasFileAttachment, requirementHasInlineData } from './requirementData.ts';

/**
 * All that `draftPrompt` puts into words. An empty department, or a brief or process that is
 * absent, leaves out its block.
 */
export interface DraftBrief {
  readonly requirement: string;
  /** What the department does that the work is for. */
  readonly department: string;
  /** Those to choose from. */
  readonly roles: readonly RoleCatalogEntry[];
  /**
   * The most different employees the model is told to use. It is only said in the prompt; nothing
   * here counts them in the reply.
   */
  readonly quota: number;
  /** What the request demands, point by point. */
  readonly requirementsBrief?: string | undefined;
  /** How the company does such work. */
  readonly process?: string | undefined;
}

/**
 * `draftPrompt` doesn't include these rules, so the caller has to send both. They ask for much of
 * what `validateDAG` demands: one start, an end and no circle. The kinds of data source named here
 * are the ones that `normalizeGeneratedDataSource` accepts; a kind that is added only here would
 * be dropped when the reply is read.
 */
export const DRAFT_RULES = `[task:workflow-draft]
You plan how a team of AI employees carries out a request: as a workflow, a graph of steps that then runs by itself. Reply with one JSON object and nothing else, "name" and "description" first:

{"name": "…", "description": "one sentence on the result", "nodes": [
{"id": "start", "type": "start", "next": ["facts"]},
{"id": "facts", "type": "llm_call", "name": "…", "roleId": "id of an employee", "goal": "…", "deliverable": "…", "next": ["report"]},
{"id": "report", "type": "llm_call", "name": "…", "roleId": "…", "goal": "…", "deliverable": "…", "next": ["end"]},
{"id": "end", "type": "end", "next": []}]}

Steps
- Write them in the order of work. One "start", one "end"; every way leads from the one to the other, never in a circle.
- "llm_call" is the work of one employee. "goal" says what to do and holds every detail of the request that matters there: the employee doesn't read the request. "deliverable" names what the step hands on.
- Steps that don't need each other's results stand side by side: "next" of the step before names them all.
- "branch" has two ways out, "next": ["if yes", "if no"], and asks its question in "condition".
- "human_confirm" asks a person, in "question": only where the request wants that, or before something that can't be undone.
- Where numbers must be right, add "involvesData": true and where they come from, "dataSource": {"kind": "upstream", "ref": "id of a step"}, {"kind": "upload"}, {"kind": "knowledge"}, {"kind": "tool"} or {"kind": "connector", "ref": "db:name"}.
- As few steps as do it well. None that publishes, sends or sums up unless the request asks for it: a summary is added by itself.
- What was added to the request later wins over what it said before.`;

/**
 * Puts the request first, then what is known about it, then the limits and last the employees.
 * Blocks are parted by an empty line.
 */
export function draftPrompt({ requirement, department, roles, quota, requirementsBrief, process }: DraftBrief): string {
  // Derived from the request alone. With 1 the model is told that one step is enough; with 3 it
  // reads "At least 3 steps of work."
  const steps = minimumBusinessNodes(requirement);
  // Conditions that don't hold leave undefined, false or an empty text in the list, and the filter
  // at the end removes them. The sentence that introduces the employees must stay the last block,
  // because their lines are added right behind it.
  const blocks = [
    `Request:\n<request>\n${requirement}\n</request>`,
    requirementsBrief,
    process && `This is how the company does such work. Keep to it as far as it fits the request:\n${process}`,
    department && `It is for: ${department}`,
    requirementHasInlineData(requirement) &&
      'The request itself holds data. Copy what a step needs of them into its goal; nobody has to look for them.',
    requirementHasFileAttachment(requirement) &&
      'Files came with the request. Steps that need one get its whole path in their goal, and "dataSource": {"kind": "upload"}.',
    steps === 1 ? 'One step of work is enough here.' : `At least ${steps} steps of work.`,
    `At most ${quota} different employees. Choose from these (id | name | department | what they do):`,
  ].filter(Boolean);
  // The parts stand in the order that the sentence above announces: id, name, department, what
  // they do. The id comes first since the model has to repeat it as "roleId".
  const people = roles.map(({ id, name, department: of, description }) => [id, name, of, description].join(' | '));
  // A single line break joins the employees to their heading, one on each line. Without roles the
  // prompt ends after that heading.
  return `${blocks.join('\n\n')}\n${people.join('\n')}`;
}

/** For a model that ran out of room. It begins anew, so it gets all that it wrote. */
export const continuationPrompt = (prompt: string, written: string): string =>
  `${prompt}\n\nYou have written this much, then your reply was cut off. Go on with the very next character, without repeating anything:\n<written>\n${written}\n</written>`;
