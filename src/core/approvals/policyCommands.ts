// What the settings pages ask about command rules, the company's policy and the audit trail.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { POLICY_FOLDER } from '../../../agent/contract.ts';
import { CodedError } from '../../base/codedError.ts';
import { audit, listAudit } from '../../base/log/auditTrail.ts';
import { numeric } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { requireFields } from '../../bridge/payloadChecks.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import type {
  CloudPolicyState,
  PolicyFile,
  PolicySyncStatusDto,
  ToolOutputCapState,
} from '../../bridge/requests/governance.ts';
import { adminGateClosed } from '../governance/adminGates.ts';
import { exportAudit } from '../governance/auditExport.ts';
import { auditActionLabel, auditReasonLabel, auditSubjectLabel, configKeyLabel } from '../governance/auditLabels.ts';
import type { AutomationRecord } from '../governance/automationPause.ts';
import type { CloudResult } from '../governance/cloudPolicy.ts';
import type { Governance } from '../governance/governance.ts';
import { assertNotLocked, forcedValue, GovernanceLockedError, lockedKey } from '../governance/locks.ts';
import { policyName } from '../governance/problems.ts';
import {
  ensureQuorvaneToolMaxOutputChars,
  readQuorvaneToolMaxOutputChars,
  TOOL_OUTPUT_HARD_CAP_CHARS,
  TOOL_OUTPUT_MIN_CAP_CHARS,
} from '../models/agentHome/desktopDefaults.ts';
import type { ExecPolicy } from './rules/inForce.ts';

/**
 * Most of what can change is given as functions, which are called anew for each request. A handler
 * therefore sees an agent home or a cloud answer that became known only after it was registered.
 */
export interface GovernanceCommandNeeds {
  readonly execPolicy: ExecPolicy;
  readonly governance: Governance;
  readonly automationRecord: Pick<AutomationRecord, 'read'>;
  /** Nothing while it isn't known. */
  readonly agentHome: () => string | undefined;
  /** The last that the policy service said. */
  readonly cloudResult: () => CloudResult | undefined;
  /** What the agent says that it applies. */
  readonly agentReport?: () => unknown;
  /** Whether the agent takes the company's documents. */
  readonly isAgentPolicySyncSupported?: () => boolean;
}

const POLICY_FILES = ['exec-policy.json', 'requirements.json', 'preauthorized.json'];
export const TOOL_OUTPUT_CAP_GOVERNANCE_KEY = 'approval.toolOutputMaxChars';
const MOST_CAP_CHANGES = 30;

export function registerGovernanceHandlers({ handle }: Registrar, needs: GovernanceCommandNeeds): void {
  const { execPolicy } = needs;

  handle('EXEC_POLICY_GET', () => execPolicy.getExecPolicyState());
  handle('EXEC_POLICY_SET', (wanted) => execPolicy.setExecPolicyState(wanted, 'user'));
  // The command may be missing and then becomes an empty string; no tool name is known here, so
  // that stays empty too.
  handle('EXEC_POLICY_APPEND_PREFIX', ({ prefix, command }) =>
    execPolicy.appendAllowPrefixRule({ prefix, command: String(command ?? ''), toolName: '', actor: 'user' }),
  );
  handle('EXEC_POLICY_PROJECT_GET', ({ workingDirectory }) => execPolicy.readProjectExecPolicy(workingDirectory));
  handle('EXEC_POLICY_PROJECT_TRUST', ({ path, contentHash }) => execPolicy.trustProjectExecPolicy(path, contentHash));

  handle('POLICY_SYNC_STATUS', () => policySyncStatus(needs));
  handle('AGENT_TOOL_OUTPUT_CAP_GET', () => toolOutputCapState(needs));
  // The payload is checked before the rate limit is asked, and both come before anything is
  // changed.
  handle('AGENT_TOOL_OUTPUT_CAP_SET', (payload) => {
    requireFields(payload, 'AGENT_TOOL_OUTPUT_CAP_SET');
    rateLimit('AGENT_TOOL_OUTPUT_CAP_SET', MOST_CAP_CHANGES);
    return setToolOutputCap(payload.chars, needs);
  });

  // The labels are added beside the raw fields, which stay as they are. A missing subject or
  // reason is labelled as an empty string, and a subject's label depends on the action too.
  handle('AUDIT_LIST', (wanted) =>
    listAudit(wanted).map((entry) => ({
      ...entry,
      labels: {
        action: auditActionLabel(entry.action),
        subject: auditSubjectLabel(entry.action, entry.subject ?? ''),
        reason: auditReasonLabel(entry.reason ?? ''),
      },
    })),
  );
  handle('AUDIT_EXPORT', (_, from) => exportAudit(from));
}

/**
 * Optional parts are left out altogether when there is nothing to tell, rather than sent as
 * undefined; only `agentHome` becomes null. The agent's report is tested against undefined alone,
 * so an empty or null report still gets through.
 */
function policySyncStatus(needs: GovernanceCommandNeeds): PolicySyncStatusDto {
  const { execPolicy, governance, automationRecord, cloudResult, agentReport } = needs;
  const home = needs.agentHome();
  const cloud = cloudResult();
  const report = agentReport?.();
  const readOnlySubpaths = governance.getReadOnlySubpaths();
  return {
    agentHome: home ?? null,
    files: POLICY_FILES.map((name) => policyFile(home, name)),
    execRulesVersion: execPolicy.execPolicySyncVersion(),
    agentPolicySync: needs.isAgentPolicySyncSupported?.() ?? false,
    ...(report !== undefined && { agentReport: report }),
    ...(cloud && { cloud: cloudState(cloud, governance) }),
    ...companyState(governance),
    localAutomation: {
      gateClosed: adminGateClosed(governance, 'localAutomation'),
      pausedJobs: automationRecord.read().pausedIds.length,
    },
    ...(readOnlySubpaths && { readOnlySubpaths }),
  };
}

function companyState(governance: Governance): Pick<PolicySyncStatusDto, 'company'> {
  const { locked, policyProblem, requirementsSource, violations } = governance.getConfigGovernanceSnapshot();
  if (requirementsSource === undefined) return {};
  // Different keys may share a label, so the labels are made unique after translation, not the
  // keys before it.
  const company = {
    policy: policyName(requirementsSource),
    locked: [...new Set(locked.map(configKeyLabel))],
    remarks: violations,
    ...(policyProblem && { problem: policyProblem }),
  };
  return { company };
}

/**
 * `expiresAt` is tested against undefined, so a 0 is kept, while an empty message is dropped.
 */
function cloudState({ status, expiresAt, message }: CloudResult, governance: Governance): CloudPolicyState {
  const source = governance.getCloudRequirementsSource();
  return {
    status,
    ...(source && { source }),
    ...(expiresAt !== undefined && { expiresAt }),
    ...(message && { message }),
  };
}

/**
 * An unknown home, a missing file and one that can't be looked at all count as not there, so a
 * single file can't make the whole status fail.
 */
function policyFile(home: string | undefined, name: string): PolicyFile {
  try {
    // `throwIfNoEntry` makes a missing file give undefined; other errors, such as a denied
    // permission, still throw and end in the `catch`.
    const found = home ? statSync(join(home, POLICY_FOLDER, name), { throwIfNoEntry: false }) : undefined;
    if (!found) return { name, exists: false };
    return { name, exists: true, ...(found.mtimeMs > 0 && { updatedAt: found.mtimeMs }), bytes: found.size };
  } catch {
    return { name, exists: false };
  }
}

type CapNeeds = Pick<GovernanceCommandNeeds, 'governance' | 'agentHome'>;

/**
 * Numbers only: a string such as `"5000"` is no cap, as `Number.isInteger` doesn't convert.
 */
const isCap = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0;

function toolOutputCapState({ governance, agentHome }: CapNeeds): ToolOutputCapState {
  const keys = [TOOL_OUTPUT_CAP_GOVERNANCE_KEY];
  const forced = forcedValue(governance, keys);
  // A forced value counts as a lock even when no key is locked, and then its own key is named as
  // the cause.
  const lockedBy = lockedKey(governance, keys) ?? forced?.key;
  const home = agentHome();
  const own = home ? readQuorvaneToolMaxOutputChars(home) : undefined;
  // A forced value that is no valid cap still locks the setting, but the number shown is then the
  // one from the agent home, or null if there is none.
  return {
    chars: isCap(forced?.value) ? forced.value : (own ?? null),
    hardCap: TOOL_OUTPUT_HARD_CAP_CHARS,
    minCap: TOOL_OUTPUT_MIN_CAP_CHARS,
    locked: lockedBy !== undefined,
    ...(lockedBy !== undefined && { lockedBy }),
    ...(!home && { unavailable: true as const }),
  };
}

/**
 * The policy is checked before the agent home, so a locked setting is reported as locked even
 * while the runtime isn't ready. Nothing is written or audited until all checks have passed.
 */
function setToolOutputCap(wanted: unknown, needs: CapNeeds): ToolOutputCapState {
  const { governance, agentHome } = needs;
  const action = 'agent.tool-output-cap.set';
  const message = t('工具输出上限由企业策略管理，不能在本机修改');
  assertNotLocked(governance, [TOOL_OUTPUT_CAP_GOVERNANCE_KEY], { action, message });
  // Needed besides the check above, because a value can be forced without its key being locked.
  // The result is tested as a whole, so a forced value of 0 refuses the change too.
  if (forcedValue(governance, [TOOL_OUTPUT_CAP_GOVERNANCE_KEY])) {
    throw new GovernanceLockedError(TOOL_OUTPUT_CAP_GOVERNANCE_KEY, message);
  }
  const home = agentHome();
  if (!home) throw new CodedError('RUNTIME_NOT_READY', t('运行时服务尚未就绪，请稍后再试'));
  // Undefined, null and an empty string all mean a return to the default, and `chars` stays
  // undefined for them. A 0 is not among them: it goes on to the range check.
  const isUsual = (wanted ?? '') === '';
  const chars = isUsual ? undefined : numeric(wanted);
  // The hard cap itself is excluded: if it were 1000, the highest number accepted would be 999.
  const [min, max] = [TOOL_OUTPUT_MIN_CAP_CHARS, TOOL_OUTPUT_HARD_CAP_CHARS - 1];
  // What `numeric` can't turn into a number is refused here as well, so it can't pass for the
  // undefined that means the default.
  if (!isUsual && !(chars !== undefined && Number.isInteger(chars) && chars >= min && chars <= max)) {
    throw new CodedError('INVALID_CAP', t('工具输出上限必须是 {min} 到 {max} 之间的整数', { min, max }));
  }
  // Setting the same value again is no error: it is audited as `ok` with the reason `unchanged`.
  const isChanged = ensureQuorvaneToolMaxOutputChars(home, chars);
  audit({
    actor: 'user',
    action,
    result: 'ok',
    subject: chars === undefined ? 'default' : String(chars),
    ...(!isChanged && { reason: 'unchanged' }),
  });
  // The state is read afresh instead of echoing the wish, so the page shows what is now in force.
  return toolOutputCapState(needs);
}
