// Command rules, the company's policy and the audit trail of the scripted main process.

import type { ExecPolicyRule, ExecPolicyState } from '../../src/bridge/requests/commandRules.ts';
import type { AuditEntryDto, PolicySyncStatusDto } from '../../src/bridge/requests/governance.ts';

/**
 * Keeps command rules, the trust in a project's rules and the limit on tool output in one closure,
 * and answers the audit and policy questions with fixed data. `isStrict` is read once, when the
 * calls are made, and adds the company's share to several answers. Setters change the closure's
 * variables, and the getters build their answer from them at each call.
 */
const companys: readonly ExecPolicyRule[] = [
  { id: 'a', pattern: ['git', 'push'], decision: 'forbidden', justification: 'Releases go out on Mondays' },
];

/**
 * `at` counts hours back from now, so 30 lies 108,000,000 ms in the past. Subject and reason are
 * copied from the labels, and `more` comes last to override, as the denied push does with its
 * result.
 */
const entry = (at: number, labels: AuditEntryDto['labels'], more: Partial<AuditEntryDto> = {}): AuditEntryDto => ({
  at: Date.now() - at * 3_600_000,
  actor: 'user',
  action: 'approval.decision',
  result: 'allow',
  subject: labels.subject,
  reason: labels.reason,
  labels,
  ...more,
});

/** `isStrict`: a company decides some of it. */
export function scriptedRules(isStrict: boolean) {
  let localRules: readonly ExecPolicyRule[] = [
    { id: 'b', pattern: ['npm', ['test', 'ci']], decision: 'allow' },
    { id: 'c', pattern: ['bash', 'build.sh'], decision: 'allow', scripts: ['x'] },
  ];
  let autoReview = false;
  const state = (errors: readonly string[] = []): ExecPolicyState => ({
    rules: localRules,
    errors,
    autoReview,
    version: '',
    ...(isStrict && { localRules, enterpriseRules: companys, rulesLocked: true, autoReviewLocked: true as const }),
  });
  const status: PolicySyncStatusDto = {
    agentHome: null,
    files: [],
    execRulesVersion: '',
    agentPolicySync: false,
    localAutomation: { gateClosed: isStrict, pausedJobs: 2 },
    ...(isStrict && { company: { policy: 'ACME', locked: ['git', 'npm'], remarks: [] } }),
  };
  const project = {
    path: '/home/ann/report/.quorvane/exec-policy.json',
    contentHash: 'x',
    errors: [],
    rules: companys,
  };
  let trusted = false;
  let chars: number | null = null;
  const cap = () => ({ chars, hardCap: 50_000, minCap: 500, locked: isStrict });
  return {
    execPolicyGet: async () => state(),
    execPolicySet: async (wanted: Pick<ExecPolicyState, 'autoReview'> & { localRules: readonly ExecPolicyRule[] }) => {
      // One rule with the word `wrong` refuses the whole set: nothing is stored, and the answer
      // has the old rules with the error. Only a whole element of the pattern counts, not a part
      // of a word.
      if (wanted.localRules.some(({ pattern }) => pattern.includes('wrong'))) return state(['wrong']);
      // A rule with an empty id gets one from its place in the list: the third becomes `new-2`.
      localRules = wanted.localRules.map((rule, at) => ({ ...rule, id: rule.id || `new-${at}` }));
      autoReview = wanted.autoReview;
      return state();
    },
    execPolicyProjectGet: async () => ({ ...project, trusted }),
    execPolicyProjectTrust: async () => {
      trusted = true;
      return { ok: true };
    },
    agentToolOutputCapGet: async () => cap(),
    agentToolOutputCapSet: async (wanted: number | null) => {
      chars = wanted;
      return cap();
    },
    policySyncStatus: async () => status,
    auditList: async () => [
      entry(1, { action: 'Approval', subject: 'rm -rf drafts', reason: 'terminal' }),
      entry(30, { action: 'Approval', subject: 'git push', reason: 'Releases go out on Mondays' }, { result: 'deny' }),
    ],
    auditExport: async () => ({ ok: true, path: '/home/ann/audit.csv' }),
  };
}
