// Keeps the browser with its window while the application starts anew. The process that ends gives the pipes to the browser
// to the next one, directly or through whoever starts that. Whoever gets them and does nothing ends the browser, as when the
// application crashes.

import type { ChildProcess, StdioOptions } from 'node:child_process';
import { closeSync } from 'node:fs';

const VARIABLE = 'QUORVANE_KEPT_WINDOW';

type Stdio = Extract<StdioOptions, readonly unknown[]>;
type Pipe = Stdio[number] & { close(): void };

export interface KeptWindow {
  /** To the browser and back. */
  readonly pipes: readonly Pipe[];
  /** Id of the browser's process, and the port where it looks for our pages. */
  readonly facts: readonly number[];
}

export interface KeptBrowser {
  readonly commands: number;
  readonly events: number;
  readonly pid: number;
  readonly port: number;
}

/** Windows can't hand such pipes from process to process. */
export const canKeepWindow = process.platform !== 'win32';

/** For the process that ends, to whoever started it and will start the next one. */
export function giveToStarter({ pipes, facts }: KeptWindow): void {
  for (const pipe of pipes) process.send?.({ keptWindow: facts }, pipe as never);
}

/** For that starter: what the process has given so far. */
export function windowKeptBy(child: ChildProcess): () => KeptWindow | undefined {
  const pipes: Pipe[] = [];
  let facts: readonly number[] = [];
  child.on('message', (message: { keptWindow?: readonly number[] }, pipe) => {
    if (!message.keptWindow || !pipe) return;
    facts = message.keptWindow;
    pipes.push(pipe as unknown as Pipe);
  });
  return () => (pipes.length === 2 ? { pipes, facts } : undefined);
}

/** Starts the next process in such a way that it finds the window. */
export function startWithWindow(
  kept: KeptWindow | undefined,
  stdio: Stdio,
  start: (stdio: Stdio, variables: NodeJS.ProcessEnv) => ChildProcess,
): ChildProcess {
  if (!kept) return start(stdio, {});
  const variables = { [VARIABLE]: [stdio.length, ...kept.facts].join() };
  const child = start([...stdio, ...kept.pipes], variables);
  // The browser ends with the last one who holds them.
  for (const pipe of kept.pipes) pipe.close();
  return child;
}

/** For the next process, once. */
export function takeKeptBrowser(): KeptBrowser | undefined {
  const [first, pid, port] = process.env[VARIABLE]?.split(',').map(Number) ?? [];
  delete process.env[VARIABLE];
  return first && pid && port ? { commands: first, events: first + 1, pid, port } : undefined;
}

/** It ends with its pipes. */
export function endKeptBrowser({ commands, events }: KeptBrowser): void {
  for (const pipe of [commands, events]) closeSync(pipe);
}
