// Keeps the browser from remembering what people type into fields, and from offering to save passwords: the next person
// at this computer would be shown all that. To be called while no browser uses the profile.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

interface Preferences {
  readonly autofill?: { readonly profile_enabled?: boolean };
  readonly credentials_enable_service?: boolean;
}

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
