// The file of the user's settings. A save replaces the settings that it manages and keeps all others as they are; a file
// that can't be understood is set aside first, and never written over when that fails.

import { readFileSync } from 'node:fs';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import { retryOnLock } from '../../../base/files/lockRetry.ts';
import { type Loose, record } from '../../../base/loose.ts';

/** The parts of `brain` that a save manages. */
export const BRAIN_MANAGED_SUBKEYS: readonly string[] = ['profiles', 'roleOverrides', 'routing'];

/** Names that would change objects rather than settings. */
const unsafeNames: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

export type ExistingOverrides =
  | { readonly state: 'missing' | 'quarantine-failed' }
  | { readonly state: 'ok'; readonly raw: Loose }
  | { readonly state: 'corrupt'; readonly backupPath: string };

interface ComposedOverrides {
  readonly payload: Loose;
  /** Settings kept that the save doesn't manage; those of `brain` apart. */
  readonly preservedKeys: readonly string[];
  readonly preservedBrainKeys: readonly string[];
  /** Settings dropped for their unsafe names. */
  readonly skippedKeys: readonly string[];
}

export interface SaveReport extends Omit<ComposedOverrides, 'payload'> {
  readonly written: true;
  readonly existingState: 'missing' | 'ok' | 'corrupt';
  readonly backupPath?: string;
}

type Warn = (text: string) => void;

/** `persistKeys` are the settings managed by this save: those that `persisted` lacks leave the file. */
export function saveOverridesFile(
  path: string,
  persisted: Loose,
  persistKeys: readonly string[],
  onWarn?: Warn,
): SaveReport {
  const existing = readExistingOverrides(path, onWarn);
  if (existing.state === 'quarantine-failed') {
    throw new Error('existing overrides file is unreadable and could not be backed up; refusing to overwrite');
  }
  const raw = existing.state === 'ok' ? existing.raw : undefined;
  const { payload, ...kept } = composeOverridePayload(raw, persisted, persistKeys);
  writeJsonAtomic(path, payload);
  const backup = existing.state === 'corrupt' ? { backupPath: existing.backupPath } : {};
  return { written: true, existingState: existing.state, ...kept, ...backup };
}

export function readExistingOverrides(path: string, onWarn?: Warn): ExistingOverrides {
  let reason = 'not-an-object';
  try {
    const raw = parseOverrides(retryOnLock(() => readFileSync(path, 'utf8')));
    if (raw) return { state: 'ok', raw };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') return { state: 'missing' };
    // What can't be read now isn't damaged.
    if (code) return { state: 'quarantine-failed' };
    reason = messageOf(error);
  }
  const backupPath = quarantineCorruptFile(path, reason, onWarn);
  return backupPath ? { state: 'corrupt', backupPath } : { state: 'quarantine-failed' };
}

/** The settings of a file's text, which may begin with a byte-order mark; nothing when it holds no record. */
export function parseOverrides(content: string): Loose | undefined {
  const value: unknown = JSON.parse(content.replace(/^\uFEFF/, ''));
  const settings = record(value);
  return settings === value ? settings : undefined;
}

export function composeOverridePayload(
  existing: Loose | undefined,
  persisted: Loose,
  persistKeys: readonly string[],
): ComposedOverrides {
  const others = divide(existing, persistKeys);
  const brain = persistKeys.includes('brain') ? divide(record(existing?.brain), BRAIN_MANAGED_SUBKEYS) : divide({}, []);
  const keepsBrain = brain.kept.length > 0;
  const payload = Object.fromEntries([
    ...others.kept,
    ...Object.entries(persisted).filter(([key]) => !unsafeNames.has(key)),
    ...(keepsBrain ? [['brain', { ...Object.fromEntries(brain.kept), ...record(persisted.brain) }]] : []),
  ]);
  return {
    payload,
    preservedKeys: others.kept.map(([key]) => key),
    preservedBrainKeys: brain.kept.map(([key]) => key),
    skippedKeys: [...others.skipped, ...brain.skipped.map((key) => `brain.${key}`)],
  };
}

/** The members that aren't managed: those to keep, and the names of those that are unsafe. */
function divide(existing: Loose = {}, managed: readonly string[]) {
  const unmanaged = Object.entries(existing).filter(([key]) => !managed.includes(key));
  return {
    kept: unmanaged.filter(([key]) => !unsafeNames.has(key)),
    skipped: unmanaged.map(([key]) => key).filter((key) => unsafeNames.has(key)),
  };
}
