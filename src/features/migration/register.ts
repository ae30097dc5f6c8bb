// Answers pages that bring over what other assistants on this computer hold.

import type { Registrar } from '../../bridge/handlers.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import type { AgentMigrationProc } from './agentMigration.ts';

/**
 * Ties six bridge requests to one migration object and passes arguments and results straight
 * through. Dismissing and resetting give the page a constant `ok` in place of a result.
 * `rateLimit` is called before `migrate`, so if it throws, no run has begun.
 */
export function registerMigrationHandlers({ handle }: Registrar, migration: AgentMigrationProc): void {
  handle('MIGRATION_SCAN', () => migration.scanSources());
  handle('MIGRATION_GET_STATE', () => migration.getState());
  handle('MIGRATION_SET_SCOPE', ({ scope }) => migration.setScope(scope));
  handle('MIGRATION_RUN', (options) => {
    rateLimit('MIGRATION_RUN', 10);
    return migration.migrate(options);
  });
  handle('MIGRATION_DISMISS', () => {
    migration.dismiss();
    return { ok: true } as const;
  });
  handle('MIGRATION_RESET_STATE', () => {
    migration.resetState();
    return { ok: true } as const;
  });
}
