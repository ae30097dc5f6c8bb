// Keeps what the agent must obey in its home, in line with the policies in force here.

import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { ALL_CONVERSATION_MODES, MODE_TO_AGENT } from '../../core/approvals/modes.ts';
import type { Governance } from '../../core/governance/governance.ts';
import { installDesktopPolicySync, type PolicySources } from '../../core/models/agentHome/policyDocuments.ts';
import type { openApprovals } from './approvals.ts';
import type { CompanyData } from './companyData.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface AgentPolicyNeeds extends Pick<RuntimeNeeds, 'desktop' | 'scope' | 'settings'> {
  readonly agentHome: () => string;
  readonly approvals: Pick<ReturnType<typeof openApprovals>, 'execPolicy' | 'unattended'>;
  readonly companyData: Pick<CompanyData, 'grants' | 'residency'>;
}

export function keepAgentPolicy(needs: AgentPolicyNeeds): void {
  const { agentHome, approvals, companyData, desktop, scope, settings } = needs;
  const { grants, residency } = companyData;
  const { execPolicy, unattended } = approvals;
  const { governance } = settings;
  const sources: PolicySources = {
    execRules: () => execPolicy.getExecPolicySyncRules(),
    ignoreLocalRules: () => execPolicy.isIgnoringLocalExecRules(),
    approvalTimeoutSeconds: () => execPolicy.getApprovalTimeoutSeconds(),
    adminGates: () => governance.getAdminGates(),
    allowedModes() {
      const { allowed } = governance.getAllowedConversationModes();
      if (allowed.length === ALL_CONVERSATION_MODES.length) return undefined;
      return [...new Set(allowed.map((mode) => MODE_TO_AGENT[mode]))];
    },
    requirements: () => governance.requirements,
    hooksManagedOnly: () => hooksManagedOnly(governance),
    readOnlySubpaths: () => governance.getReadOnlySubpaths(),
    preauthorized: () => unattended.preauthorized(),
    dataSourceGrants: () => grants.allowedSourcesForCurrentUser() ?? undefined,
    dataResidency: () => residency.readResidencyPolicy(),
  };
  const stop = installDesktopPolicySync({ agentHome, sources, log: desktop.log }, [
    // They also change with the company's policy.
    (changed) => execPolicy.onExecPolicyChanged((reason) => changed(`exec-policy:${reason}`)),
    (changed) => scope.onAccountKeyChange(() => changed('account-switch')),
    (changed) => grants.onDataSourceGrantsChanged(() => changed('data-source-grants')),
    (changed) => residency.onChange(() => changed('data-residency')),
  ]);
  onAppWillQuit('agent-policy', stop);
}

/** Whoever decides anything about hooks wants no others than its own, unless it says so. */
export function hooksManagedOnly(governance: Governance): boolean {
  const { hasValue, value } = governance.getGovernanceOverride('hooks.managedOnly');
  if (hasValue) return value === true;
  return [...(governance.requirements?.rules ?? [])].some(
    ([path, rule]) => 'set' in rule && path.split('.')[0] === 'hooks',
  );
}
