// Where the company's data may go: which sources no outside model may see, and where the company's own models answer.

import { isPrivateHost } from '../../base/egressGuard.ts';
import { record } from '../../base/loose.ts';
import { endpointIsOnPrem, hostOf, type ModelPlace } from '../../base/onPremises.ts';
import { t } from '../../base/texts/translate.ts';
import type { ResidencyPolicy } from '../../bridge/requests/companyData.ts';
import type { Residency } from '../../bridge/vocabulary/companyData.ts';
import { RESIDENCIES } from '../../bridge/vocabulary/companyData.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import { type DataSourceRef, strList } from './grants.ts';
import { clientOf, type DataService } from './service.ts';

const SOURCE = /^(?:db|erp|intranet_api):./s;
const HOST = /^[\w.-]+$/;
const CACHE_MS = 60_000;
const MODE_TIMEOUT_MS = 8000;
const EVERYTHING = '*';

const NOTHING_STORED: ResidencyPolicy = { noEgressSources: [], privateModelHosts: [] };
const NOTHING_LEAVES: ResidencyPolicy = { noEgressSources: [EVERYTHING], privateModelHosts: [] };

export class ResidencyPolicies {
  readonly #file: AccountFile<ResidencyPolicy>;
  readonly #listeners = new Set<() => void>();

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'data-residency.json', (stored) => {
      if (stored === undefined) return NOTHING_STORED;
      const { noEgressSources, privateModelHosts } = record(stored);
      return { noEgressSources: strList(noEgressSources), privateModelHosts: strList(privateModelHosts) };
    });
  }

  /** While nobody can read what was decided, nothing may leave; what was lost has to be decided anew. */
  readResidencyPolicy(): ResidencyPolicy {
    if (!this.#file.isReadable()) return NOTHING_LEAVES;
    // After the next start nobody would know that something was lost.
    if (this.#file.read() === NOTHING_STORED && this.#file.wasDamaged()) this.#file.write(NOTHING_LEAVES);
    return this.#file.read();
  }

  /** Gives what was written: entries that name no source or host are left out. */
  writeResidencyPolicy({ noEgressSources, privateModelHosts }: ResidencyPolicy): ResidencyPolicy {
    const policy = {
      noEgressSources: strList(noEgressSources).filter((source) => SOURCE.test(source)),
      privateModelHosts: strList(
        strList(privateModelHosts)
          .filter((host) => HOST.test(host))
          .map((host) => host.toLowerCase()),
      ),
    };
    this.#file.write(policy);
    for (const listener of this.#listeners) listener();
    return policy;
  }

  onChange(listener: () => void): () => void {
    const registered = () => listener();
    this.#listeners.add(registered);
    return () => void this.#listeners.delete(registered);
  }
}

export interface ResidencyMode {
  /** When it was asked, in milliseconds. */
  readonly at: number;
  readonly residency: Residency;
  /** Every run is masked, whichever models it uses. */
  readonly forceMask: boolean;
}

/** What the runtime service says, asked once a minute; "auto" while it says nothing. */
export function residencyLoader(service: () => DataService | null, now: () => number = Date.now) {
  let known: ResidencyMode | undefined;
  return async (): Promise<ResidencyMode> => {
    if (known && now() - known.at < CACHE_MS) return known;
    const answer = await clientOf(service(), MODE_TIMEOUT_MS)
      ?.getRaw('/v1/db/residency')
      .catch(() => undefined);
    const { residency: said, effective_masking } = record(answer);
    const residency = RESIDENCIES.find((mode) => mode === said) ?? 'auto';
    known = { at: now(), residency, forceMask: residency === 'private' && effective_masking === 'on' };
    return known;
  };
}

/** In "private" the company runs its models itself, so those within its network are its own, too. */
export const modelIsPrivate = (model: ModelPlace | undefined, residency: Residency): boolean =>
  endpointIsOnPrem(model) ||
  (residency === 'private' && hostOf(model?.baseUrl) !== '' && isPrivateHost(hostOf(model?.baseUrl)));

export const isNoEgress = (key: DataSourceRef, { noEgressSources }: ResidencyPolicy): boolean =>
  noEgressSources.some(
    (marked) => marked === key || marked === EVERYTHING || (marked === 'erp:*' && key.startsWith('erp:')),
  );

/** As a workflow's step names it. */
export interface SourceReference {
  readonly nodeId: string;
  readonly nodeName: string;
  readonly ref: { readonly type: string; readonly name?: string } | 'invalid';
}

/** Empty for what isn't the company's data. */
export function refKey(ref: SourceReference['ref']): DataSourceRef | '' {
  if (ref === 'invalid' || !['db', 'erp', 'intranet_api'].includes(ref.type)) return '';
  return `${ref.type}:${ref.name || (ref.type === 'erp' ? EVERYTHING : '')}`;
}

interface Node {
  readonly id: string;
  readonly name?: string;
  readonly type: string;
  readonly next: readonly string[];
}
interface Workflow<Step extends Node> {
  readonly nodes: readonly Step[];
}

export interface ResidencyIssue {
  readonly nodeId: string;
  readonly code: 'data_residency_blocked' | 'offline_endpoint';
  readonly message: string;
  /** What people can do. */
  readonly fix: string;
}

export interface ResidencyPlan {
  readonly issues: readonly ResidencyIssue[];
  /** An outside model would see company data: it gets them masked. */
  readonly mask: boolean;
  readonly publicNodes: readonly string[];
}

const NON_MODEL_TYPES = new Set(['start', 'end', 'human_confirm', 'branch', 'wait_until', 'tool_call']);

export interface PlanContext<Step extends Node> extends Pick<ResidencyMode, 'residency' | 'forceMask'> {
  /** Where the workflow reads. */
  readonly references: readonly SourceReference[];
  readonly modelFor: (node: Step) => ModelPlace | undefined;
  readonly policy: ResidencyPolicy;
}

export function planWorkflowResidency<Step extends Node>(wf: Workflow<Step>, ctx: PlanContext<Step>): ResidencyPlan {
  const { references, modelFor, residency, policy, forceMask } = ctx;
  const sources = references.map((found) => ({ ...found, key: refKey(found.ref) })).filter(({ key }) => key !== '');
  if (sources.length === 0) return { issues: [], mask: false, publicNodes: [] };
  const publicNodes = new Set<string>();
  const issues = new Map<string, ResidencyIssue>();
  for (const { nodeId, nodeName, key } of sources) {
    for (const node of nodesFrom(nodeId, wf)) {
      if (NON_MODEL_TYPES.has(node.type)) continue;
      const model = modelFor(node);
      if (endpointIsOnPrem(model, policy.privateModelHosts) || modelIsPrivate(model, residency)) continue;
      publicNodes.add(node.id);
      if (!isNoEgress(key, policy)) continue;
      const names = {
        p0: node.name || node.id,
        p1: model?.model || model?.provider || t('默认模型'),
        p2: key,
        p3: nodeName,
      };
      const message = t(
        '「{p0}」用的模型（{p1}）不是私有部署，但会看到设为「不出网」的数据源「{p2}」的数据（来自「{p3}」）',
        names,
      );
      const fix = t(
        '给这个节点换成本机或内网私有部署的模型；或到「企业数据 → 私有化 / 脱敏」取消这个数据源的「不出网」',
      );
      issues.set(`${node.id}\n${message}`, { nodeId: node.id, code: 'data_residency_blocked', message, fix });
    }
  }
  return { issues: [...issues.values()], mask: forceMask || publicNodes.size > 0, publicNodes: [...publicNodes] };
}

/** The step itself and all that come after it, nearest first. */
function nodesFrom<Step extends Node>(start: string, { nodes }: Workflow<Step>): readonly Step[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const reached = new Set([start]);
  for (const id of reached) for (const next of byId.get(id)?.next ?? []) reached.add(next);
  return [...reached].flatMap((id) => byId.get(id) ?? []);
}

/** For the offline edition, whose models must all answer within the company. */
export const checkOfflineEndpoints = <Step extends Node>(
  { nodes }: Workflow<Step>,
  { modelFor, privateHosts }: Pick<PlanContext<Step>, 'modelFor'> & { readonly privateHosts: readonly string[] },
): readonly ResidencyIssue[] =>
  nodes.flatMap((node) => {
    const model = modelFor(node);
    if (NON_MODEL_TYPES.has(node.type) || endpointIsOnPrem(model, privateHosts)) return [];
    const place = { p0: node.name || node.id, p1: hostOf(model?.baseUrl) || model?.provider || t('未配置') };
    return [
      {
        nodeId: node.id,
        code: 'offline_endpoint',
        message: t('离线版只能调用本机或企业内网的模型，「{p0}」用的模型地址是 {p1}', place),
        fix: t('在「模型设置」里给这个岗位换成本机或内网部署的模型；内网地址要先在「企业数据 → 私有化 / 脱敏」里登记'),
      },
    ];
  });

/** Whether texts may be given to this model for a purpose that has nothing to do with a source, such as a translation. */
export const mayLeave = (policy: ResidencyPolicy, model: ModelPlace | undefined, residency: Residency): boolean =>
  policy.noEgressSources.length === 0 ||
  endpointIsOnPrem(model, policy.privateModelHosts) ||
  modelIsPrivate(model, residency);
