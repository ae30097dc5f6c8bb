// Starts the real application for a test: without a display, with its own local cloud and its own data. The test sees
// the main window's page as a person would and acts in it. A relaunch that the application asks for is followed.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { layOutAgent } from '../agent/layout.ts';
import { type Cloud, startCloud } from '../cloud/server.ts';
import type { TestAnswer, TestRequest } from '../src/app/testChannel.ts';

const PATIENCE_MS = 30_000;
const LOOK_EVERY_MS = 20;
const MAX_SHOWN_OUTPUT = 5000;

export interface ApplicationOptions {
  /** A new one by default. */
  readonly folder?: string;
  readonly env?: Readonly<Record<string, string>>;
  readonly args?: readonly string[];
}

export interface Application {
  readonly page: Page;
  readonly cloud: Cloud;
  /** Holds all that the application and its cloud keep. */
  readonly folder: string;
  /** The main process of the moment. */
  pid(): number;
  /** Quits and starts again with the same data. */
  restart(): Promise<void>;
  stop(): Promise<void>;
}

export interface Page {
  /** Runs a script in the page; gives its value, awaited. */
  run<T>(script: string): Promise<T>;
  /** Waits until the script gives something true; gives that. */
  until<T>(script: string): Promise<T>;
  /** Clicks an element as soon as it can be seen. */
  click(selector: string): Promise<void>;
  /** Replaces what stands in a field, as soon as that can be seen. */
  type(selector: string, text: string): Promise<void>;
  /** A PNG of the window. */
  picture(): Promise<Buffer>;
}

export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const { folder = mkdtempSync(join(tmpdir(), 'quorvane-')), env, args = [] } = options;
  const home = join(folder, 'home');
  mkdirSync(home, { recursive: true });
  layOutAgent();
  const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0 });
  const variables = {
    ...process.env,
    HOME: home,
    QUORVANE_BROWSER: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
    QUORVANE_USER_DATA_DIR: join(folder, 'data'),
    QUORVANE_CLOUD_URL: cloud.url,
    QUORVANE_TEST_CHANNEL: '1',
    ...env,
  };

  let running: Running;
  const start = (withArgs: readonly string[]) => {
    running = new Running(withArgs, variables, start);
    return running.ready;
  };
  const stop = () => running.stop();
  await start(['--headless', ...args]).catch(async (error) => {
    await cloud.close();
    throw error;
  });
  return {
    page: pageOf((script) => running.ask(script)),
    cloud,
    folder,
    pid: () => running.pid,
    restart: async () => {
      await stop();
      await start(['--headless', ...args]);
    },
    stop: async () => {
      await stop();
      await cloud.close();
    },
  };
}

/** One process of the application. */
class Running {
  readonly ready: Promise<void>;
  readonly #child: ChildProcess;
  readonly #ended: Promise<unknown>;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #output = '';
  #lastId = 0;

  constructor(args: readonly string[], env: NodeJS.ProcessEnv, startAgain: (args: readonly string[]) => void) {
    const loader = join(dirname(import.meta.dirname), 'src', 'app', 'boot', 'loader.ts');
    const child = spawn(process.execPath, [loader, ...args], { env, stdio: ['ignore', 'pipe', 'pipe', 'ipc'] });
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
      clearTimeout(tooLate);
      const failure = this.#failure('has ended');
      ready.reject(failure);
      for (const { reject } of this.#waiting.values()) reject(failure);
      if (relaunchWith) startAgain(relaunchWith);
    });
    this.ready = ready.promise.finally(() => clearTimeout(tooLate));
    this.ready.catch(() => {}); // whoever waits for it hears of it
    this.#child = child;
  }

  get pid(): number {
    return this.#child.pid ?? 0;
  }

  async ask(script?: string): Promise<unknown> {
    await this.ready;
    const answer = Promise.withResolvers<unknown>();
    const request: TestRequest = { id: ++this.#lastId, ...(script !== undefined && { script }) };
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

function pageOf(ask: (script?: string) => Promise<unknown>): Page {
  const run = <T>(script: string) => ask(script) as Promise<T>;

  async function until<T>(script: string): Promise<T> {
    const deadline = performance.now() + PATIENCE_MS;
    let last: unknown;
    while (performance.now() < deadline) {
      // The page may be loading, or the application starting again.
      last = await run<T>(script).catch((error) => error);
      if (last && !(last instanceof Error)) return last as T;
      await wait(LOOK_EVERY_MS);
    }
    const seen = await run<string>('document.body.innerText').catch(String);
    throw new Error(`Waited in vain for ${script}\nLast answer: ${last}\nThe page shows: ${seen}`);
  }

  const visible = (selector: string) => `(() => {
    const found = document.querySelector(${JSON.stringify(selector)});
    return found?.checkVisibility() && !found.disabled ? found : undefined;
  })()`;
  const act = async (selector: string, action: string) => {
    await until(`(() => { const element = ${visible(selector)}; if (element) { ${action} } return !!element; })()`);
  };
  return {
    run,
    until,
    click: (selector) => act(selector, 'element.click();'),
    type: (selector, text) => {
      const replaced = `element.select?.(); document.execCommand('insertText', false, ${JSON.stringify(text)});`;
      return act(selector, `element.focus(); ${replaced}`);
    },
    picture: async () => Buffer.from(String(await ask()), 'base64'),
  };
}
