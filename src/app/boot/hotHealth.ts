// How the downloaded versions have fared on this computer, and which of them is to run: two small files in the folder of
// downloaded code. What can't be read counts as empty, and then the installed code runs.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { jsonIn, type Loose, list, number, record, text } from '../../base/loose.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import { isSafeUpdateVersion } from '../updates/version.ts';

const STATE_FILE = 'state.json';
const ACTIVE_FILE = 'active.json';
/** So many short runs in a row that ended in an error are enough. */
const CRASH_LIMIT = 3;
const CRASH_WINDOW_MS = 60_000;
/** A run tells each minute that it is alive. */
const ALIVE_STALE_MS = 3 * 60_000;
/** So long people see nothing but that the application is coming. */
const START_PATIENCE_MS = 25_000;
const SKIP_MARK = '--qv-skip-hot=';

export interface VersionHealth {
  /** It has started completely at least once. */
  readonly confirmed: boolean;
  readonly attempts: number;
  readonly crashes: number;
  /** Never to be started again. */
  readonly bad: boolean;
  readonly needsRedownload: boolean;
}

export interface HotRun {
  readonly version: string;
  readonly pid: number;
  readonly startedAt: number;
  readonly aliveAt: number;
  readonly cleanExit: boolean;
  readonly crashed: boolean;
  /** Its start stands still on a page that people see, so it hasn't shown yet whether it works. */
  readonly waits: boolean;
}

export interface HotState {
  readonly versions: Readonly<Record<string, VersionHealth>>;
  readonly run: HotRun | null;
  readonly revoked: readonly string[];
  /** The newest version that was ever offered: an older offer is a replay. */
  readonly highestSeen: string | null;
  readonly installFailures: number;
}

export interface ActiveRecord {
  readonly current: string | null;
  /** Runs when the current one can't. */
  readonly previous: string | null;
}

/** Where the running code notes how it fares, so that a version that keeps crashing isn't started again. */
export interface Health {
  /** To be called again when a start goes on that has waited. */
  markLaunched(): void;
  /** People see what the start waits for, and may close the application meanwhile. */
  markWaiting(): void;
  confirm(): void;
  markAlive(): void;
  markCleanExit(): void;
  markCrashed(): void;
  reportFailure(permanent: boolean): void;
  /** With these arguments the application starts again without this version. */
  relaunchArgs(): string[];
}

const isVersion = (value: unknown): value is string => typeof value === 'string' && isSafeUpdateVersion(value);
const versionOrNull = (value: unknown) => (isVersion(value) ? value : null);

function readLoose(path: string): Loose {
  try {
    return record(jsonIn(readFileSync(path, 'utf8')));
  } catch {
    return {};
  }
}

export function readState(root: string): HotState {
  const { versions, run, revoked, highestSeen, installFailures } = readLoose(join(root, STATE_FILE));
  return {
    versions: Object.fromEntries(
      Object.entries(record(versions)).map(([version, health]) => [version, parseHealth(record(health))]),
    ),
    run: parseRun(record(run)),
    revoked: list(revoked).filter((version) => typeof version === 'string'),
    highestSeen: versionOrNull(highestSeen),
    installFailures: number(installFailures),
  };
}

const parseHealth = ({ confirmed, attempts, crashes, bad, needsRedownload }: Loose): VersionHealth => ({
  confirmed: confirmed === true,
  attempts: number(attempts),
  crashes: number(crashes),
  bad: bad === true,
  needsRedownload: needsRedownload === true,
});

function parseRun({ version, pid, startedAt, aliveAt, cleanExit, crashed, waits }: Loose): HotRun | null {
  if (text(version) === '' || !Number.isInteger(pid)) return null;
  return {
    version: text(version),
    pid: number(pid),
    startedAt: number(startedAt),
    aliveAt: number(aliveAt),
    cleanExit: cleanExit === true,
    crashed: crashed === true,
    waits: waits === true,
  };
}

export const saveState = (root: string, state: HotState): void =>
  writeFileAtomicSync(join(root, STATE_FILE), JSON.stringify(state), { tmpPath: temporary(root) });

export function readActive(root: string): ActiveRecord {
  const { current, previous } = readLoose(join(root, ACTIVE_FILE));
  return { current: versionOrNull(current), previous: versionOrNull(previous) };
}

export const writeActive = (root: string, active: ActiveRecord): void =>
  writeFileAtomicSync(join(root, ACTIVE_FILE), JSON.stringify(active), { tmpPath: temporary(root) });

let written = 0;
/** Several starts may write at once. */
const temporary = (root: string) => join(root, `${process.pid}-${++written}.tmp`);

export const healthOf = ({ versions }: HotState, version: string): VersionHealth =>
  versions[version] ?? parseHealth({});

export const withHealth = (state: HotState, version: string, change: Partial<VersionHealth>): HotState => ({
  ...state,
  versions: { ...state.versions, [version]: { ...healthOf(state, version), ...change } },
});

export function withoutHealth(state: HotState, version: string): HotState {
  const { [version]: _gone, ...versions } = state.versions;
  return { ...state, versions };
}

export const isCrashLoop = ({ crashes }: VersionHealth): boolean => crashes >= CRASH_LIMIT;

/** Judges the last run. While it still goes on in another process, that one's version, and the state stays its own. */
export function evaluateLastRun(
  state: HotState,
  now = Date.now(),
): { readonly state: HotState; readonly runningElsewhere: string | null } {
  const { run } = state;
  if (!run) return { state, runningElsewhere: null };
  const { version, pid, startedAt, aliveAt, cleanExit, crashed, waits } = run;
  // A clock that was set back doesn't make it younger.
  const isRecent = Math.abs(now - aliveAt) < ALIVE_STALE_MS;
  // One that has said goodbye may still be ending while its successor starts.
  if (!cleanExit && pid !== process.pid && isRecent && isPidAlive(pid)) {
    return { state, runningElsewhere: version };
  }
  const judged = { ...state, run: null };
  if (cleanExit || (!waits && aliveAt - startedAt >= CRASH_WINDOW_MS)) {
    return { state: withHealth(judged, version, { crashes: 0 }), runningElsewhere: null };
  }
  // A power cut while it waits happens once; a version that always dies there gives way.
  if (!crashed && !waits) return { state: judged, runningElsewhere: null };
  const crashes = healthOf(state, version).crashes + 1;
  const isBad = crashes >= CRASH_LIMIT || healthOf(state, version).bad;
  return { state: withHealth(judged, version, { crashes, bad: isBad }), runningElsewhere: null };
}

/** Without a version, which is the installed code, nothing is noted: that is the last resort. */
export function createHealth(root: string, version: string | undefined, now = Date.now): Health {
  const note = (change: (state: HotState) => HotState | undefined) => {
    if (version === undefined) return;
    try {
      const changed = change(readState(root));
      if (changed) saveState(root, changed);
    } catch {
      // A full disk keeps nobody from working.
    }
  };
  const noteRun = (change: (run: HotRun) => Partial<HotRun> | undefined) =>
    note((state) => {
      const { run } = state;
      const changed = run?.pid === process.pid && run.version === version ? change(run) : undefined;
      return run && changed ? { ...state, run: { ...run, ...changed } } : undefined;
    });
  const bound = version ?? '';
  const excused = (state: HotState) =>
    withHealth(state, bound, { attempts: Math.max(healthOf(state, bound).attempts - 1, 0) });
  return {
    markLaunched: () =>
      note((state) => {
        const at = now();
        // Of two that start at once, one says goodbye right away: the other one's notes stay.
        if (evaluateLastRun(state, at).runningElsewhere !== null) return undefined;
        const { attempts, confirmed } = healthOf(state, bound);
        const began = { version: bound, pid: process.pid, startedAt: at, aliveAt: at };
        const run = { ...began, cleanExit: false, crashed: false, waits: false };
        return { ...withHealth(state, bound, { attempts: confirmed ? attempts : 1 }), run };
      }),
    markWaiting: () =>
      note((state) => {
        const { run } = state;
        if (run?.pid !== process.pid || run.version !== bound || run.waits) return undefined;
        return excused({ ...state, run: { ...run, waits: true } });
      }),
    confirm: () =>
      note((state) => {
        const { attempts, confirmed } = healthOf(state, bound);
        return confirmed && attempts === 0 ? undefined : withHealth(state, bound, { confirmed: true, attempts: 0 });
      }),
    markAlive: () => noteRun(() => ({ aliveAt: now() })),
    markCleanExit: () =>
      note((state) => {
        const { run } = state;
        if (run?.pid !== process.pid || run.version !== bound || run.crashed || run.cleanExit) return undefined;
        const left = { ...state, run: { ...run, cleanExit: true } };
        // Whoever quits while the application still starts says nothing against this version; who has waited in vain does.
        return now() - run.startedAt >= START_PATIENCE_MS ? left : excused(left);
      }),
    markCrashed: () => noteRun(({ crashed }) => (crashed ? undefined : { crashed: true })),
    reportFailure: (permanent) =>
      note((state) => {
        const attempts = Math.max(healthOf(state, bound).attempts, 1);
        return withHealth(state, bound, permanent ? { bad: true } : { confirmed: false, attempts });
      }),
    relaunchArgs: () => [...process.argv.slice(2), ...(version === undefined ? [] : [SKIP_MARK + version])],
  };
}

export const hotSkipList = (args: readonly string[]): readonly string[] =>
  args.filter((argument) => argument.startsWith(SKIP_MARK)).map((argument) => argument.slice(SKIP_MARK.length));
