// What the hooks that the application itself ran have said, the latest of them, also after a restart.

import { messageOf } from '../../base/errors/messageOf.ts';
import { audit } from '../../base/log/auditTrail.ts';
import type { Log } from '../../base/log/log.ts';
import { list, record } from '../../base/loose.ts';
import type { HookOutcome, HookRun } from '../../bridge/requests/hooks.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';

export const RUNS_KEEP = 200;
const FILE = 'hooks/runs.json';

/**
 * Checks only these two fields of a stored run; for the others, parse relies on its cast.
 */
const isRun = (run: unknown) => typeof record(run).hookId === 'string' && typeof record(run).startedAt === 'number';
const parse = (stored: unknown): readonly HookRun[] => list(stored).filter(isRun) as readonly HookRun[];
/**
 * Runs with another outcome than these also go to the audit trail.
 */
const wentWell: readonly HookOutcome[] = ['allow', 'context', 'modified'];

export class HookRuns {
  readonly #file: AccountFile<readonly HookRun[]>;
  readonly #log: Log;

  constructor(scope: Pick<AccountScope, 'accountPath'>, log: Log) {
    this.#file = new AccountFile(scope, FILE, parse);
    this.#log = log;
  }

  /** Oldest first. */
  all(): readonly HookRun[] {
    return this.#file.read();
  }

  /**
   * Adds the runs to the stored ones, then audits those that didn't go well. A failing write is
   * only logged, so the audit entries are made even when the file can't be saved.
   */
  record(runs: readonly HookRun[]): void {
    if (runs.length === 0) return;
    try {
      // slice with a negative start keeps the end of the list, the newest: 198 stored and 5 new
      // runs make 203, and the 3 oldest go.
      this.#file.write([...this.#file.read(), ...runs].slice(-RUNS_KEEP));
    } catch (error) {
      this.#log.warn('hooks', 'hooks: failed to persist run records', { error: messageOf(error) });
    }
    for (const { conversationId, event, message, name, outcome } of runs) {
      // "deny" is audited as a denial, the remaining outcomes as failures.
      if (wentWell.includes(outcome)) continue;
      audit({
        actor: 'hook',
        action: `hook.run.${outcome}`,
        result: outcome === 'deny' ? 'deny' : 'fail',
        subject: `${event} ${name}`,
        ...(message && { reason: message }),
        ...(conversationId && { sessionId: conversationId }),
      });
    }
  }
}
