// The end of a program that was started for one task: all that it left behind ends with it, and output that is still on its
// way is waited for.

import type { ChildProcess } from 'node:child_process';
import { forceKillTree } from './agentProcess.ts';

/** A process that goes on may hold the output open for ever. */
const LAST_OUTPUT_MS = 1000;

export interface ProcessEnd {
  /** Null when a signal ended it. */
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** Fails when there was never a process. */
export function endOf(child: ChildProcess, agentHome?: string): Promise<ProcessEnd> {
  const { promise, resolve, reject } = Promise.withResolvers<ProcessEnd>();
  const ended = (code: number | null, signal: NodeJS.Signals | null) => resolve({ code, signal });
  child.on('error', (error) => {
    if (child.pid === undefined) reject(error);
  });
  child.once('exit', (code, signal) => {
    void forceKillTree(child, agentHome);
    setTimeout(ended, LAST_OUTPUT_MS, code, signal).unref();
  });
  child.once('close', ended);
  return promise;
}
