// The folder that holds downloaded runtimes, and which of them is in force. That changes only by the rename of one small file:
// whatever ends the application before leaves the earlier runtime in force.

import { randomBytes, randomUUID } from 'node:crypto';
import { lstatSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { codeOf, LOCKED_CODES } from './failures.ts';

const POINTER = 'active.json';
const MANAGED = /^r-[0-9a-f]{20}-[0-9a-f]{8}$/;
const PARTIAL = /^[0-9a-f]{64}\.part$/;
const POINTER_TEMPORARY = /^active-[0-9a-f-]{36}\.tmp$/;
const MORE_RENAMES = 20;
const BETWEEN_RENAMES_MS = 250;

export interface ActivePointer {
  readonly directory: string;
  readonly previousDirectory: string;
  readonly sha256: string;
  readonly platform: string;
  readonly appVersion: string;
}

/** Beside the runtime's files: which archive they came from. */
export interface InstalledRuntime {
  readonly sha256: string;
  readonly version: string;
  readonly platform: string;
  readonly appVersion: string;
}

export const newManagedName = (sha256: string): string => `r-${sha256.slice(0, 20)}-${randomBytes(4).toString('hex')}`;
/** The file that a download grows in. */
export const partialName = (sha256: string): string => `${sha256}.part`;

/** Whether this is a folder that an installation made, in this very place. */
export function managedDirectory(root: string, name: string): boolean {
  try {
    const path = join(root, name);
    return MANAGED.test(name) && lstatSync(path).isDirectory() && realpathSync(path) === join(realpathSync(root), name);
  } catch {
    return false;
  }
}

export interface ActiveRuntime {
  /** Its name in the folder of runtimes. */
  readonly directory: string;
  readonly installed: InstalledRuntime;
}

/** The runtime in force, as far as its own records agree about it. */
export function activeRuntime(root: string, platform: string): ActiveRuntime | undefined {
  const pointer = readJson(join(root, POINTER));
  const directory = text(pointer.directory);
  if (!managedDirectory(root, directory)) return undefined;
  const { sha256, version, appVersion, platform: madeFor } = readJson(join(root, directory, 'installed.json'));
  if (sha256 !== pointer.sha256 || madeFor !== platform || pointer.platform !== platform) return undefined;
  return {
    directory,
    installed: { sha256: text(sha256), version: text(version), platform, appVersion: text(appVersion) },
  };
}

/** What the pointer names, whatever the state that is in. */
export const namedDirectory = (root: string): string => text(readJson(join(root, POINTER)).directory);
export const previousDirectory = (root: string): string => text(readJson(join(root, POINTER)).previousDirectory);

function readJson(path: string) {
  try {
    return record(jsonIn(readFileSync(path, 'utf8')));
  } catch {
    return {}; // there is none
  }
}

/** On Windows a virus scanner may hold the pointer for some seconds. */
export async function pointTo(root: string, pointer: ActivePointer, signal: AbortSignal): Promise<void> {
  const temporary = join(root, `active-${randomUUID()}.tmp`);
  try {
    await writeFile(temporary, JSON.stringify(pointer), { flush: true });
    for (let left = MORE_RENAMES; ; left--) {
      signal.throwIfAborted();
      try {
        return await rename(temporary, join(root, POINTER));
      } catch (error) {
        if (left === 0 || !LOCKED_CODES.includes(codeOf(error))) throw error;
      }
      await wait(BETWEEN_RENAMES_MS);
    }
  } finally {
    await rm(temporary, { force: true }).catch(() => {}); // a later clean-up takes it
  }
}

/** Removes what installations left behind. Files of others stay, and so does what can't be removed now. */
export async function cleanup(root: string, kept: readonly string[]): Promise<void> {
  const isLeftover = (name: string) =>
    managedDirectory(root, name) || POINTER_TEMPORARY.test(name) || PARTIAL.test(name);
  const leftovers = readdirSync(root).filter((name) => !kept.includes(name) && isLeftover(name));
  await Promise.all(
    leftovers.map((name) =>
      rm(join(root, name), { recursive: true, force: true, maxRetries: 3, retryDelay: 100 }).catch(() => {}),
    ),
  );
}
