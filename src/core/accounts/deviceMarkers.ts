// What this device remembers whoever is signed in: a random id of the installation, and since when an account of a team
// has been used here. Neither can keep the application from starting.

import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicSync, writeJsonAtomic } from '../../base/files/atomicWrite.ts';
import { retryOnLock } from '../../base/files/lockRetry.ts';
import type { AccountScope } from './accountScope.ts';
import { isTeamBound, isUserProfile } from './userRecord.ts';

const validInstallId = /^[A-Za-z0-9_-]{8,128}$/;

/** When the id can't be kept or read now, the next start tries again. */
export function readOrCreateInstallId(folder: string): string {
  const path = join(folder, 'install-id');
  const id = randomBytes(16).toString('hex');
  try {
    const known = retryOnLock(() => readFileSync(path, 'utf8')).trim();
    if (validInstallId.test(known)) return known;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return id;
  }
  attempt(() => writeFileAtomicSync(path, id));
  return id;
}

export function noteAccountOnDevice(scope: AccountScope, user: unknown): void {
  const marker = scope.devicePath('team-account.json');
  if (!isUserProfile(user) || !isTeamBound(user) || existsSync(marker)) return;
  attempt(() => writeJsonAtomic(marker, { since: new Date().toISOString() }));
}

/** For all accounts that have a saved session here. */
export function noteAccountsOnDevice(scope: AccountScope): void {
  for (const key of scope.registry.accountKeys()) noteAccountOnDevice(scope, scope.registry.readHomeSession(key)?.user);
}

function attempt(write: () => void): void {
  try {
    write();
  } catch (error) {
    process.emitWarning(`A device marker could not be written: ${error}`, 'StateFileWarning');
  }
}
