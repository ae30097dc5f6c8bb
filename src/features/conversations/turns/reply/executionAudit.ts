// The audit trail of what agents do: one entry for each tool call that ended or was refused, so that an administrator can
// see it. Recording never fails the caller.

import { BoundedMap } from '../../../../base/boundedMap.ts';
import { type AuditResult, audit } from '../../../../base/log/auditTrail.ts';
import { type CompanyRules, namesIn } from '../../../../core/accounts/companyRules.ts';
import { describeToolInput } from '../../../../core/approvals/call/subjects.ts';

const DEDUPE_MS = 2000;
const MAX_RECENT = 500;
const KEY_SUBJECT_CHARS = 200;

export interface ExecutionRecord {
  readonly toolName: string;
  readonly toolInput?: unknown;
  /** What the call acted on; absent, the input tells. */
  readonly subject?: string;
  /** "ok", "error", "denied" or another outcome. */
  readonly status: string;
  readonly conversationId?: string;
  readonly sessionId?: string;
  /** Where the call ran. */
  readonly channel?: string;
  readonly durationMs?: number;
  readonly message?: string;
}

export interface ExecutionAuditNeeds {
  /** Where it decides nothing, every call is recorded. */
  readonly company: Pick<CompanyRules, 'decisionOn'>;
}

const results: ReadonlyMap<string, AuditResult> = new Map([
  ['error', 'fail'],
  ['denied', 'deny'],
]);

export class ExecutionAudit {
  readonly #company: ExecutionAuditNeeds['company'];
  /** When each call was last recorded. */
  readonly #recent = new BoundedMap<string, number>(MAX_RECENT);

  constructor({ company }: ExecutionAuditNeeds) {
    this.#company = company;
  }

  /** Whether an entry was written: the same call isn't told twice within two seconds. */
  recordToolExecution(execution: ExecutionRecord, at = Date.now()): boolean {
    try {
      return this.#isAudited(execution.toolName) && this.#record(execution, at);
    } catch {
      return false; // a turn never fails for its audit
    }
  }

  #isAudited(toolName: string): boolean {
    if (!toolName || this.#company.decisionOn('audit.agentExecution').value === false) return false;
    const chosen = namesIn(this.#company.decisionOn('audit.agentExecutionTools'));
    return chosen.length === 0 || chosen.includes(toolName);
  }

  #record(execution: ExecutionRecord, at: number): boolean {
    const { toolName, toolInput, status, channel, durationMs, message } = execution;
    const subject = execution.subject ?? (toolInput === undefined ? '' : describeToolInput(toolName, toolInput));
    const owner = execution.conversationId || execution.sessionId;
    const key = [owner ?? '', toolName, subject.slice(0, KEY_SUBJECT_CHARS), status].join('\0');
    const sinceLast = at - (this.#recent.get(key) ?? Number.NEGATIVE_INFINITY);
    // The clock may have been set back.
    if (sinceLast >= 0 && sinceLast < DEDUPE_MS) return false;
    this.#recent.set(key, at);

    const duration = durationMs === undefined ? '' : `${Math.round(durationMs)}ms`;
    const reason = [channel, duration, message].filter(Boolean).join(' · ');
    audit({
      actor: 'agent',
      action: `agent.exec.${status}`,
      result: results.get(status) ?? 'ok',
      subject: subject ? `${toolName}: ${subject}` : toolName,
      source: 'agent',
      at,
      ...(reason && { reason }),
      ...(owner && { sessionId: owner }),
    });
    return true;
  }
}
