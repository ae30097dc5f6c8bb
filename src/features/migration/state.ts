// What is known of earlier migrations, in the agent's home: so it belongs to the account.

import { join } from 'node:path';
import { StateFile } from '../../base/files/stateFile.ts';
import { finiteNumber, list, record } from '../../base/loose.ts';
import type { MigrationState } from '../../bridge/requests/migration.ts';
import { MIGRATION_SCOPES, type MigrationScope } from '../../bridge/vocabulary/migration.ts';

export const migrationStateFile = (agentHome: string): StateFile<MigrationState> =>
  new StateFile(join(agentHome, 'migration', 'state.json'), parseState, { isForPeople: true });

/** Those that there are, in their usual order. */
export const knownScopes = (wanted: unknown): readonly MigrationScope[] =>
  MIGRATION_SCOPES.filter((scope) => list(wanted).includes(scope));

/** All when none is known. */
export function normalizeScope(wanted: unknown): readonly MigrationScope[] {
  const known = knownScopes(wanted);
  return known.length > 0 ? known : MIGRATION_SCOPES;
}

function parseState(stored: unknown): MigrationState {
  const { dismissed, lastRunAt, runForSources, scope } = record(stored);
  return {
    lastRunAt: finiteNumber(lastRunAt) ?? null,
    dismissed: dismissed === true,
    runForSources: list(runForSources).filter((id) => typeof id === 'string'),
    scope: normalizeScope(scope),
  };
}
