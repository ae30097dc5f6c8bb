// The items of the device root that still have to reach an account's home. The list outlives a crash; one that can't be
// read now is an error, since items that it names would be taken for leftovers.

import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile, quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import { retryOnLock } from '../../../base/files/lockRetry.ts';
import { number, record, text } from '../../../base/loose.ts';

export const PENDING_FILE = '.account-migration-pending.json';

export interface PendingItem {
  /** The account whose home the item is to go to. */
  readonly owner: string;
  /** "cleanup": the home has it, a remnant in the device root has to go. */
  readonly stage: 'pending' | 'cleanup';
  /** ISO time. */
  readonly since: string;
  /** How many starts failed to move it; sign-ins don't count. */
  readonly bootFailures: number;
  readonly lastError: string;
}

/** By item name. */
export type PendingItems = Map<string, PendingItem>;

/** A damaged list is set aside and reported; it then counts as empty. */
export function readPendingItems(deviceRoot: string, onDamaged: (reason: string) => void): PendingItems {
  const path = join(deviceRoot, PENDING_FILE);
  let content: string;
  try {
    content = retryOnLock(() => readFileSync(path, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
    throw error;
  }
  try {
    const items = Object.entries(record(record(parseJsonFile(content)).items));
    return new Map(items.map(([name, item]) => [name, parseItem(item)]));
  } catch (error) {
    const reason = (error as Error).message;
    if (!quarantineCorruptFile(path, reason)) throw error;
    onDamaged(reason);
    return new Map();
  }
}

export function writePendingItems(deviceRoot: string, items: PendingItems): void {
  const path = join(deviceRoot, PENDING_FILE);
  if (items.size === 0) retryOnLock(() => rmSync(path, { force: true }));
  else writeFileAtomicSync(path, JSON.stringify({ version: 1, items: Object.fromEntries(items) }, null, 2));
}

function parseItem(stored: unknown): PendingItem {
  const { owner, stage, since, bootFailures, lastError } = record(stored);
  return {
    owner: text(owner),
    stage: stage === 'cleanup' ? 'cleanup' : 'pending',
    since: text(since),
    bootFailures: number(bootFailures),
    lastError: text(lastError),
  };
}
