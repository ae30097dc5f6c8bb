// Reads one step as a model wrote it: with its settings in `config` or beside the id, with lists where a text is meant and
// texts where a list is. What a model may not decide is left out.

import { finiteNumber, isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import {
  type DataSource,
  isOutputKey,
  type NodeConfig,
  type NodeType,
  type WorkflowNode,
} from '../document/definition.ts';
import { normalizeGeneratedDataSource } from './dataSources.ts';
import { isScaledOut } from './preview.ts';

const MAX_CANDIDATE_ROLES = 5;
const NODE_NAME_FALLBACK_MAX = 24;

/** Gives the id of the employee that the model meant; nothing for one that doesn't exist. */
export type RoleFinder = (given: string) => string | undefined;

/** Played by an employee, or by several. */
const AI_STEPS: ReadonlySet<NodeType> = new Set(['llm_call', 'parallel', 'loop', 'multi_agent', 'collab', 'delegate']);

/** They belong to the step itself. */
const NO_SETTINGS = ['id', 'type', 'name', 'next', 'config'];
/** People and the system decide them. */
const NOT_FOR_MODELS = ['isSystemPmo', 'systemInserted', 'model', 'picked', 'targetMachine', 'legionId'];

const said = (value: unknown): string | undefined => {
  const words = Array.isArray(value) ? value.filter((line) => typeof line === 'string').join('\n') : value;
  return typeof words === 'string' && words.trim() !== '' ? words.trim() : undefined;
};
const texts = (value: unknown): string[] | undefined => {
  const found = (Array.isArray(value) ? value : [value]).map((one) => text(one).trim()).filter((one) => one !== '');
  return found.length > 0 ? [...new Set(found)] : undefined;
};
const records = (value: unknown): Loose[] | undefined => {
  const found = list(value).filter(isRecord);
  return found.length > 0 ? found : undefined;
};
const onlyTrue = (value: unknown): true | undefined => (value === true ? true : undefined);
const fields = (value: unknown): Loose | undefined => (isRecord(value) ? value : undefined);

/** Fields with a form that steps rely on; others stay as they came. */
const FORMS: Readonly<Record<string, (value: unknown) => unknown>> = {
  ...Object.fromEntries(
    ['goal', 'prompt', 'deliverable', 'modelTier', 'toolName', 'question', 'condition', 'exitCondition'].map((name) => [
      name,
      said,
    ]),
  ),
  ...{ approveLabel: said, rejectLabel: said, approveEffect: said, rejectEffect: said },
  ...{ toolsets: texts, candidateRoleIds: texts, roleIds: texts, roleId: said },
  ...{ inputs: records, acceptance: records },
  tasks: (value) => records(list(value).map((task) => (typeof task === 'string' ? { goal: task } : task))),
  ...{ input: fields, outputSchema: fields, scalable: fields, timeoutPolicy: fields },
  ...{ involvesData: onlyTrue, external: onlyTrue, requireComment: onlyTrue },
  ...{ maxIterations: finiteNumber, maxConcurrency: finiteNumber, timeoutSec: finiteNumber },
  autoScaleOut: (value) => (isScaledOut(value) ? { enabled: true } : undefined),
  outputKey: (value) => (isOutputKey(value) ? value : undefined),
  dataSource: (value): DataSource | undefined => normalizeGeneratedDataSource(value),
  branchJudge: (value) => (typeof value === 'string' ? { criteria: value } : fields(value)),
  sideEffect: (value) => {
    const { autoApprove: _, ...effect } = record(value);
    return said(effect.businessKey) && effect;
  },
};

export function readStep(raw: Loose, id: string, type: NodeType, findRole: RoleFinder): WorkflowNode {
  if (type === 'start' || type === 'end') {
    const usual = type === 'start' ? t('开始') : t('结束');
    return { id, type, name: text(raw.name).trim() || usual, next: nextOf(raw.next), config: {} };
  }
  const given: Record<string, unknown> = { ...record(raw.config), ...raw };
  for (const name of [...NO_SETTINGS, ...NOT_FOR_MODELS]) delete given[name];
  for (const [name, read] of Object.entries(FORMS)) {
    const value = Object.hasOwn(given, name) ? read(given[name]) : undefined;
    if (value === undefined) delete given[name];
    else given[name] = value;
  }
  const config = AI_STEPS.has(type) ? withRoles(type, given, findRole) : withoutRoles(given, findRole);
  const name = text(raw.name).trim() || madeUpName(config) || id;
  if (AI_STEPS.has(type)) config.goal ??= config.prompt ?? name;
  if (type === 'llm_call') config.mode = workingMode(config);
  return { id, type, name, next: nextOf(raw.next), config };
}

/** The employee who comes first among the candidates has the step. */
function withRoles(type: NodeType, given: Loose, findRole: RoleFinder): NodeConfig {
  const known = (roles: readonly unknown[]) => [...new Set(roles.flatMap((role) => findRole(text(role)) ?? []))];
  const wanted = list(given.tasks ?? [{ goal: given.goal ?? given.prompt }]);
  const tasks = wanted.map((task) => ({ ...record(task), roleId: known([record(task).roleId])[0] }));
  const roleIds = known(list(given.roleIds));
  const own = known([...list(given.candidateRoleIds), given.roleId]).slice(0, MAX_CANDIDATE_ROLES);
  const roleId = own[0] ?? roleIds[0] ?? tasks.find((task) => task.roleId)?.roleId ?? GENERAL_ASSISTANT;
  return {
    ...given,
    roleId,
    candidateRoleIds: own.length > 0 ? own : [roleId],
    ...(type === 'multi_agent' && { roleIds: roleIds.length > 0 ? roleIds : [roleId] }),
    ...(type === 'parallel' && { tasks: tasks.map((task) => ({ ...task, roleId: task.roleId ?? roleId })) }),
  };
}

/** At most, somebody judges which way to go. */
function withoutRoles({ roleId, candidateRoleIds: _, ...given }: Loose, findRole: RoleFinder): NodeConfig {
  const { branchJudge } = given as NodeConfig;
  if (!branchJudge) return given;
  return { ...given, branchJudge: { ...branchJudge, roleId: findRole(text(branchJudge.roleId ?? roleId)) } };
}

function madeUpName({ goal, prompt, question, toolName }: NodeConfig): string {
  const [line = ''] = (goal ?? prompt ?? question ?? toolName ?? '').split('\n');
  return line
    .replace(/\$\{[^}]*\}/g, '…')
    .slice(0, NODE_NAME_FALLBACK_MAX)
    .trim();
}

/** One id, a list of them, or the two ways out of a branch by their names. */
function nextOf(value: unknown): string[] {
  const { true: yes, false: no } = record(value);
  const given = yes !== undefined || no !== undefined ? [yes ?? '', no ?? ''] : Array.isArray(value) ? value : [value];
  return given.flatMap((id) => (typeof id === 'string' || typeof id === 'number' ? String(id).trim() : []));
}

const workingMode = ({ mode }: NodeConfig): string => (mode === 'agent-loop' ? 'agent-loop' : 'single');

/** Steps used to have only a prompt. Now they have a goal, somebody who works on it, and a way to work. */
export function migrateWorkflowNode(node: WorkflowNode, defaultRoleId: string): WorkflowNode {
  const { type, name = '', config = {} } = node;
  if (type === 'start' || type === 'end' || text(config.goal) !== '') return node;
  return {
    ...node,
    config: {
      ...config,
      goal: text(config.prompt) || name,
      roleId: text(config.roleId) || defaultRoleId,
      mode: workingMode(config),
    },
  };
}
