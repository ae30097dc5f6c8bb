// Brings the browser's profile into shape before a browser uses it. The profile holds nothing that is missed: whatever
// can't be mended begins anew.

import { mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';

/** Holds this application's own lock, which stays whatever happens to the rest. */
export const LOCK_FOLDER = 'running';

interface Preferences {
  readonly autofill?: { readonly profile_enabled?: boolean };
  readonly credentials_enable_service?: boolean;
}

/**
 * Keeps the browser from remembering what people type into fields, and from offering to save passwords: the next person
 * at this computer would be shown all that.
 */
export function rememberNothingTyped(profile: string): void {
  const folder = join(profile, 'Default');
  const file = join(folder, 'Preferences');
  const known = read(file);
  if (known.autofill?.profile_enabled === false && known.credentials_enable_service === false) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const autofill = { ...known.autofill, profile_enabled: false };
  writeFileSync(file, JSON.stringify({ ...known, autofill, credentials_enable_service: false }), { mode: 0o600 });
}

function read(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) ?? {};
  } catch {
    return {}; // none yet, or damaged: then the browser begins anew as well
  }
}

/**
 * The browser's own lock names computer and process. After a power failure it stays, and once the computer has another
 * name, the browser would take it for somebody else's. Our lock proves that nobody uses the profile.
 */
export function dropForeignLock(profile: string, computer = hostname()): void {
  const lock = join(profile, 'SingletonLock');
  try {
    if (!readlinkSync(lock).startsWith(`${computer}-`)) rmSync(lock);
  } catch {
    // There is none.
  }
}

/** Version of the browser that used the profile last; empty for a new one. */
export function lastVersionIn(profile: string): string {
  try {
    return readFileSync(join(profile, 'Last Version'), 'utf8').trim();
  } catch {
    return '';
  }
}

/** An older browser can't read what a newer one has written, and would complain to the user. */
export const isNewer = (version: string, than: string): boolean =>
  Number.parseInt(version, 10) > Number.parseInt(than, 10);

export function beginAnew(profile: string): void {
  for (const name of readdirSync(profile)) {
    if (name !== LOCK_FOLDER) rmSync(join(profile, name), { recursive: true, force: true, maxRetries: 3 });
  }
  rememberNothingTyped(profile);
}
