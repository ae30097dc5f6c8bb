// One process of the agent, from its start to its end. It gets ready or fails to, then frames go both ways. It reports its
// end once, and leaves nothing behind but what the agent registered to go on. Once released, it isn't heard any more.

import type { ChildProcess } from 'node:child_process';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { readRegisteredBackgroundPids } from '../../../base/processes/backgroundPids.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { hasExited, terminateChild, waitExit } from '../../../base/processes/tree.ts';
import type { AgentExit, EndLimits, ReleasedAgent } from '../agentLink.ts';
import { humanizeExit, humanizeSpawnError } from '../errorTexts.ts';
import { forceKillTree, startAgentProcess } from '../launch/agentProcess.ts';
import type { AgentLaunch } from '../launch/forms.ts';
import type { StartFailure } from '../launch/startHooks.ts';
import type { Frame } from '../protocol/frames.ts';
import { FrameReader, frameLine } from '../protocol/lines.ts';

const READY_MS = 60_000;
const KEPT_ERROR_OUTPUT = 4096;
/** Output that is still on its way when the process has ended. */
const LAST_OUTPUT_MS = 1000;
const SOURCE = 'quorvane-agent';

export interface AgentChildOptions {
  readonly launch: AgentLaunch;
  readonly args: readonly string[];
  readonly env: Readonly<Environment>;
  readonly workingDirectory?: string | undefined;
  readonly agentHome?: string | undefined;
  readonly log: Log;
  readonly onFrame: (frame: Frame) => void;
  /** For a process that had got ready. */
  readonly onExit: (exit: AgentExit) => void;
}

/** The process didn't get ready. */
export class StartError extends CodedError {
  readonly failure: StartFailure;

  constructor(failure: StartFailure) {
    super('AGENT_START_FAILED', failure.message);
    this.failure = failure;
  }
}

export class AgentChild implements ReleasedAgent {
  /** Gives the frame in which the agent declares what it can do. */
  readonly ready: Promise<Frame>;
  readonly #process: ChildProcess;
  readonly #options: AgentChildOptions;
  readonly #start = Promise.withResolvers<Frame>();
  readonly #readyTimer: NodeJS.Timeout;
  #errorOutput = '';
  #isReady = false;
  #isReleased = false;
  #hasEnded = false;

  /** Throws where there is no process to wait for. */
  constructor(options: AgentChildOptions) {
    const { log } = options;
    this.#options = options;
    this.#process = startProcess(options);
    this.ready = this.#start.promise;
    this.#readyTimer = setTimeout(() => this.#neverReady(), READY_MS);

    const { stdin, stdout, stderr } = this.#process;
    const reader = new FrameReader((frame) => this.#take(frame), log);
    stdout?.on('data', (chunk: Buffer) => reader.read(chunk));
    stderr?.setEncoding('utf8').on('data', (piece: string) => {
      this.#errorOutput = (this.#errorOutput + piece).slice(-KEPT_ERROR_OUTPUT);
    });
    // Whoever can't be written to is about to end, and its end is reported.
    stdin?.on('error', () => {});
    this.#process.on('error', (error) => this.#failed(error));
    this.#process.on('exit', (code, signal) => {
      this.kill();
      // A process that goes on may hold the output open for ever.
      setTimeout(() => this.#ended({ code, signal }), LAST_OUTPUT_MS).unref();
    });
    this.#process.on('close', (code, signal) => this.#ended({ code, signal }));
  }

  get isAlive(): boolean {
    return this.#process.pid !== undefined && !hasExited(this.#process);
  }

  get errorOutput(): string {
    return this.#errorOutput;
  }

  /** Whether the frame went out. */
  write(frame: Frame): boolean {
    const { stdin } = this.#process;
    try {
      if (stdin?.writable) {
        stdin.write(frameLine(frame));
        return true;
      }
    } catch {
      // The frame can't be told as JSON.
    }
    this.#options.log.warn(SOURCE, '[quorvane-agent] 帧写入失败', { type: frame.type });
    return false;
  }

  /** From now on nothing is heard of it. Whoever releases it also ends it. */
  release(): void {
    this.#isReleased = true;
  }

  /** Lets the agent finish by itself for a while, then asks the process to end, then kills it. */
  async close({ termMs, killMs }: EndLimits): Promise<void> {
    this.write({ type: 'close' });
    this.#process.stdin?.end();
    await this.outlast({ termMs, killMs });
  }

  /** For a process that is about to end: it gets no more time than this. */
  async outlast({ termMs, killMs }: EndLimits): Promise<void> {
    if (this.isAlive && !(await waitExit(this.#process, termMs))) await this.terminate(killMs - termMs);
  }

  async terminate(graceMs: number): Promise<void> {
    if (!this.isAlive) return;
    const protect = () => readRegisteredBackgroundPids(this.#options.agentHome);
    await terminateChild(this.#process, { graceMs, protect });
  }

  kill(): void {
    void forceKillTree(this.#process, this.#options.agentHome);
  }

  #take(frame: Frame): void {
    if (this.#isReleased) return;
    if (frame.type !== 'ready') {
      this.#options.onFrame(frame);
      return;
    }
    clearTimeout(this.#readyTimer);
    this.#isReady = true;
    this.#start.resolve(frame);
  }

  #neverReady(): void {
    this.#start.reject(new StartError({ stage: 'exit', message: humanizeExit(this.#errorOutput) }));
    this.kill();
  }

  #failed(error: Error): void {
    noteProcessError(this.#options.log, error);
    if (this.isAlive) return;
    clearTimeout(this.#readyTimer);
    this.#start.reject(spawnFailure(error));
  }

  #ended(exit: AgentExit): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    clearTimeout(this.#readyTimer);
    if (this.#isReleased) this.#start.reject(new Error('The process was given up'));
    else if (this.#isReady) this.#options.onExit(exit);
    else {
      const errorOutput = this.#errorOutput;
      this.#options.log.warn(SOURCE, '[quorvane-agent] 子进程退出', { ...exit, phase: 'pre_ready', errorOutput });
      this.#start.reject(new StartError({ stage: 'exit', message: humanizeExit(errorOutput) }));
    }
  }
}

/** Some refusals of the system are thrown at once, on Windows those for a blocked program. */
function startProcess({ launch, args, env, workingDirectory: cwd, agentHome, log }: AgentChildOptions): ChildProcess {
  try {
    return startAgentProcess(launch, args, { env, stdio: 'pipe', cwd, agentHome, log });
  } catch (error) {
    if (error instanceof CodedError) throw error;
    noteProcessError(log, error);
    throw spawnFailure(error);
  }
}

const noteProcessError = (log: Log, error: unknown) =>
  log.warn(SOURCE, '[quorvane-agent] process error', { code: record(error).code, message: messageOf(error) });

function spawnFailure(error: unknown): StartError {
  const sysCode = text(record(error).code);
  return new StartError({ stage: 'spawn', message: humanizeSpawnError(error), ...(sysCode && { sysCode }) });
}
