// Plays the ways in which the agent fails to start or to be restored, so that engine repair can be tried on a healthy
// machine. Only for development: one fault at a time, none at first.

export const DEV_FAULT_MODES = [
  'engine-spawn-unknown',
  'engine-spawn-unknown:transient',
  'engine-files-missing',
  /** Launches fail even after a successful restore. */
  'engine-files-missing:quarantine',
  /** The first restore breaks off halfway, the next succeeds. */
  'engine-files-missing:network',
  'engine-files-missing:unrestorable',
  'engine-disk-full',
] as const;
export type DevFaultMode = (typeof DEV_FAULT_MODES)[number];

export interface RestoreFailure {
  readonly reason: 'damaged' | 'network' | 'disk';
  readonly message: string;
}

const DOWNLOAD_STEPS = [0, 10, 20, 30, 40, 50, 60];
const DOWNLOAD_STEP_MS = 500;
const LATER_STAGES = [
  ['install', 50],
  ['verify', 90],
] as const;
const LATER_STAGE_MS = 700;

/** At which step of the download a restore fails, and how. */
const brokenDownloads: Partial<Record<DevFaultMode, RestoreFailure & { readonly step: number }>> = {
  'engine-files-missing:network': {
    step: 30,
    reason: 'network',
    message: 'fetch failed <- ECONNRESET (simulated)',
  },
  'engine-disk-full': { step: 20, reason: 'disk', message: 'ENOSPC: no space left on device (simulated)' },
};

let mode: DevFaultMode | undefined;
let isRestored = false;
let isCleared = false;

export const devFaultAllowed = (packaged: boolean): boolean => !packaged;

export const isDevFaultMode = (text: string): text is DevFaultMode => DEV_FAULT_MODES.some((known) => known === text);

export const devFault = (): DevFaultMode | undefined => mode;

/** Starts over: what was cleaned up or restored before counts no longer. */
export function setDevFault(next?: DevFaultMode): void {
  mode = next;
  isRestored = false;
  isCleared = false;
}

/** The error with which the next launch has to fail. */
export function devLaunchFault(): Error | undefined {
  if (!mode) return undefined;
  if (mode.startsWith('engine-spawn-unknown')) return isCleared ? undefined : startError('UNKNOWN');
  return devFaultFiles() === 'intact' ? undefined : startError('ENOENT');
}

/** Cleaning up helps against a passing fault only. Gives the number of ended processes. */
export function devFaultCleanup(): number {
  isCleared = mode === 'engine-spawn-unknown:transient';
  return isCleared ? 1 : 0;
}

export function devFaultFiles(): 'intact' | 'damaged' {
  if (!mode || mode.startsWith('engine-spawn-unknown')) return 'intact';
  return isRestored && mode !== 'engine-files-missing:quarantine' ? 'intact' : 'damaged';
}

/** Gives what went wrong, nothing when the files are back. */
export async function devFaultRestore(
  progress: (stage: 'download' | 'install' | 'verify', percent: number) => void,
  sleep: (milliseconds: number) => Promise<unknown>,
): Promise<RestoreFailure | undefined> {
  if (mode === 'engine-files-missing:unrestorable') {
    return { reason: 'damaged', message: 'runtime reinstall unavailable (simulated)' };
  }
  for (const step of DOWNLOAD_STEPS) {
    progress('download', (step * 100) / 60);
    await sleep(DOWNLOAD_STEP_MS);
    const broken = mode && brokenDownloads[mode];
    if (broken?.step !== step) continue;
    if (mode === 'engine-files-missing:network') mode = 'engine-files-missing';
    return { reason: broken.reason, message: broken.message };
  }
  for (const [stage, percent] of LATER_STAGES) {
    progress(stage, percent);
    await sleep(LATER_STAGE_MS);
  }
  isRestored = true;
  return undefined;
}

const isWindows = process.platform === 'win32';
const installedAgent = isWindows
  ? 'C:\\Program Files\\Quorvane\\resources\\vendor\\quorvane-agent\\dist\\win32-x64\\quorvane.exe'
  : '/Applications/Quorvane.app/Contents/Resources/vendor/quorvane-agent/dist/quorvane';

/** As a failed process start reports it. */
function startError(code: 'UNKNOWN' | 'ENOENT'): Error {
  if (code === 'UNKNOWN') return Object.assign(new Error('spawn UNKNOWN'), { code, syscall: 'spawn' });
  const syscall = `spawn ${installedAgent}`;
  return Object.assign(new Error(`${syscall} ENOENT`), { code, syscall, path: installedAgent });
}
