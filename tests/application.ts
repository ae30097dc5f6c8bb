// Starts the real application for a test: without a display, with its own local cloud and its own folder for all that it
// keeps. A relaunch that the application asks for is followed. When it has stopped, nothing that it started runs any more.

import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { cloudVariables } from '../cloud/addresses.ts';
import { type CloudOptions, startCloud } from '../cloud/server.ts';
import type { TestAnswer, TestRequest, TestWish } from '../src/app/testChannel.ts';
import { readRegisteredBackgroundPids } from '../src/base/processes/backgroundPids.ts';
import { collectDescendants, createProcTreeSys, killTreeSync } from '../src/base/processes/tree.ts';
import { enumerateAppHomes } from '../src/core/runtime/appHomes.ts';
import { type KeptWindow, startWithWindow, windowKeptBy } from '../src/host/browser/handover.ts';
import { CloudControl } from './cloudControl.ts';
import { type Page, pageOver } from './page.ts';
import { PATIENCE_MS, until } from './until.ts';

const MAX_SHOWN_OUTPUT = 5000;
/** Whoever runs tests builds it first. */
const ownProgram = join(dirname(import.meta.dirname), 'dist', 'app', 'start.cjs');

export interface ApplicationOptions {
  /** By default a new one, which goes when the application stops. */
  readonly folder?: string | undefined;
  readonly cloud?: Pick<CloudOptions, 'pace' | 'upstream' | 'control'>;
  /** A cloud that runs already; by default the application gets its own. */
  readonly cloudUrl?: string | undefined;
  /** The file to run, of another installation than this one. */
  readonly program?: string;
}

export interface Application {
  readonly page: Page;
  readonly cloud: CloudControl;
  /** Holds all that the application and its cloud keep. */
  readonly folder: string;
  /** The main process of the moment. */
  pid(): number;
  /** What the main process has in use, in megabytes. */
  memory(): Promise<number>;
  /** All processes of the application, each with its command line and variables. */
  processes(): readonly RunningProcess[];
  /** Quits, if it still runs, and starts again with the same data. */
  restart(): Promise<void>;
  stop(): Promise<void>;
}

export interface RunningProcess {
  readonly pid: number;
  readonly description: string;
}

export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const { folder = mkdtempSync(join(tmpdir(), 'quorvane-')), cloudUrl, program = ownProgram } = options;
  const isOurs = options.folder === undefined;
  const home = join(folder, 'home');
  mkdirSync(home, { recursive: true });
  const ownCloud = cloudUrl
    ? undefined
    : await startCloud({ control: true, ...options.cloud, folder: join(folder, 'cloud'), port: 0 });
  const cloud = new CloudControl(cloudUrl ?? ownCloud?.url ?? '');
  const variables = {
    ...process.env,
    HOME: home,
    QUORVANE_BROWSER: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
    QUORVANE_USER_DATA_DIR: join(folder, 'data'),
    ...cloudVariables(cloud.url),
    QUORVANE_HOT_UPDATE_FEED: `${cloud.url}/v2/hot/hot-manifest.json`,
    QUORVANE_TEST_CHANNEL: '1',
  };

  let running: Running;
  const start = (args: readonly string[] = ['--headless'], kept?: KeptWindow) => {
    running = new Running([program, ...args], variables, start, kept);
    return running.ready;
  };
  const processes = () => processesWith(`=${folder}/`);
  /** What employees started to go on, with all that this started. */
  const background = () => {
    const rows = createProcTreeSys().listProcs();
    const pids = enumerateAppHomes(join(folder, 'data')).agentHomes.flatMap(readRegisteredBackgroundPids);
    return pids.flatMap((pid) => [pid, ...collectDescendants(rows, pid)]);
  };
  const quit = async () => {
    // One that was about to start again has begun another process by then.
    for (let stopped: Running | undefined; stopped !== running; ) {
      stopped = running;
      await stopped.stop();
    }
    const left = () => {
      const spared = background();
      return processes().filter(({ pid }) => !spared.includes(pid));
    };
    await until(
      () => left().length === 0,
      async () => `Still running: ${left().map(({ pid, description }) => `\n${pid} ${description.slice(0, 200)}`)}`,
    );
  };
  await start().catch(async (error) => {
    await ownCloud?.close();
    throw error;
  });
  return {
    page: pageOver((wish) => running.ask(wish)),
    cloud,
    folder,
    pid: () => running.pid,
    memory: async () => Number(await running.ask('memory')) / 2 ** 20,
    processes,
    restart: async () => {
      await quit();
      await start();
    },
    stop: async () => {
      await quit().finally(() => ownCloud?.close());
      for (const { pid } of processes()) killTreeSync(pid, 'SIGKILL');
      if (isOurs) rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

/** Those that have this text in their command line or their variables. */
function processesWith(text: string): RunningProcess[] {
  const lines = execFileSync('ps', ['axeww', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: 2 ** 28 }).split('\n');
  return lines
    .filter((line) => line.includes(text))
    .map((line) => ({ pid: Number.parseInt(line, 10), description: line.replace(/^\s*\d+\s/, '') }));
}

/** One main process. */
class Running {
  readonly ready: Promise<void>;
  readonly #child: ChildProcess;
  readonly #ended: Promise<unknown>;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #output = '';
  #lastId = 0;

  constructor(
    args: readonly string[],
    env: NodeJS.ProcessEnv,
    startAgain: (args: readonly string[], kept: KeptWindow | undefined) => Promise<void>,
    kept: KeptWindow | undefined,
  ) {
    const child = startWithWindow(kept, ['ignore', 'pipe', 'pipe', 'ipc'], (stdio, added) =>
      spawn(process.execPath, [...args], { env: { ...env, ...added }, stdio: [...stdio] }),
    );
    const keptWindow = windowKeptBy(child);
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.#output = (this.#output + text).slice(-MAX_SHOWN_OUTPUT);
      });
    }
    const ready = Promise.withResolvers<void>();
    const tooLate = setTimeout(() => ready.reject(this.#failure('is not ready')), PATIENCE_MS);
    let relaunchWith: readonly string[] | undefined;
    child.on('message', (message: { ready?: true; relaunch?: string[] } & Partial<TestAnswer>) => {
      if (message.ready) ready.resolve();
      if (message.relaunch) relaunchWith = message.relaunch;
      if (message.id !== undefined) this.#answered(message as TestAnswer);
    });
    this.#ended = once(child, 'exit').then(() => {
      const failure = this.#failure('has ended');
      for (const { reject } of this.#waiting.values()) reject(failure);
      if (relaunchWith) ready.resolve(startAgain(relaunchWith, keptWindow()));
      else ready.reject(failure);
    });
    this.ready = ready.promise.finally(() => clearTimeout(tooLate));
    this.ready.catch(() => {}); // whoever waits for it hears of it
    this.#child = child;
  }

  get pid(): number {
    return this.#child.pid ?? 0;
  }

  async ask(wish: TestWish): Promise<unknown> {
    await this.ready;
    const answer = Promise.withResolvers<unknown>();
    const request: TestRequest = { id: ++this.#lastId, wish };
    this.#waiting.set(request.id, answer);
    this.#child.send(request, (error) => error && answer.reject(error));
    return answer.promise;
  }

  async stop(): Promise<void> {
    this.#child.kill('SIGTERM');
    await this.#ended;
  }

  #answered({ id, value, error }: TestAnswer): void {
    const asked = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error === undefined) asked?.resolve(value);
    else asked?.reject(new Error(error));
  }

  #failure(what: string): Error {
    return new Error(`The application ${what}. It said last:\n${this.#output}`);
  }
}
