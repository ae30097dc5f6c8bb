// The company's policy as macOS brings it: property lists that device management places where people can't change them.

import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { mergePolicyLayer } from './mergeLayers.ts';
import type { RequirementIssue } from './requirementFields.ts';
import { loadPolicyFile, MAX_POLICY_BYTES, type Requirements } from './requirements.ts';

export const MAC_MANAGED_SOURCE_PREFIX = 'macos-managed:';
const POLICY_KEYS = [
  ...['rules', 'locked', 'conversationModes', 'adminGates', 'computerUse', 'readOnlySubpaths', 'readOnlyOnMatch'],
  ...['instructions', 'agent'],
];
const READ_TIMEOUT_MS = 5000;

export interface ManagedPreferences {
  readonly bundleId: string;
  readonly user?: string;
  readonly platform?: NodeJS.Platform;
  readonly root?: string;
  readonly readPlist?: (path: string) => unknown;
  readonly skipOwnerCheck?: boolean;
}

export interface LoadedPreferences {
  readonly requirements: Requirements | undefined;
  /** The lists that are there. */
  readonly paths: readonly string[];
  readonly issues: readonly RequirementIssue[];
}

/** That of the machine, then that of the user. */
export function macManagedPreferencePaths(
  bundleId: string,
  user = '',
  root = '/Library/Managed Preferences',
): readonly string[] {
  const name = user.trim();
  const isFolder = name !== '' && !name.includes('/') && name !== '.' && name !== '..';
  return [root, ...(isFolder ? [join(root, name)] : [])].map((folder) => join(folder, `${bundleId}.plist`));
}

/** Never fails. On other systems there is nothing to load. */
export function loadMacManagedRequirements(preferences: ManagedPreferences): LoadedPreferences {
  const { bundleId, platform = process.platform, readPlist: read = readPlistAsJson, skipOwnerCheck } = preferences;
  if (platform !== 'darwin' || !bundleId) return { requirements: undefined, paths: [], issues: [] };
  const paths = macManagedPreferencePaths(bundleId, preferences.user, preferences.root).filter((path) =>
    existsSync(path),
  );
  const issues: RequirementIssue[] = [];
  let requirements: Requirements | undefined;
  for (const path of paths) {
    const isPrivate = ({ mode, uid }: { mode: number; uid: number }) =>
      skipOwnerCheck === true || (uid === 0 && (mode & 0o022) === 0);
    const layer = loadPolicyFile({ path, source: `${MAC_MANAGED_SOURCE_PREFIX}${path}`, read, isPrivate });
    const merged = mergePolicyLayer(requirements, layer.requirements);
    issues.push(...layer.issues, ...merged.issues);
    requirements = merged.requirements;
  }
  return { requirements, paths, issues };
}

/** Lists may hold values that JSON can't say, such as dates; then the keys of the policy are read one by one. */
export function readPlistAsJson(path: string): unknown {
  try {
    return JSON.parse(plutil('-convert', 'json', '-o', '-', '--', path));
  } catch (error) {
    const found = POLICY_KEYS.filter((key) => hasKey(path, key)).map((key) => [
      key,
      JSON.parse(plutil('-extract', key, 'json', '-o', '-', '--', path)),
    ]);
    if (found.length === 0 && !isList(path)) throw error;
    return Object.fromEntries(found);
  }
}

function hasKey(path: string, key: string): boolean {
  try {
    plutil('-extract', key, 'xml1', '-o', '-', '--', path);
    return true;
  } catch {
    return false; // that is how the tool says it
  }
}

function isList(path: string): boolean {
  try {
    return plutil('-convert', 'xml1', '-o', '-', '--', path).includes('<plist');
  } catch {
    return false;
  }
}

const plutil = (...args: readonly string[]): string =>
  execFileSync('/usr/bin/plutil', args, {
    encoding: 'utf8',
    timeout: READ_TIMEOUT_MS,
    maxBuffer: 8 * MAX_POLICY_BYTES,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
