// Keeps the computer from falling asleep as long as anybody needs it awake, for a long turn or one that the agent started
// by itself. Where the system refuses, it may sleep.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { launchManaged } from '../../base/processes/managed.ts';

/** No computer falls asleep so soon, and most turns are over by then. */
const PATIENCE_MS = 10_000;

type Release = () => void;
type StayAwake = (log: Log) => Release;

export class PowerGuard {
  readonly #log: Log;
  readonly #stayAwake: StayAwake;
  readonly #holders = new Set<symbol>();
  #allowSleep: Release | undefined;

  constructor(log: Log, stayAwake: StayAwake = runSleepBlocker) {
    this.#log = log;
    this.#stayAwake = stayAwake;
  }

  /** Gives the function that ends this hold; calling it again does nothing. The label is for the log. */
  acquirePowerGuard(label: string): Release {
    const hold = Symbol(label);
    this.#holders.add(hold);
    this.#allowSleep ??= this.#stayAwakeSoon(label);
    return () => {
      if (!this.#holders.delete(hold) || this.#holders.size > 0) return;
      this.#allowSleep?.();
      this.#allowSleep = undefined;
    };
  }

  #stayAwakeSoon(label: string): Release {
    let allowSleep: Release | undefined;
    const start = () => {
      this.#log.debug('engines', `Keeping the computer awake for ${label}`);
      allowSleep = this.#stayAwake(this.#log);
    };
    const patience = setTimeout(start, PATIENCE_MS).unref();
    return () => {
      clearTimeout(patience);
      allowSleep?.();
    };
  }
}

/** Each keeps the computer awake while it runs, and ends with the application. */
const sleepBlockers: Partial<Record<NodeJS.Platform, readonly [program: string, ...args: string[]]>> = {
  darwin: ['caffeinate', '-i', '-w', `${process.pid}`],
  linux: ['systemd-inhibit', '--what=idle', 'tail', `--pid=${process.pid}`, '-f', '/dev/null'],
  win32: [
    'powershell',
    '-NoProfile',
    '-Command',
    // The system is required until this thread ends.
    `$power = Add-Type -PassThru -Name Power -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'; [void]$power::SetThreadExecutionState([uint32]'0x80000001'); Wait-Process -Id ${process.pid}`,
  ],
};

function runSleepBlocker(log: Log): Release {
  const [program, ...args] = sleepBlockers[process.platform] ?? [];
  if (!program) return () => {};
  const refused = (reason: unknown) => log.info('engines', `The computer may fall asleep: ${messageOf(reason)}`);
  try {
    const blocker = launchManaged(program, args, { stdio: 'ignore', windowsHide: true });
    blocker.once('error', refused);
    // Ended by us it has no code.
    blocker.once('exit', (code) => code && refused(`${program} ended with code ${code}`));
    return () => void blocker.kill();
  } catch (error) {
    refused(error);
    return () => {};
  }
}
