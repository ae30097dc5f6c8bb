// What the search for left-over processes does to the system, in one record so that tests can play a process table.

import { setTimeout as wait } from 'node:timers/promises';
import { isPidAlive } from '../../base/processes/alive.ts';
import { killTreeSync, type ProcessRow, parsePsRows } from '../../base/processes/tree.ts';
import { commandOutput } from './commandOutput.ts';
import { type ProcessPlaces, processPlaces } from './processOwner.ts';
import { listProcsWin } from './windowsProcesses.ts';

export interface OrphanSweepSys extends ProcessPlaces {
  readonly platform: NodeJS.Platform;
  readonly selfPid: number;
  listProcs(): Promise<readonly ProcessRow[]>;
  isAlive(pid: number): boolean;
  killTree(pid: number, signal: NodeJS.Signals, protect: readonly number[]): void;
  kill(pid: number, signal: NodeJS.Signals): void;
  sleep(milliseconds: number): Promise<void>;
}

const LISTING = ['-A', '-ww', '-o', 'pid=,ppid=,pgid=,command='];
const LISTING_MS = 3000;

export const createOrphanSweepSys = (): OrphanSweepSys => ({
  ...processPlaces(),
  platform: process.platform,
  selfPid: process.pid,
  listProcs: async () =>
    process.platform === 'win32' ? listProcsWin() : parsePsRows((await commandOutput('ps', LISTING, LISTING_MS)) ?? ''),
  isAlive: isPidAlive,
  killTree: (pid, signal, protect) => killTreeSync(pid, signal, { protect }),
  kill: (pid, signal) => process.kill(pid, signal),
  sleep: (milliseconds) => wait(milliseconds),
});
