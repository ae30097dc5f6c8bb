// The real services behind the steps of a repair. While a fault is played in development, what would change the machine is
// played as well.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { brandDownloadUrl } from '../../base/brand/current.ts';
import { blockedStartGuidance, classifyEngineStartFailure } from '../../base/errors/engineStart.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { StateFile } from '../../base/files/stateFile.ts';
import type { Log } from '../../base/log/log.ts';
import { finiteNumber, type Loose, record } from '../../base/loose.ts';
import { isMachineOffline } from '../../base/machineOffline.ts';
import { codeVersion, type Installation, runtimeResourcesPath } from '../../base/places/resources.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { diagnoseWinSpawnBlock, displayRuntimeDir } from '../engines/launch/blocked.ts';
import { devFault, devFaultCleanup, devFaultFiles, devFaultRestore } from '../engines/launch/faults.ts';
import {
  cliLaunchCandidates,
  getPreferredCliForm,
  type LaunchForm,
  setPreferredCliForm,
} from '../engines/launch/forms.ts';
import { resolveQuorvaneLauncherPath } from '../engines/launch/installed.ts';
import { probeAgentLaunch } from '../engines/launch/probe.ts';
import type { QuorvaneAgentEngine } from '../engines/own/ownEngine.ts';
import { runtimeEntrypoints } from '../provisioning/runtime/fingerprint.ts';
import { runVendorHealthCheck } from '../provisioning/runtime/vendorHealth.ts';
import { verifyRuntime } from '../provisioning/runtime/verification.ts';
import { sweepOwnedOrphans } from '../runtime/orphans.ts';
import type { YelvoApiProc } from '../runtime/service.ts';
import type { Block, EngineRepairDeps } from './ladder.ts';
import { type FileVerdict, RestoreFailure } from './reasons.ts';
import { type RestoreNeeds, restoreRuntime } from './restore.ts';
import { StandIn, type StandInNeeds } from './standIn.ts';

const SOURCE = 'engine-repair';
/**
 * Characters of a failed self-check's message that go into the log.
 */
const MAX_DETAIL = 600;
/**
 * Takes the place of what diagnoseWinSpawnBlock finds while a blocked start is played.
 */
const PLAYED_BLOCK = { kind: 'app_control', smartAppControl: 'on', exitCode: 4551 } as const;

/**
 * Covers what StandIn needs and most of what a restore needs, so the host can be handed to the one
 * and spread into the other.
 */
export interface RepairHost extends Pick<RestoreNeeds, 'installer'>, StandInNeeds {
  readonly installation: Installation;
  /** Holds what all accounts of this device keep. */
  readonly deviceRoot: string;
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'engineId' | 'executablePath' | 'refreshExecutable'>;
  readonly yelvoApi: () => Pick<YelvoApiProc, 'getStatus' | 'restart'> | null;
  readonly mendSettings: EngineRepairDeps['mendSettings'];
  readonly log: Log;
}

export function repairServices(host: RepairHost): EngineRepairDeps {
  const { deviceRoot, installation, log } = host;
  const platform = `${process.platform}-${process.arch}`;
  const history = new StateFile<Loose>(join(deviceRoot, 'engine-repair.json'), record);
  const standIn = new StandIn(host);
  // What runs already goes on with the runtime of the start. Without one, the first that comes is used where it lies.
  const firstRuntime = runtimeResourcesPath(installation);
  // Looked up once, so a vendor folder that a repair brings later doesn't change the choice.
  const hadRuntime = existsSync(join(firstRuntime, 'vendor'));
  const runtimeInUse = () => (hadRuntime ? firstRuntime : runtimeResourcesPath(installation));
  // Asked anew each time, because a restore may give the engine another path.
  const launcher = () => launcherPath(host);
  let hasNewFiles = false;
  return {
    cleanup: async () =>
      devFault() ? devFaultCleanup() : (await sweepOwnedOrphans({ userDataRoot: deviceRoot, log })).length,
    mendSettings: host.mendSettings,
    probe: (form) => probeAgentLaunch({ launcher: launcher(), ...(form && { form: form as LaunchForm }) }),
    // Without the first candidate, so the list is empty where there is just one way to start.
    alternateForms: () => otherForms(launcher()),
    preferForm: (form) => setPreferredCliForm(form as LaunchForm),
    verifyFiles: async (signal) =>
      devFault()
        ? devFaultFiles()
        : verifyFiles({ ...host, launcher: launcher(), platform, runtimeInUse: runtimeInUse() }, signal),
    restore: async (progress, signal) => {
      if (devFault()) return playedRestore(progress, signal);
      // runtimeInUse goes in as a function, since restoreRuntime asks for it after the
      // installation, when the answer may have changed.
      const needs = { ...host, refreshEngine: () => refreshEngine(host), runtimeInUse };
      const restored = await restoreRuntime(needs, progress, signal);
      // Reached only by a real restore that succeeded, also one that still needs a restart.
      hasNewFiles = true;
      return restored;
    },
    diagnoseBlock: () => diagnoseBlock(launcher(), log),
    fallbackEngine: (signal) => standIn.begin(signal),
    // A played fault neither reads nor writes the time of the last real restore.
    lastRestoredAt: () => (devFault() ? undefined : finiteNumber(history.read().restoredAt)),
    markRestored: (restoredAt) => {
      if (devFault()) return;
      try {
        // Other fields in the file are kept. A failed write is only logged, as the restore itself
        // has worked.
        history.write({ ...history.read(), restoredAt });
      } catch (error) {
        log.warn(SOURCE, 'The restore could not be noted', { error: messageOf(error) });
      }
    },
    downloadUrl: brandDownloadUrl,
    now: Date.now,
    schedule: (action, milliseconds) => {
      // Without unref, a retry that waits for half an hour could keep the process alive.
      const timer = setTimeout(action, milliseconds).unref();
      return () => clearTimeout(timer);
    },
    log: (message, context) => log.warn(SOURCE, message, context),
    publish: (state) => {
      // Every state is sent out first; only a repair that brought back our own engine leads to
      // more.
      broadcast('ENGINE_REPAIR_STATUS', state);
      const { outcome } = state;
      // While another engine stands in, ours can't start, and its service neither.
      if (outcome?.kind !== 'repaired' || outcome.fallbackEngine) return;
      if (!outcome.restartRequired) standIn.end();
      reviveService(host, hasNewFiles);
      // New files cause one restart of the service. The early return above leaves the mark set, so
      // a later successful repair still acts on it.
      hasNewFiles = false;
    },
    isOnline: () => !isMachineOffline(),
    environmentLine: () => {
      const fault = devFault();
      const build = installation.isPackagedApp ? 'packaged' : 'dev';
      return [`app ${codeVersion(installation)}`, platform, build, ...(fault ? [`dev-fault=${fault}`] : [])].join(
        ' · ',
      );
    },
  };
}

/**
 * The path that the engine uses goes first; the installation is searched only when it has none.
 */
const launcherPath = ({ installation, ownEngine }: RepairHost): string =>
  ownEngine.executablePath() ?? resolveQuorvaneLauncherPath(installation, true);

/** The program that it has used so far may lie in a folder that nobody could write to. */
function refreshEngine({ installation, ownEngine }: RepairHost): boolean {
  // A known path counts only while its file exists. If the engine refuses the path, the restore
  // reports that a restart is required.
  const known = ownEngine.executablePath();
  return ownEngine.refreshExecutable(known && existsSync(known) ? known : resolveQuorvaneLauncherPath(installation));
}

/** An embedded interpreter without the command line in it can't start anything. */
const otherForms = (launcher: string): readonly LaunchForm[] =>
  cliLaunchCandidates({ launcher })
    .slice(1)
    .filter(
      ({ form, pythonHome = '' }) =>
        form !== 'embed-python' || existsSync(join(pythonHome, 'Lib', 'site-packages', 'quorvane_cli')),
    )
    .map(({ form }) => form);

/**
 * Here launcher and runtimeInUse are values, not functions, so one check works with the same paths
 * throughout.
 */
interface FilesToVerify extends Pick<RepairHost, 'installation' | 'log'> {
  readonly launcher: string;
  readonly platform: string;
  readonly runtimeInUse: string;
}

/** Fails only when somebody aborts it. */
async function verifyFiles(
  { installation, launcher, log, platform, runtimeInUse }: FilesToVerify,
  signal: AbortSignal,
): Promise<FileVerdict> {
  // In development the health check of the vendor folder decides, and of its components only the
  // command line counts.
  if (!installation.isPackagedApp) {
    const { components } = runVendorHealthCheck({
      vendorRoot: join(installation.resourcesDir, 'vendor'),
      packaged: false,
    });
    return components.some(({ id, status }) => id === 'quorvane_agent_cli' && status === 'ok') ? 'intact' : 'damaged';
  }
  // The service and the next start take the one in force, which a repair may have brought since this start.
  const runtimes = new Set([runtimeInUse, runtimeResourcesPath(installation)]);
  // Two runtimes with three entrypoints each make six paths, seven with the launcher. If both are
  // the same folder, the set holds it once.
  const keyFiles = [...runtimes].flatMap((runtime) => runtimeEntrypoints(platform).map((path) => join(runtime, path)));
  const missing = [...keyFiles, launcher].filter((path) => !existsSync(path));
  // Absent files settle the matter without the longer verification.
  if (missing.length > 0) {
    log.warn(SOURCE, 'runtime entrypoints missing', { missing });
    return 'damaged';
  }
  try {
    const appVersion = codeVersion(installation);
    for (const runtime of runtimes) {
      // One after the other; the first that fails decides for both.
      await verifyRuntime(runtime, { signal, platform, archiveVerified: false, appVersion, log });
    }
    return 'intact';
  } catch (error) {
    // Has to come first, or a repair that somebody stopped would be told as damaged files.
    signal.throwIfAborted();
    // The files are fine: the system keeps them from starting.
    if (classifyEngineStartFailure(error)?.cause === 'blocked') return 'intact';
    log.warn(SOURCE, 'runtime self-check failed', { detail: messageOf(error).slice(0, MAX_DETAIL) });
    return 'damaged';
  }
}

async function playedRestore(
  progress: Parameters<EngineRepairDeps['restore']>[0],
  signal: AbortSignal,
): ReturnType<EngineRepairDeps['restore']> {
  // The played failure is returned, not thrown, and becomes a RestoreFailure as a real one would.
  // An abort makes the wait reject, which ends the play early.
  const failure = await devFaultRestore(
    (stage, percent) => progress({ stage, percent }),
    (milliseconds) => wait(milliseconds, undefined, { signal }),
  );
  if (failure) throw new RestoreFailure(failure.message, failure.reason);
  return { restartRequired: false };
}

/**
 * Gives nothing outside Windows unless a blocked start is played.
 */
async function diagnoseBlock(launcher: string, log: Log): Promise<Block | undefined> {
  const isPlayed = devFault()?.startsWith('engine-spawn-unknown');
  if (!isPlayed && process.platform !== 'win32') return undefined;
  const candidates = cliLaunchCandidates({ launcher });
  // Names the program of the preferred form, else that of the first candidate, else the launcher
  // itself, so the guidance points to the folder of what would be started.
  const { exe = launcher } = candidates.find(({ form }) => form === getPreferredCliForm()) ?? candidates[0] ?? {};
  const block = isPlayed ? PLAYED_BLOCK : await diagnoseWinSpawnBlock(exe);
  if (!isPlayed) log.warn(SOURCE, 'runtime blocked from starting', { exe, ...block });
  return { kind: block.kind, message: blockedStartGuidance(block.kind, displayRuntimeDir(exe), block.smartAppControl) };
}

/** It may have given up while the engine didn't start; one that runs goes on without what it couldn't load before. */
function reviveService({ log, yelvoApi }: RepairHost, hasNewFiles: boolean): void {
  const service = yelvoApi();
  // A running service is restarted only for new files; one that is unavailable or crashed is
  // restarted in any case.
  if (!service || !(hasNewFiles || ['unavailable', 'crashed'].includes(service.getStatus()))) return;
  // Not awaited, so publishing doesn't wait for the service; the catch keeps a failed start from
  // becoming an unhandled rejection.
  service.restart(SOURCE).catch((error) => log.warn(SOURCE, 'The service did not start', { error: messageOf(error) }));
}
