// Approvals and the rules behind them: modes, command rules, company policy, hooks.

import { ask, copied, fields, hear, type MethodGroup, unchanged } from './row.ts';

/**
 * Links the pages to approvals and to the rules that decide when one is needed. Two sets of
 * approval methods stand side by side: this one, spread onto the bridge object, and approvals,
 * reached by name. They use different message names, for example APPROVAL_PENDING here and
 * APPROVAL_LIST_PENDING there, so a change to one does not carry over to the other. Settings here
 * come in pairs of get and set, and each set names its single field.
 */
export const approvalMethods = {
  getPendingApprovals: ask('APPROVAL_PENDING'),
  approveRequest: ask('APPROVAL_APPROVE', unchanged),
  rejectRequest: ask('APPROVAL_REJECT', unchanged),
  onApprovalEvent: hear('APPROVAL_EVENT'),
  getInteractionMode: ask('APPROVAL_GET_MODE'),
  setInteractionMode: ask('APPROVAL_SET_MODE', fields('mode')),
  getUnattendedPolicy: ask('APPROVAL_UNATTENDED_GET'),
  setUnattendedPolicy: ask('APPROVAL_UNATTENDED_SET', fields('preauthorized')),
  getAutomationLevel: ask('APPROVAL_GET_AUTOMATION_LEVEL'),
  setAutomationLevel: ask('APPROVAL_SET_AUTOMATION_LEVEL', fields('level')),
} satisfies MethodGroup;

/**
 * An approval is followed through three messages: requested, still waiting and settled. A page
 * that keeps its own list has to listen to onSettled too, or entries answered elsewhere would stay
 * in it.
 */
export const approvals = {
  listPending: ask('APPROVAL_LIST_PENDING'),
  respond: ask('APPROVAL_RESPOND', copied),
  autoReleaseHold: ask('APPROVAL_AUTO_RELEASE_HOLD', fields('id')),
  onRequested: hear('APPROVAL_REQUESTED'),
  onStillWaiting: hear('APPROVAL_STILL_WAITING'),
  onSettled: hear('APPROVAL_SETTLED'),
} satisfies MethodGroup;

/**
 * execPolicyProjectTrust sends the contentHash along with the path, so the request says which
 * content is meant and not only which file. execPolicyProjectGet names its field workingDirectory,
 * not path.
 */
export const governance = {
  execPolicyGet: ask('EXEC_POLICY_GET'),
  execPolicySet: ask('EXEC_POLICY_SET', copied),
  execPolicyAppendPrefix: ask('EXEC_POLICY_APPEND_PREFIX', copied),
  execPolicyProjectGet: ask('EXEC_POLICY_PROJECT_GET', fields('workingDirectory')),
  execPolicyProjectTrust: ask('EXEC_POLICY_PROJECT_TRUST', fields('path', 'contentHash')),
  policySyncStatus: ask('POLICY_SYNC_STATUS'),
  agentToolOutputCapGet: ask('AGENT_TOOL_OUTPUT_CAP_GET'),
  agentToolOutputCapSet: ask('AGENT_TOOL_OUTPUT_CAP_SET', fields('chars')),
  auditList: ask('AUDIT_LIST', copied),
  auditExport: ask('AUDIT_EXPORT'),
} satisfies MethodGroup;

/**
 * trust carries a contentHash beside the id, as execPolicyProjectTrust does beside the path: the
 * hash ties the request to one content of the hook.
 */
export const hooks = {
  list: ask('HOOKS_LIST'),
  save: ask('HOOKS_SAVE', copied),
  delete: ask('HOOKS_DELETE', fields('id')),
  trust: ask('HOOKS_TRUST', fields('id', 'contentHash')),
  runs: ask('HOOKS_RUNS', fields('limit')),
} satisfies MethodGroup;
