// Chooses the downloaded version that runs in place of the installed code: the current one, else the one before, and only one
// that is newer than the installed application, made for it, whole, and hasn't failed before.

import type { KeyObject } from 'node:crypto';
import { randomBytes } from 'node:crypto';
import { readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { isNewerVersionInReleaseLine, isStrictlyNewerVersion } from '../updates/version.ts';
import {
  evaluateLastRun,
  type HotState,
  healthOf,
  isCrashLoop,
  readActive,
  readState,
  saveState,
  withHealth,
  withoutHealth,
  writeActive,
} from './hotHealth.ts';
import {
  GROUPS,
  parseManifest,
  VERSION_MANIFEST_FILE,
  verifyFiles,
  verifyManifestSig,
  versionDirName,
} from './hotVersions.ts';

/** The installed application. */
export interface Shell {
  readonly version: string;
  /** Downloaded code must be built for it. */
  readonly abi: string;
  readonly preset: string | null;
}

/** A downloaded version of the main code and the pages. */
export interface HotVersion {
  readonly version: string;
  readonly dir: string;
  /** Content hash of each group of files. */
  readonly groups: Readonly<Record<string, string>>;
}

export interface Rejected {
  readonly version: string;
  readonly reason: string;
  readonly detail?: string;
}

export interface PickOptions {
  readonly platform?: NodeJS.Platform;
  /** Versions that failed right before this start. */
  readonly skip?: readonly string[];
  readonly shellWritable?: boolean;
}

export interface Picked {
  readonly active: HotVersion | null;
  /** The bytes that were checked, and therefore those to run. */
  readonly mainCode?: Buffer;
  readonly rejected: readonly Rejected[];
  /** Another process runs this version and notes how it fares, so this one doesn't. */
  readonly runningElsewhere?: string | null;
}

export function pickHotCode(
  root: string,
  shell: Shell,
  publicKey: KeyObject | undefined,
  { platform = process.platform, skip = [], shellWritable = false }: PickOptions = {},
): Picked {
  const installed = readActive(root);
  const candidates = new Set([installed.current, installed.previous].filter((version) => version !== null));
  if (!publicKey || candidates.size === 0) return { active: null, rejected: [] };

  const last = evaluateLastRun(readState(root));
  const { runningElsewhere } = last;
  let { state } = last;
  const rejected: Rejected[] = [];
  let hasOutdated = false;
  let found: { readonly active: HotVersion; readonly mainCode: Buffer } | undefined;

  const isQuick = platform === 'win32' && shellWritable;
  for (const version of candidates) {
    const dir = join(root, versionDirName(version));
    if (!isStrictlyNewerVersion(version, shell.version)) {
      if (version !== runningElsewhere) moveAway(root, dir, version);
      state = withoutHealth(state, version);
      hasOutdated = true;
      rejected.push({ version, reason: 'not-newer' });
      continue;
    }
    const refusal = refusalOf(version, state, shell, skip, runningElsewhere);
    if (refusal) {
      if (refusal.isBad) state = withHealth(state, version, { bad: true });
      rejected.push({ version, reason: refusal.reason });
      continue;
    }
    // Should it fail, nobody would know at the next start.
    if (runningElsewhere === null && !healthOf(state, version).confirmed && !trySaving(root, state)) {
      rejected.push({ version, reason: 'unnoted' });
      continue;
    }
    const read = readVersion(dir, version, shell, publicKey, isQuick);
    if ('reason' in read) {
      const { needsRedownload, ...why } = read;
      if (needsRedownload) state = withHealth(state, version, { needsRedownload });
      rejected.push({ version, ...why });
      continue;
    }
    state = withHealth(state, version, { needsRedownload: false });
    found = read;
    break;
  }

  // Reading all these files takes a while: of two starts at once, the other may be ahead by now.
  const runsNow = runningElsewhere ?? evaluateLastRun(readState(root)).runningElsewhere;
  const picked = { active: null, ...found, rejected, runningElsewhere: runsNow };
  if (runsNow !== null) return picked;
  try {
    if (hasOutdated) {
      const stillNewer = (version: string | null) =>
        version !== null && isStrictlyNewerVersion(version, shell.version) ? version : null;
      writeActive(root, { current: stillNewer(installed.current), previous: stillNewer(installed.previous) });
    }
  } catch {
    // Then the next start judges the same once more.
  }
  trySaving(root, state);
  return picked;
}

function trySaving(root: string, state: HotState): boolean {
  try {
    saveState(root, state);
    return true;
  } catch {
    return false;
  }
}

/** The installer removes it some day. */
function moveAway(root: string, dir: string, version: string): void {
  try {
    renameSync(dir, join(root, `trash-${version}-${randomBytes(4).toString('hex')}`));
  } catch {
    // It is never chosen anyway.
  }
}

interface Refusal {
  readonly reason: string;
  /** It is never tried again. */
  readonly isBad?: true;
}

/** What speaks against a version before anybody looks at its files. */
function refusalOf(
  version: string,
  state: HotState,
  shell: Shell,
  skip: readonly string[],
  runningElsewhere: string | null,
): Refusal | undefined {
  const health = healthOf(state, version);
  if (!isNewerVersionInReleaseLine(version, shell.version)) return { reason: 'other-major' };
  if (health.bad) return { reason: isCrashLoop(health) ? 'crash-loop' : 'bad' };
  if (skip.includes(version)) return { reason: 'skipped', isBad: true };
  if (state.revoked.includes(version)) return { reason: 'revoked' };
  const hasNeverStarted = !health.confirmed && health.attempts > 0;
  return hasNeverStarted && version !== runningElsewhere ? { reason: 'unconfirmed', isBad: true } : undefined;
}

type Read =
  | { readonly active: HotVersion; readonly mainCode: Buffer }
  | { readonly reason: string; readonly detail?: string; readonly needsRedownload?: true };

function readVersion(dir: string, version: string, shell: Shell, publicKey: KeyObject, isQuick: boolean): Read {
  const manifest = parseManifest(readText(join(dir, VERSION_MANIFEST_FILE)));
  if (manifest === 'unsupported') return { reason: 'layout' };
  if (manifest?.version !== version) return { reason: 'manifest', needsRedownload: true };
  if (!verifyManifestSig(manifest, publicKey)) return { reason: 'signature', needsRedownload: true };
  if (manifest.shellAbi !== shell.abi) return { reason: 'abi' };
  if (manifest.preset !== shell.preset) return { reason: 'preset' };
  const mainCode = verifyFiles(dir, manifest, isQuick);
  if (typeof mainCode === 'string') return { reason: 'files', detail: mainCode, needsRedownload: true };
  const groups = Object.fromEntries(GROUPS.map((group) => [group, manifest.groups[group].contentHash]));
  return { active: { version, dir, groups }, mainCode };
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
