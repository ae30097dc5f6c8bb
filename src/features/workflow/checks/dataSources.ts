// The gate before a workflow reads the company's data: every source has to exist, be granted to whoever is signed in, answer,
// and stay away from models that may not see it.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record, text } from '../../../base/loose.ts';
import { endpointIsOnPrem, type ModelPlace } from '../../../base/onPremises.ts';
import { t } from '../../../base/texts/translate.ts';
import { type DataSourceGrants, notGrantedMessage } from '../../../core/company-data/grants.ts';
import type { RunMasking } from '../../../core/company-data/masking.ts';
import {
  checkOfflineEndpoints,
  modelIsPrivate,
  planWorkflowResidency,
  type ResidencyIssue,
  type ResidencyMode,
  type ResidencyPolicies,
  refKey,
} from '../../../core/company-data/residency.ts';
import { clientOf } from '../../../core/company-data/service.ts';
import { type CollectedDataSource, checkDataSources, collectDataSourceRefs } from '../document/dataSources.ts';
import type { WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { formatCompileErrors, type WorkflowCompileError } from '../document/findings.ts';
import { type InventoryNeeds, loadDataSourceInventory } from './inventory.ts';
import { modelOfStep, type StepModelNeeds } from './stepModels.ts';

/**
 * For each request that tests a database connection.
 */
const TEST_TIMEOUT_MS = 20_000;
const MAX_REASON_CHARS = 160;

export interface DataGateNeeds extends InventoryNeeds {
  readonly grants: Pick<DataSourceGrants, 'allowedSourcesForCurrentUser' | 'isSourceAllowed' | 'noteSharedSources'>;
  readonly models: StepModelNeeds;
  readonly residency: Pick<ResidencyPolicies, 'readResidencyPolicy'>;
  /**
   * A function, so the mode is loaded only for a workflow that got as far as the residency check.
   */
  readonly loadResidency: () => Promise<Pick<ResidencyMode, 'forceMask' | 'residency'>>;
  readonly masking: Pick<RunMasking, 'planMaskingForWorkflow'>;
  readonly isOfflineEdition: () => boolean;
}

/** Throws one error with everything that keeps the workflow from running. */
export async function assertWorkflowDataSourcesReady(
  needs: DataGateNeeds,
  workflow: WorkflowDefinition,
): Promise<void> {
  // Comes first and doesn't depend on data sources: in the offline edition a step's model has to
  // be on premises even if the workflow reads nothing.
  const offline = needs.isOfflineEdition() ? outsideModels(needs, workflow) : [];
  refuseIfAny(offline);
  const references = collectDataSourceRefs(workflow);
  // Uploads and invalid references need no inventory, grant or connection test. The full list is
  // kept, because planResidency gets all references.
  const read = references.filter(({ ref }) => ref !== 'invalid' && ref.type !== 'upload');
  if (read.length === 0) return;
  const inventory = await loadDataSourceInventory(needs);
  const known = checkDataSources(workflow, inventory);
  // Missing and ungranted sources are told together, so one attempt shows both. Each refusal ends
  // the gate, hence a source that isn't granted is never connected to below.
  refuseIfAny([...known, ...notGranted(needs, read, known)]);
  refuseIfAny(await unreachable(needs, read));
  // Last, because it leaves a masking plan behind; a workflow refused earlier leaves none.
  refuseIfAny(await planResidency(needs, workflow, references));
}

function refuseIfAny(issues: readonly Pick<WorkflowCompileError, 'fix' | 'message'>[]): void {
  if (issues.length > 0) throw new CodedError('WORKFLOW_DATA_NOT_READY', formatCompileErrors(issues));
}

function outsideModels({ models, residency }: DataGateNeeds, workflow: WorkflowDefinition): readonly ResidencyIssue[] {
  const { privateModelHosts: privateHosts } = residency.readResidencyPolicy();
  // Only the endpoint counts here. The residency setting that planResidency also accepts as a
  // reason to call a model private plays no part offline.
  const modelFor = (node: WorkflowNode) => modelOfStep(models, node, (model) => endpointIsOnPrem(model, privateHosts));
  return checkOfflineEndpoints(workflow, { modelFor, privateHosts });
}

type Issue = Pick<WorkflowCompileError, 'code' | 'fix' | 'message' | 'nodeId'>;

function notGranted(
  { grants }: DataGateNeeds,
  references: readonly CollectedDataSource[],
  known: readonly Issue[],
): Issue[] {
  const allowed = grants.allowedSourcesForCurrentUser();
  // Null means that the account has no limits. An empty list goes on, to be judged by
  // isSourceAllowed.
  if (allowed === null) return [];
  // A step whose share was taken back already has an issue from checkDataSources; a second one for
  // the missing grant would tell the same fault twice.
  const revoked = new Set(known.filter(({ code }) => code === 'data_source_share_revoked').map(({ nodeId }) => nodeId));
  return references.flatMap(({ nodeId, ref }) => {
    const key = refKey(ref);
    if (key === '' || grants.isSourceAllowed(key, allowed) || revoked.has(nodeId)) return [];
    const fix = t('请主账号在「企业数据 → 数据源权限」里给这个账号开通');
    return [{ nodeId, code: 'data_source_not_granted', message: notGrantedMessage(key), fix }];
  });
}

/** Each database is asked once. It is named with the first step that reads it. */
async function unreachable(
  { dataService }: DataGateNeeds,
  references: readonly CollectedDataSource[],
): Promise<Issue[]> {
  const client = clientOf(dataService(), TEST_TIMEOUT_MS);
  // Without a client there is nobody to ask, and that holds no workflow up.
  if (!client) return [];
  const readers = new Map<string, CollectedDataSource>();
  for (const found of references) {
    const { ref } = found;
    // The first reader wins: if steps 1 and 2 both read "sales", it is tested once and step 1 is
    // named.
    if (ref !== 'invalid' && ref.type === 'db' && !readers.has(ref.name)) readers.set(ref.name, found);
  }
  // All databases are tested at the same time, so the wait is that of the slowest and not the sum.
  const tested = [...readers].map(async ([name, { nodeId, nodeName }]): Promise<Issue[]> => {
    // A request that fails becomes a reason through messageOf, just as an answer with ok: false
    // does, so one failing test can't reject the whole Promise.all.
    const reason = await client
      .post(`/v1/db/sources/${encodeURIComponent(name)}/test`, {})
      .then((answer) => failureIn(record(answer)), messageOf);
    // Compared with undefined on purpose: a failure without any text gives an empty reason and
    // must still count.
    if (reason === undefined) return [];
    const values = { p0: nodeName, p1: name, p2: reason.slice(0, MAX_REASON_CHARS) };
    return [
      {
        nodeId,
        code: 'data_source_unreachable',
        message: t('「{p0}」要读的数据库「{p1}」连不上：{p2}', values),
        fix: t('到「企业数据」里测试这个数据源的连接，检查网络、账号密码后再运行'),
      },
    ];
  });
  // Promise.all keeps the order of the readers, so issues follow the steps and not the speed of
  // the answers.
  return (await Promise.all(tested)).flat();
}

/**
 * Only an explicit false is a failure; an answer without ok passes.
 */
const failureIn = ({ ok, error, message }: Readonly<Record<string, unknown>>): string | undefined =>
  ok === false ? text(error) || text(message) : undefined;

/** Also settles whether outside models get masked data in the workflow's next run. */
async function planResidency(
  { loadResidency, masking, models, residency }: DataGateNeeds,
  workflow: WorkflowDefinition,
  references: readonly CollectedDataSource[],
): Promise<readonly ResidencyIssue[]> {
  const policy = residency.readResidencyPolicy();
  const mode = await loadResidency();
  // A model is the company's own if its endpoint is on premises or the residency setting makes it
  // private. modelOfStep uses this to pick the model that stands outside, if a step has one.
  const isOwn = (model: ModelPlace) =>
    endpointIsOnPrem(model, policy.privateModelHosts) || modelIsPrivate(model, mode.residency);
  const modelFor = (node: WorkflowNode) => modelOfStep(models, node, isOwn);
  const { issues, mask } = planWorkflowResidency(workflow, { references, policy, modelFor, ...mode });
  // Planned before the issues are returned, so the plan is set even when the gate then refuses the
  // workflow.
  masking.planMaskingForWorkflow(workflow.id, mask);
  return issues;
}
