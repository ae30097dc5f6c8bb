// Runs the agent as the desktop does: its own process, one JSON line a frame.

import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import type { Loose } from '../../src/base/loose.ts';
import { joinCode } from '../../tools/joinedCode.ts';
import { linesOf } from '../chat/lines.ts';

/** The code as people run it. */
const program = await joinCode('agent');
/** Only what never comes takes so long. */
const LONGEST_WAIT_MS = 300_000;

export interface AgentOptions {
  readonly home?: string;
  readonly folder?: string;
  readonly sessionId?: string;
  readonly address?: string;
  readonly args?: readonly string[];
  readonly environment?: NodeJS.ProcessEnv;
  /** Allows whatever the agent asks for, as the desktop does when it needn't ask a person. */
  readonly allowsAll?: boolean;
}

export const emptyFolder = (): string => mkdtempSync(join(tmpdir(), 'agent-'));

export class AgentProcess implements AsyncDisposable {
  readonly child: ChildProcessWithoutNullStreams;
  readonly home: string;
  readonly folder: string;
  /** Every line so far; a line that is no frame would have failed the test. */
  readonly frames: Loose[] = [];
  errors = '';
  #next = 0;
  #wake = () => {};
  /** All that it has said was read. */
  #isOver = false;

  constructor(options: AgentOptions = {}) {
    const { home, folder, sessionId = 's1', address = '', args = [], environment = {}, allowsAll = false } = options;
    this.home = home ?? emptyFolder();
    this.folder = folder ?? emptyFolder();
    const model = ['--brain-model', 'test-model', '--brain-provider', 'custom', '--brain-base-url', address];
    const command = [program, 'chat', '--stream-json', '--session-id', sessionId, '--protocol-version', '1'];
    this.child = spawn(process.execPath, [...command, ...model, '--brain-api-key-env', 'TEST_KEY', ...args], {
      cwd: this.folder,
      env: { ...process.env, QUORVANE_HOME: this.home, TEST_KEY: 'key-1234567890', ...environment },
    });
    this.child.stderr.setEncoding('utf8').on('data', (text) => {
      this.errors += text;
    });
    this.#listen(this.child.stdout, allowsAll);
  }

  async #listen(output: Readable, allowsAll: boolean): Promise<void> {
    for await (const line of linesOf(output)) {
      const frame: Loose = JSON.parse(line);
      this.frames.push(frame);
      this.#wake();
      if (allowsAll && frame.type === 'permissionRequest') {
        this.send({ type: 'control_response', request_id: frame.request_id, behavior: 'allow' });
      }
    }
    this.#isOver = true;
    this.#wake();
  }

  send(frame: Loose): void {
    this.child.stdin.write(`${JSON.stringify(frame)}\n`);
  }

  /** The next frame of this type; those before it are passed over. */
  async next(type: string): Promise<Loose> {
    const deadline = AbortSignal.timeout(LONGEST_WAIT_MS);
    for (;;) {
      const frame = this.frames[this.#next];
      if (frame) this.#next += 1;
      if (frame?.type === type) return frame;
      if (frame) continue;
      if (deadline.aborted || this.#isOver) {
        const seen = this.frames.map((shown) => JSON.stringify(shown)).join('\n');
        throw new Error(`No "${type}" came. Frames:\n${seen}\n${this.errors}`);
      }
      const { promise, resolve } = Promise.withResolvers<void>();
      this.#wake = resolve;
      deadline.addEventListener('abort', () => resolve());
      await promise;
    }
  }

  /** Sends a message and waits for the end of its turn. */
  async say(message: string, fields: Loose = {}): Promise<Loose> {
    this.send({ type: 'turn', message, ...fields });
    return this.next('complete');
  }

  textOf(turnId: unknown): string {
    const tokens = this.frames.filter((frame) => frame.type === 'token' && frame.turn_id === turnId);
    return tokens.map(({ text }) => text).join('');
  }

  async [Symbol.asyncDispose](): Promise<void> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) return;
    const ended = new Promise((resolve) => this.child.on('exit', resolve));
    this.child.stdin.end();
    await ended;
  }
}
