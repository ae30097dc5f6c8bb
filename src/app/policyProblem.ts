// A damaged company policy takes much away from people. This tells them why, and who can help.

import { t } from '../base/texts/translate.ts';
import type { Governance } from '../core/governance/governance.ts';
import type { Host } from '../host/index.ts';

/** For the end of a start, when a window can show it. */
export async function tellOfPolicyProblem(
  host: Pick<Host, 'notify'>,
  governance: Pick<Governance, 'getConfigGovernanceSnapshot'>,
): Promise<void> {
  const { policyProblem } = governance.getConfigGovernanceSnapshot();
  if (policyProblem) await host.notify({ title: t('企业策略文件有问题'), body: policyProblem });
}
