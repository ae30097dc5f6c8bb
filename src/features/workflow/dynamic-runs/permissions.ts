// What helpers ask leave for. They have no chat of their own: the rules and the mode of their run's chat count, and as in the
// steps of employees a person decides about what reaches the world outside. When nobody comes, the answer is no.

import { t } from '../../../base/texts/translate.ts';
import { classifyConsequence } from '../../../core/approvals/call/consequence.ts';
import type { ApprovalAsk } from '../../../core/approvals/gate/ask.ts';
import type { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { workflowScopeOf } from '../../../core/approvals/workflowScope.ts';
import { unattendedReleaseMs } from '../turns/unattended.ts';

const NOTES = { destructive: 'catastrophic', external: 'external_unintended' } as const;

/** Also for agents that belong to no run: those are asked about as they are. */
export const askForAgent =
  (gate: Pick<ApprovalGate, 'requestApproval'>) =>
  (ask: ApprovalAsk, signal?: AbortSignal): Promise<boolean> => {
    const scope = workflowScopeOf(ask.sessionId);
    if (!scope) return gate.requestApproval(ask, signal);
    const { callInput, cwd, toolName } = ask;
    const { cls } = classifyConsequence({ toolName, toolInput: callInput, writableRoot: cwd });
    const note = cls === 'destructive' || cls === 'external' ? NOTES[cls] : undefined;
    const releaseMs = unattendedReleaseMs();
    const limit = AbortSignal.timeout(releaseMs);
    return gate.requestApproval(
      {
        ...ask,
        consequence: { cls, ...(note && { note }) },
        autoReleaseAt: Date.now() + releaseMs,
        autoReleaseLabel: t('拒绝这次操作'),
      },
      signal ? AbortSignal.any([signal, limit]) : limit,
    );
  };
