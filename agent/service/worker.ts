// A process of the service that works for one session, from before anybody needs it until the session is closed. All that it
// says during a turn goes into the turn's stream.

import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { jsonIn, type Loose, record, text } from '../../src/base/loose.ts';
import { readRegisteredBackgroundPids } from '../../src/base/processes/backgroundPids.ts';
import { endWithUs, launchManaged } from '../../src/base/processes/managed.ts';
import { endTree, hasExited, waitExit } from '../../src/base/processes/tree.ts';
import { linesOf } from '../chat/lines.ts';
import { type DesktopFrame, ENVIRONMENT, type TurnFrame, type WorkerStart } from '../contract.ts';
import { Refusal } from './refusal.ts';
import { TurnStream } from './turnStream.ts';

const KEPT_ERROR_OUTPUT = 4096;
/** For a last word to the session's history. */
const END_MS = 3000;

/** It gets nothing of the service's own doors and keys, nor does what it starts. */
function environment(): NodeJS.ProcessEnv {
  const { [ENVIRONMENT.serviceToken]: _, ...others } = process.env;
  return others;
}

export class Worker {
  readonly #home: string;
  readonly #process: ChildProcess;
  readonly #ready = Promise.withResolvers<Loose>();
  /** What the agent asks the person, and nobody has answered yet. */
  readonly #questions = new Set<string>();
  #errorOutput = '';
  #isWarm = false;
  #turn: TurnStream | undefined;

  constructor(home: string) {
    this.#home = home;
    this.#process = launchManaged(process.execPath, [process.argv[1] ?? '', '--__worker'], {
      env: environment(),
      stdio: 'pipe',
      protect: () => readRegisteredBackgroundPids(home),
    });
    // Not even one that hangs outlives the service.
    const letGo = endWithUs(this.#process);
    const { stdin, stdout, stderr } = this.#process;
    // Nobody may wait for it yet.
    this.#ready.promise.catch(() => {});
    stdin?.on('error', () => {});
    stderr?.setEncoding('utf8').on('data', (piece: string) => {
      this.#errorOutput = (this.#errorOutput + piece).slice(-KEPT_ERROR_OUTPUT);
    });
    if (stdout) void this.#listen(stdout);
    this.#process.on('error', (error) => this.#ended(null, null, error.message));
    this.#process.on('exit', (code, signal) => {
      letGo();
      this.#killTree();
      // Its last words may still be on their way.
      setImmediate(() => this.#ended(code, signal));
    });
  }

  get isAlive(): boolean {
    return this.#process.pid !== undefined && !hasExited(this.#process);
  }

  /** It has loaded all that a turn needs. */
  get isWarm(): boolean {
    return this.#isWarm && this.isAlive;
  }

  /** The running turn, or the last one. */
  get turn(): TurnStream | undefined {
    return this.#turn;
  }

  get isAtWork(): boolean {
    return this.#turn?.isOver === false;
  }

  /** Gives the agent's "ready". */
  start(start: WorkerStart): Promise<Loose> {
    this.#write(start);
    return this.#ready.promise;
  }

  begin(frame: TurnFrame): TurnStream {
    if (this.isAtWork && !this.#turn?.isAnswered) throw new Refusal(409, 'busy', 'A turn is running');
    if (this.isAtWork) {
      // The person goes before the agent's own plans.
      this.tell({ type: 'cancel' });
      this.#turn?.end();
    }
    this.#questions.clear();
    const { turn_id = randomUUID() } = frame;
    this.#turn = new TurnStream(turn_id);
    this.tell({ ...frame, turn_id });
    return this.#turn;
  }

  tell(frame: DesktopFrame): void {
    this.#write(frame);
  }

  /** Passes the person's answer on, if the agent has asked. */
  answer(requestId: string, frame: DesktopFrame): boolean {
    if (!this.#questions.delete(requestId)) return false;
    this.tell(frame);
    return true;
  }

  /** Cuts a running turn off: another worker may go on with it. */
  async end(limitMs = END_MS): Promise<void> {
    if (!this.isAlive) return;
    if (this.isAtWork) this.#turn?.end();
    this.tell({ type: 'close' });
    this.#process.stdin?.end();
    if (!(await waitExit(this.#process, limitMs))) await this.#killTree();
  }

  kill(): Promise<void> {
    return this.#killTree();
  }

  #killTree(): Promise<void> {
    return endTree(this.#process, { protect: () => readRegisteredBackgroundPids(this.#home) });
  }

  #write(line: object): void {
    this.#process.stdin?.write(`${JSON.stringify(line)}\n`);
  }

  async #listen(output: NonNullable<ChildProcess['stdout']>): Promise<void> {
    for await (const line of linesOf(output)) this.#take(record(jsonIn(line)));
  }

  #take(frame: Loose): void {
    const { type, request_id } = frame;
    if (type === 'idle') this.#isWarm = true;
    if (type === 'ready') this.#ready.resolve(frame);
    if (type === 'clarifyRequest' || type === 'elicitationRequest') this.#questions.add(text(request_id));
    if (!this.isAtWork || typeof type !== 'string') return;
    this.#turn?.take(frame);
  }

  #ended(code: number | null, signal: NodeJS.Signals | null, reason = this.#errorOutput): void {
    this.#ready.reject(new Refusal(500, 'worker_failed', reason.trim() || 'The agent did not start'));
    if (!this.isAtWork) return;
    this.#turn?.take({ type: 'agentExit', code, signal, error_output: reason });
    this.#turn?.end();
  }
}
