// The service's process: started so that it can't outlive the application, and ended with all that it started, except
// what an agent started to go on beyond its turn.

import { type ChildProcess, execFile } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { armParentWatchdog, launchManaged } from '../../base/processes/managed.ts';
import { hasExited, terminateChild, waitExit } from '../../base/processes/tree.ts';
import { type EnvironmentOptions, type SpawnTarget, serviceEnvironment } from './launchTarget.ts';
import { writePidLock } from './pidLock.ts';
import { keepOutput, type ServiceOutput } from './serviceOutput.ts';

interface ProcessOptions {
  readonly log: Log;
  /** Pids that an end of the service spares. */
  readonly protect: () => readonly number[];
}

interface LaunchOptions extends ProcessOptions, EnvironmentOptions {
  readonly stateDir: string;
}

export interface ServiceProcess {
  readonly child: ChildProcess;
  readonly output: ServiceOutput;
}

const GRACE_MS = 1500;

/** When the system refuses to start the program, the child has no pid and an "error" event follows. */
export function launchService(target: SpawnTarget, options: LaunchOptions): ServiceProcess {
  const { stateDir, protect, log } = options;
  mkdirSync(stateDir, { recursive: true });
  const env = serviceEnvironment(target, options);
  const child = launchManaged(target.exe, target.args, {
    cwd: stateDir,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    protect,
  });
  if (child.pid !== undefined) {
    armParentWatchdog(child.pid);
    writePidLock(stateDir, child.pid, log);
  }
  return { child, output: keepOutput(child, join(stateDir, 'service.log')) };
}

/** Takes seconds at most. */
export async function endService({ child }: ServiceProcess, { protect, log }: ProcessOptions): Promise<void> {
  if (hasExited(child) || child.pid === undefined) return;
  if (process.platform === 'win32') return endOnWindows(child, log);
  const onEscalate = (pid: number | undefined) =>
    log.warn('yelvo-api', '[yelvo-api] 宽限内未退出，已对整棵进程树强杀', { pid });
  const outcome = await terminateChild(child, { graceMs: GRACE_MS, protect, onEscalate });
  if (outcome === 'stuck') log.error('yelvo-api', '[yelvo-api] 强杀后仍未确认退出', { pid: child.pid });
}

async function endOnWindows(child: ChildProcess, log: Log): Promise<void> {
  try {
    const options = { timeout: GRACE_MS, windowsHide: true };
    await promisify(execFile)('taskkill', ['/PID', String(child.pid), '/T', '/F'], options);
  } catch (error) {
    if (hasExited(child)) return;
    log.warn('yelvo-api', '[yelvo-api] Win taskkill 失败，fallback SIGKILL', { message: messageOf(error) });
    child.kill('SIGKILL');
  }
  await waitExit(child, GRACE_MS);
}
