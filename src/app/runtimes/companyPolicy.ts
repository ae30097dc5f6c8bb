// The company's policy as the vendor's service hands it out, and what the settings pages ask about policy, rules and the trail.

import type { KeyObject } from 'node:crypto';
import { messageOf } from '../../base/errors/messageOf.ts';
import { record, text } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { t } from '../../base/texts/translate.ts';
import { AuthHttpError } from '../../core/accounts/service/errors.ts';
import type { ServiceAuth } from '../../core/accounts/service/serviceAuth.ts';
import { userIdOf } from '../../core/accounts/userRecord.ts';
import { registerGovernanceHandlers } from '../../core/approvals/policyCommands.ts';
import type { AgentReport } from '../../core/engines/agentReport.ts';
import { adminGateClosed } from '../../core/governance/adminGates.ts';
import { AutomationRecord, doReconcile, type ReconcileNeeds } from '../../core/governance/automationPause.ts';
import { CloudPolicy, type CloudResult, policyKey, startPolicyCloud } from '../../core/governance/cloudPolicy.ts';
import type { openApprovals } from './approvals.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface CompanyPolicyNeeds extends RuntimeNeeds {
  readonly approvals: Pick<ReturnType<typeof openApprovals>, 'execPolicy'>;
  readonly agentHome: () => string;
  readonly agentReport: AgentReport;
}

/** Until there is a scheduler, nothing runs by schedule. */
const noJobs: ReconcileNeeds['ops'] = { list: async () => [], pause: async () => false, resume: async () => false };

export function openCompanyPolicy(needs: CompanyPolicyNeeds): void {
  const { account, agentHome, agentReport, approvals, desktop, handlers, scope, settings } = needs;
  const { log } = desktop;
  const { governance } = settings;
  const { serviceAuth } = account;
  const policy = new CloudPolicy({
    scope,
    fetchEnvelope: () => fetchEnvelope(serviceAuth),
    publicKey: keyOf(needs),
    accountId: () => {
      const { accounts } = scope.registry.readRegistry();
      const owner = accounts[scope.getActiveAccountKey() ?? '']?.serverUserId;
      return userIdOf(serviceAuth.getAuthState().user) || owner || undefined;
    },
  });
  const automationRecord = new AutomationRecord(scope);
  let last: CloudResult | undefined;
  let reconciled: Promise<unknown> = Promise.resolve();

  async function ask(): Promise<CloudResult> {
    const result = await policy.fetch();
    const { message, status, newest = status } = result;
    if (message && message !== last?.message) {
      log.warn('policy', message, { status, newest });
      // Without a network people know by themselves.
      if (newest !== 'unreachable') void desktop.host.notify({ title: t('企业策略'), body: message });
    }
    last = result;
    return result;
  }
  const apply = ({ requirements, issues }: CloudResult) => governance.applyCloudRequirements(requirements, issues);
  const reconcile = () => {
    const gateClosed = () => adminGateClosed(governance, 'localAutomation');
    reconciled = reconciled.then(() => doReconcile({ gateClosed, record: automationRecord, ops: noJobs, logger: log }));
  };
  governance.onChange(reconcile);
  reconcile();

  // What held before holds from the start; the service is asked once people have their window.
  void policy.kept().then((kept) => {
    if (last !== undefined || !kept.requirements) return;
    last = kept;
    apply(kept);
  });
  const cloud = startPolicyCloud({ fetch: ask, onChange: apply, logger: log });
  // The session of whoever signs in is saved right after their home was chosen.
  scope.onAccountKeyChange(() => setImmediate(() => void cloud.refresh()));
  onAppWillQuit('policy-cloud', cloud.stop);

  registerGovernanceHandlers(handlers, {
    execPolicy: approvals.execPolicy,
    governance,
    automationRecord,
    agentHome,
    cloudResult: () => last,
    agentReport: () => agentReport.getAgentPolicyReport(),
    isAgentPolicySyncSupported: () => agentReport.getAgentPolicyReport()?.policySync === true,
  });
}

/** Nothing when nobody is signed in, or the service has no policies. */
async function fetchEnvelope(serviceAuth: ServiceAuth): Promise<unknown> {
  if (!serviceAuth.readSession()) return undefined;
  try {
    const ask = () => serviceAuth.apiRequest('GET', '/api/policy', { bearer: serviceAuth.requireBearer() });
    return await serviceAuth.withRetryOn401(ask);
  } catch (error) {
    if (error instanceof AuthHttpError && error.status === 404) return undefined;
    throw error;
  }
}

/** A packaged build holds the vendor's key. A development run has a cloud of its own, which has its own key. */
function keyOf({
  account,
  desktop,
  policyKey: builtIn = '',
}: RuntimeNeeds): () => KeyObject | undefined | Promise<KeyObject | undefined> {
  const known = policyKey(builtIn);
  if (known || desktop.installation.isPackagedApp) return () => known;
  let asked: Promise<KeyObject | undefined> | undefined;
  return () => {
    asked ??= account.serviceAuth.apiRequest('GET', '/api/policy/key').then(
      (answer) => policyKey(text(record(answer).key)),
      (error) => {
        asked = undefined;
        desktop.log.info('policy', 'This cloud has no key for policies', { error: messageOf(error) });
        return undefined;
      },
    );
    return asked;
  };
}
