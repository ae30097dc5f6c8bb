// Makes a workflow of what a model wrote. What can't be mended is refused with one sentence.

import { isRecord, type Loose, list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import { ALLOWED_NODE_TYPES, type NodeType, type WorkflowDefinition } from '../document/definition.ts';
import { freeName } from '../document/freeName.ts';
import { mergeWorkflowRolesToCap } from '../document/mergeRoles.ts';
import { headcountOf } from '../document/roles.ts';
import { widenUpstreamDataSources } from './dataSources.ts';
import { fitMembersToQuota } from './members.ts';
import { type GeneratedStep, mendSteps } from './mend.ts';
import { type RoleFinder, readStep } from './steps.ts';
import { ensurePmSummaryNode, randomText } from './summaryStep.ts';

export interface NormalizeOptions {
  /** How many employees may work on it. */
  readonly quota: number;
  /** The workflow's name where the model gives none. */
  readonly taskName: string;
  /** Whom the model could choose from. Without it, every name is taken as it stands. */
  readonly roles?: readonly RoleCatalogEntry[];
  readonly now?: number;
  readonly rng?: () => number;
}

export interface NormalizedWorkflow {
  readonly workflow: WorkflowDefinition;
  /** The employees that it uses; who is needed first comes first. */
  readonly members: readonly string[];
  /** How many there were before the quota. */
  readonly membersTrimmedFrom?: number;
  /** What had to be changed, a sentence each. */
  readonly mended: readonly string[];
}

export function validateAndNormalizeGeneratedWorkflow(raw: unknown, options: NormalizeOptions): NormalizedWorkflow {
  const { quota, taskName, roles, now = Date.now(), rng = Math.random } = options;
  const given = isRecord(raw) ? raw : {};
  const unknownRoles = new Set<string>();
  const steps = readSteps(soundNodes(given.nodes), roles && finderOf(roles, unknownRoles));
  const { nodes, mended } = mendSteps(steps);
  const used = headcountOf({ nodes });
  if (used.length === 0) {
    const types = [...new Set(nodes.map(({ type }) => type))].join('/');
    throw new Error(
      t(
        '生成失败：整条流程没有任何 AI 执行节点（只有 {p0}），不会产出任何东西。请把需求说得更具体一些（要做什么、交付什么）后重试',
        { p0: types },
      ),
    );
  }
  fitMembersToQuota(nodes, used, quota);
  const draft: WorkflowDefinition = {
    id: `wf_${now.toString(36)}_${randomText(rng, 6)}`,
    name: text(given.name).trim() || taskName,
    description: text(given.description),
    version: 1,
    agentMode: 'auto',
    nodes,
    createdAt: now,
    updatedAt: now,
  };
  // Steps that several employees share may still need more of them.
  const workflow = quota >= 1 ? mergeWorkflowRolesToCap(draft, quota).workflow : draft;
  const members = headcountOf(workflow);
  ensurePmSummaryNode(workflow.nodes, rng);
  widenUpstreamDataSources(workflow.nodes);
  const replaced = [...unknownRoles].map((p0) => t('没有「{p0}」这位 AI 员工，它的工作交给了别人', { p0 }));
  return {
    workflow,
    members,
    ...(quota >= 1 && used.length > quota && { membersTrimmedFrom: used.length }),
    mended: [...replaced, ...mended],
  };
}

interface SoundNode extends Loose {
  readonly id: string;
  readonly type: NodeType;
}

const isAllowed = (type: unknown): type is NodeType => (ALLOWED_NODE_TYPES as readonly unknown[]).includes(type);

function soundNodes(value: unknown): SoundNode[] {
  const given = list(value);
  if (given.length === 0) throw new Error(t('生成失败：模型未返回有效 nodes 数组'));
  const ids = new Set<string>();
  const nodes = given.map((node): SoundNode => {
    const { id, type } = isRecord(node) ? node : {};
    if (!isRecord(node) || typeof id !== 'string' || id === '') throw new Error(t('生成失败：存在缺少 id 的节点'));
    if (ids.has(id)) throw new Error(t('生成失败：节点 id 重复：{p0}', { p0: id }));
    if (!isAllowed(type)) {
      throw new Error(t('生成失败：节点 {p0} 的 type 非法：{p1}', { p0: id, p1: String(type) }));
    }
    ids.add(id);
    return { ...node, id, type };
  });
  const countOf = (type: NodeType) => nodes.filter((node) => node.type === type).length;
  if (countOf('start') !== 1) throw new Error(t('生成失败：必须恰有 1 个 start 节点'));
  if (countOf('end') !== 1) throw new Error(t('生成失败：必须恰有 1 个 end 节点'));
  return nodes;
}

function readSteps(nodes: readonly SoundNode[], findRole: RoleFinder = (role) => role.trim() || undefined) {
  const taken = new Set(nodes.map(({ id }) => id));
  return nodes.map((raw): GeneratedStep => {
    const id = wordId(raw.id, taken);
    taken.add(id);
    return { node: readStep(raw, id, raw.type, findRole), givenId: raw.id };
  });
}

/** Variables are named after steps, so ids are made of word characters. */
function wordId(given: string, taken: ReadonlySet<string>): string {
  if (/^\w+$/.test(given)) return given;
  return freeName(given.replace(/\W+/g, '_').replace(/^_+|_+$/g, '') || 'step', taken);
}

/** Models write names where ids are wanted. Those that nobody has are added to `unknown`. */
export function finderOf(roles: readonly RoleCatalogEntry[], unknown = new Set<string>()): RoleFinder {
  const ids = new Map(roles.toReversed().map(({ id, name }) => [name.toLowerCase(), id]));
  for (const { id } of roles) ids.set(id.toLowerCase(), id);
  return (given) => {
    const id = ids.get(given.trim().toLowerCase());
    if (id === undefined && given.trim() !== '') unknown.add(given.trim());
    return id;
  };
}
