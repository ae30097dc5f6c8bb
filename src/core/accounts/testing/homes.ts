// A device for tests: files from before the first sign-in, saved sessions, and the account steps of a start.

import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { silentLog } from '../../../base/log/log.ts';
import { AccountScope } from '../accountScope.ts';
import { selfHealAccountHomes } from '../homeHealing.ts';
import { healMismatchedAccountLinks, mergePendingForCanonical } from '../moving/aliasMerge.ts';
import { migrateLegacyToAccountAtBoot } from '../moving/movePass.ts';

/**
 * Every device folder sits under this one parent, so a single recursive removal clears them all.
 * An exit listener can only finish synchronous work, hence `rmSync`; `force` keeps a folder that
 * is already gone from raising an error.
 */
const devices = mkdtempSync(join(tmpdir(), 'devices-'));
process.once('exit', () => rmSync(devices, { recursive: true, force: true }));

export const emptyDevice = () => mkdtempSync(join(devices, 'device-'));

/** Values that are no text are written as JSON. */
export function writeFiles(folder: string, files: Readonly<Record<string, unknown>>): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    // A name may carry folders, as `auth/service-auth-session.json` does, so its parent must exist
    // before the write. `recursive` also accepts a parent that is already there.
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  }
}

export const contentOf = (...path: string[]): string | undefined =>
  existsSync(join(...path)) ? readFileSync(join(...path), 'utf8') : undefined;

export const sessionFile = 'auth/service-auth-session.json';

/** What a start does about accounts, in its order. */
export async function startAccounts(device: string): Promise<AccountScope> {
  const scope = new AccountScope(device);
  const { registry } = scope;
  healMismatchedAccountLinks(scope, silentLog);
  // The active key in the registry goes first; the search through account sessions runs only when
  // that resolves to null or undefined.
  const found =
    registry.resolveAccountKey(registry.readRegistry().activeKey) ?? registry.findActiveKeyFromAccountSessions();
  // With no account found, nothing becomes active and the healing, merging and migration below are
  // skipped.
  if (!found) return scope;
  scope.setActiveAccountKey(found);
  selfHealAccountHomes(scope, silentLog);
  // Read again after the healing, so that the merge, the migration and the registry all use the
  // key that the scope holds now.
  const key = scope.getActiveAccountKey() ?? found;
  mergePendingForCanonical(scope, key, silentLog);
  const wait = () => Promise.resolve();
  await migrateLegacyToAccountAtBoot(scope, key, new Date().toISOString(), { log: silentLog, wait });
  // Reached only once the migration has resolved; if it rejects, this write doesn't happen.
  registry.setRegistryActive(key);
  return scope;
}
