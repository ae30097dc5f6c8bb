// From a goal in plain words to a workflow that can run: a model writes it, then what it got wrong is mended.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, jsonIn, type Loose, list, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { LlmNeeds } from '../../../core/models/calls/llmOnce.ts';
import { extractFirstJsonObject, firstBalancedObject } from '../../../core/models/replyJson/extract.ts';
import { withoutThoughts } from '../../../core/models/replyJson/thoughts.ts';
import { buildRoleCatalog, pickRelevantRoles, type RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { autofixWorkflow } from '../document/repairs.ts';
import { headcountOf } from '../document/roles.ts';
import type { AskModel, RequirementWork } from '../requirements/askModel.ts';
import { keepRequesterDecisionNodes } from '../requirements/decisionOwner.ts';
import { type CoveredWorkflow, coverAndSupplement } from '../requirements/supplements.ts';
import { continuationCandidates, continued } from './continuation.ts';
import { continuationPrompt, DRAFT_RULES, type DraftBrief, draftPrompt } from './draftPrompt.ts';
import { draftTurn } from './draftTurn.ts';
import type { RegisterAbort } from './interjection.ts';
import { optimizeWorkflowParallelism, type ParallelStats } from './lanes.ts';
import { type NormalizedWorkflow, validateAndNormalizeGeneratedWorkflow } from './normalize.ts';
import { type OnGenerationProgress, progressReporter } from './progress.ts';
import { connectDisconnectedNodes, stripUnrequestedPublishNodes, stripUnrequestedSummaryNodes } from './repairs.ts';
import { requirementHasFileAttachment, requirementHasInlineData } from './requirementData.ts';
import { supplementWorkflow } from './supplement.ts';

const MAX_CONTINUATIONS = 3;
const NAME_CHARS = 24;

export interface GenerationNeeds {
  readonly llm: LlmNeeds;
  /** How the company does such work, for the model to keep to; nothing when no process of it fits. */
  readonly findProcess?: (requirement: string) => Promise<string | undefined>;
}

export interface GenerationRequest {
  /** Says what the department does. */
  readonly departmentDescription: string;
  /** With all that was added to it. */
  readonly requirement: string;
  /** How many employees may work on it. */
  readonly quota: number;
  /** Serves where the model gives no name. */
  readonly taskName: string;
  /** All employees to choose from. */
  readonly roles: readonly Partial<RoleCatalogEntry>[];
  /** The machines of the team that share the work. */
  readonly cluster?: { readonly enabled: boolean; readonly onlineMachineIds: readonly string[] } | undefined;
  readonly onProgress?: OnGenerationProgress | undefined;
  readonly registerAbort?: RegisterAbort | undefined;
  /** The company's processes are not asked. */
  readonly skipLibrary?: boolean;
  /** What the request demands, point by point. */
  readonly requirementsBrief?: string | undefined;
  /** Demands that have to be met: steps are added for those that the model forgot. */
  readonly coverage?: GenerationCoverage | undefined;
}

export interface GenerationCoverage extends Pick<RequirementWork, 'onProgress' | 'signal'> {
  readonly items: readonly RequirementItem[];
  readonly llm: AskModel;
}

export interface GeneratedWorkflow extends NormalizedWorkflow {
  readonly parallelStats: ParallelStats;
  /** Only when it was asked for. */
  readonly coverage?: CoveredWorkflow;
}

/** A workflow's name is taken from the goal as it was first given. */
export const taskNameOf = (requirement: string): string =>
  requirement.replaceAll(/\s+/g, ' ').trim().slice(0, NAME_CHARS).trimEnd();

export async function generateWorkflowDef(
  needs: GenerationNeeds,
  request: GenerationRequest,
): Promise<GeneratedWorkflow> {
  const { requirement, quota, taskName, cluster, coverage: demands } = request;
  const roles = buildRoleCatalog(request.roles);
  const written = await write(needs, request, pickRelevantRoles(roles, requirement));
  const { workflow, ...rest } = validateAndNormalizeGeneratedWorkflow(written, { quota, taskName, roles });
  connectDisconnectedNodes(workflow);
  stripUnrequestedPublishNodes(workflow, requirement);
  stripUnrequestedSummaryNodes(workflow, requirement);
  nameGivenData(workflow, requirement);
  keepRequesterDecisionNodes(workflow, requirement);
  const supplement = demands && supplementWorkflow({ llm: demands.llm, roles, quota });
  const coverage =
    demands &&
    (await coverAndSupplement(workflow, headcountOf(workflow), demands.items, { ...demands, quota, supplement }));
  const whole = autofixWorkflow(workflow).workflow;
  const parallelStats = optimizeWorkflowParallelism(whole, {
    maxParallelWidth: quota,
    cluster: cluster?.enabled === true,
    onlineMachineIds: cluster?.onlineMachineIds ?? [],
  });
  return { ...rest, workflow: whole, members: headcountOf(whole), parallelStats, ...(coverage && { coverage }) };
}

async function write(
  { llm, findProcess }: GenerationNeeds,
  request: GenerationRequest,
  roles: readonly RoleCatalogEntry[],
): Promise<unknown> {
  const { requirement, departmentDescription: department, quota, requirementsBrief, skipLibrary } = request;
  const { registerAbort = () => {}, onProgress } = request;
  const process = skipLibrary ? undefined : await findProcess?.(requirement).catch(() => undefined);
  const brief: DraftBrief = { requirement, department, roles, quota, requirementsBrief, process };
  const prompt = draftPrompt(brief);
  const report = progressReporter(onProgress);
  let earlier = '';
  for (let turn = 0; turn <= MAX_CONTINUATIONS; turn++) {
    const reply = await draftTurn(llm, {
      systemPrompt: DRAFT_RULES,
      prompt: earlier === '' ? prompt : continuationPrompt(prompt, earlier),
      registerAbort,
      onText: (text) => report(earlier + text),
    });
    if (!reply.cut) return workflowIn(continuationCandidates(earlier, reply));
    earlier = continued(earlier, reply.final || reply.streamed);
  }
  throw new CodedError('WORKFLOW_TOO_LONG', t('生成失败：方案太长，模型没能写完。请把需求拆成几件事，分别生成'));
}

/** The first text that holds a workflow as it stands, else the first where one can be mended. */
function workflowIn(candidates: readonly string[]): Loose {
  const readers = [(text: string) => firstBalancedObject(withoutThoughts(text)), extractFirstJsonObject];
  const found = readers.flatMap((read) => candidates.map((text) => jsonIn(read(text) ?? '')));
  return record(found.find((value) => isRecord(value) && list(value.nodes).length > 0));
}

/** Steps that need data have them already where the request brings some. */
function nameGivenData({ nodes }: WorkflowDefinition, requirement: string): void {
  const kind = requirementHasInlineData(requirement)
    ? 'inline'
    : requirementHasFileAttachment(requirement)
      ? 'upload'
      : undefined;
  if (!kind) return;
  for (const node of nodes) {
    const { config } = node;
    if (config?.involvesData === true && !config.dataSource) node.config = { ...config, dataSource: { kind } };
  }
}
