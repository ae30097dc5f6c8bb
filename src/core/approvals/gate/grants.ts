// What the decisions of a session leave behind: the calls that may run again without a question, and the last decisions,
// by which a model judges later requests. In memory only.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { type ApprovalLevel, LEVEL_RANK, maxLevel } from '../levels.ts';

const MAX_REMEMBERED_SESSIONS = 500;
const DECISION_LOG_MAX = 5;
const MAX_LOG_LINE = 160;

export interface DecisionLog {
  readonly allow: readonly string[];
  readonly deny: readonly string[];
}

/** Sessions are known by their conversation's id, else by their own. */
export class SessionMemory {
  /** Level by grant key, by session. */
  readonly #grants = new BoundedMap<string, Map<string, ApprovalLevel>>(MAX_REMEMBERED_SESSIONS);
  readonly #decisions = new BoundedMap<string, { allow: string[]; deny: string[] }>(MAX_REMEMBERED_SESSIONS);

  remember(sessionKey: string, grantKey: string, level: ApprovalLevel): void {
    const grants = this.#grants.get(sessionKey) ?? new Map<string, ApprovalLevel>();
    grants.set(grantKey, maxLevel(grants.get(grantKey) ?? 'auto', level));
    if (!this.#grants.has(sessionKey)) this.#grants.set(sessionKey, grants);
  }

  /** Whether a grant at this level or a higher one was given before. */
  allows(sessionKey: string, grantKey: string, level: ApprovalLevel): boolean {
    const granted = this.#grants.get(sessionKey)?.get(grantKey);
    return granted !== undefined && LEVEL_RANK[level] <= LEVEL_RANK[granted];
  }

  logDecision(sessionKey: string, kind: keyof DecisionLog, toolName: string, subject: string): void {
    const log = this.#decisions.get(sessionKey) ?? { allow: [], deny: [] };
    const line = `${toolName}: ${subject}`.replace(/\s+/g, ' ').trim().slice(0, MAX_LOG_LINE);
    log[kind] = [...log[kind], line].slice(-DECISION_LOG_MAX);
    if (!this.#decisions.has(sessionKey)) this.#decisions.set(sessionKey, log);
  }

  decisionLog(sessionKey: string): DecisionLog {
    const { allow, deny } = this.#decisions.get(sessionKey) ?? { allow: [], deny: [] };
    return { allow: [...allow], deny: [...deny] };
  }

  forget(sessionKey: string): void {
    this.#grants.delete(sessionKey);
    this.#decisions.delete(sessionKey);
  }
}
