// Runs git so that it does what it is asked and nothing else: it never waits for somebody to type a password, a repository's
// hooks don't run, and its messages are in English, since callers look for words in them. A run never fails; its result tells.

import type { ChildProcess, StdioOptions } from 'node:child_process';
import { devNull, setPriority, constants as system } from 'node:os';
import { createChunkDecoder } from '../documents/textDecoding.ts';
import type { Environment } from '../processes/environment.ts';
import { launchManaged } from '../processes/managed.ts';
import { endTree } from '../processes/tree.ts';

export interface GitOptions {
  readonly cwd?: string;
  readonly env?: Readonly<Environment>;
  readonly gitPath?: string;
}

export interface GitRunOptions extends GitOptions {
  readonly timeoutMs?: number;
  /** What goes beyond it is cut off, and git ended. */
  readonly maxBytes?: number;
  /** For work that nobody waits for. */
  readonly lowPriority?: boolean;
}

export interface GitExecResult {
  /** Null when it didn't end by itself. */
  readonly code: number | null;
  readonly stdout: string;
  /** Its end. */
  readonly stderr: string;
  readonly timedOut: boolean;
  readonly truncated: boolean;
  /** There is no git. */
  readonly missing: boolean;
}

const STDERR_TAIL_MAX = 16 * 1024;
/** So long its output may still come, when somebody that it has started holds it open. */
const CLOSE_AFTER_EXIT_MS = 2000;

const firstArguments = [
  '-c',
  `core.hooksPath=${devNull}`,
  '-c',
  'core.fsmonitor=false',
  '-c',
  'protocol.ext.allow=never',
];
/** Whoever starts the application from a hook of git gives it these: they would lead to another repository. */
const placeVariables = /^GIT_(?:DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|OBJECT_DIRECTORY|PREFIX|CONFIG_PARAMETERS)$/i;

function gitEnvironment(env: Readonly<Environment>): Environment {
  const kept = Object.entries(env).filter(([name]) => !placeVariables.test(name));
  return {
    GIT_SSH_COMMAND: 'ssh -o BatchMode=yes',
    ...Object.fromEntries(kept),
    LC_ALL: 'C',
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    SSH_ASKPASS: '',
    GCM_INTERACTIVE: 'never',
  };
}

let live = 0;
/** How many of our own are running. */
export const liveGitProcesses = (): number => live;

/** For those who talk with it; `execGit` runs it to its end. */
export function spawnGit(
  args: readonly string[],
  {
    cwd,
    env = process.env,
    gitPath = 'git',
    stdio = ['ignore', 'pipe', 'pipe'],
  }: GitOptions & { readonly stdio?: StdioOptions } = {},
): ChildProcess {
  const child = launchManaged(gitPath, [...firstArguments, ...args], { cwd, env: gitEnvironment(env), stdio });
  live += 1;
  let isOver = false;
  const end = () => {
    if (!isOver) live -= 1;
    isOver = true;
  };
  child.once('exit', end).once('error', end);
  return child;
}

export function execGit(args: readonly string[], options: GitRunOptions = {}): Promise<GitExecResult> {
  const { timeoutMs, maxBytes = Number.POSITIVE_INFINITY, lowPriority = false } = options;
  const { promise, resolve } = Promise.withResolvers<GitExecResult>();
  const chunks: Buffer[] = [];
  let size = 0;
  let stderr = '';
  let truncated = false;
  const timers: NodeJS.Timeout[] = [];
  const settle = (result: Partial<GitExecResult>) => {
    for (const timer of timers) clearTimeout(timer);
    const stdout = Buffer.concat(chunks).toString('utf8');
    resolve({ code: null, stdout, stderr, timedOut: false, truncated, missing: false, ...result });
  };
  const fail = ({ code, message }: NodeJS.ErrnoException) =>
    settle({ stdout: '', stderr: message, missing: code === 'ENOENT' });

  let child: ChildProcess;
  try {
    child = spawnGit(args, options);
  } catch (error) {
    fail(error as Error);
    return promise;
  }
  if (lowPriority && child.pid !== undefined) lowerPriority(child.pid);
  if (timeoutMs !== undefined) {
    const stop = () => {
      settle({ timedOut: true });
      void endTree(child);
    };
    timers.push(setTimeout(stop, timeoutMs).unref());
  }
  child.stdout?.on('data', (chunk: Buffer) => {
    if (truncated) return;
    truncated = size + chunk.length > maxBytes;
    chunks.push(truncated ? chunk.subarray(0, maxBytes - size) : chunk);
    size += chunk.length;
    if (truncated) void endTree(child);
  });
  const decode = createChunkDecoder(true);
  child.stderr?.on('data', (chunk: Buffer) => {
    stderr = (stderr + decode(chunk)).slice(-STDERR_TAIL_MAX);
  });
  child.on('error', fail);
  child.on('close', (code) => settle({ code }));
  child.on('exit', (code) => timers.push(setTimeout(() => settle({ code }), CLOSE_AFTER_EXIT_MS).unref()));
  return promise;
}

function lowerPriority(pid: number): void {
  try {
    setPriority(pid, system.priority.PRIORITY_LOW);
  } catch {
    // Then it runs like everybody else.
  }
}
