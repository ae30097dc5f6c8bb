// A browser of the agent's own for Windows, where runtimes may come without one: the agent uses the application's browser, and
// the separate one is downloaded when something needs it, by the driver inside the runtime.

import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record, text } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { t } from '../../../base/texts/translate.ts';
import { browserFolders, browsersInstalled } from './browserFiles.ts';
import { agentFolder } from './fingerprint.ts';
import { BROWSER_ON_DEMAND, readRelease } from './release.ts';

const INSTALL_MS = 600_000;
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
const MAX_ERROR_CHARS = 2000;
const PROGRAMS = [
  ['chrome-win64', 'chrome.exe'],
  ['chrome-win', 'chrome.exe'],
] as const;

type Run = (
  program: string,
  args: readonly string[],
  options: { readonly env: Environment; readonly signal: AbortSignal; readonly timeout: number },
) => Promise<unknown>;

const runHidden: Run = (program, args, options) =>
  promisify(execFile)(program, [...args], { ...options, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true });

export interface BrowserRuntimeOptions {
  /** The folder of the runtime. */
  readonly resources: string;
  /** Where browsers are kept. */
  readonly cache: string;
  readonly env?: Readonly<Environment>;
  readonly run?: Run;
}

export class OptionalBrowserRuntime {
  readonly #options: Required<BrowserRuntimeOptions>;
  readonly #driver: string;
  readonly #life = new AbortController();
  #installing: Promise<string> | undefined;

  constructor(options: BrowserRuntimeOptions) {
    this.#options = { env: process.env, run: runHidden, ...options };
    this.#driver = join(options.resources, agentFolder('win32-x64'), '_internal', 'playwright', 'driver');
  }

  /** Whether this runtime came without a browser. */
  static enabled(resources: string): boolean {
    try {
      return readRelease(resources).browserMode === BROWSER_ON_DEMAND;
    } catch {
      return false; // there is no such runtime
    }
  }

  /** The mark tells the agent that browsers may be put here. */
  configure(): void {
    const { cache } = this.#options;
    mkdirSync(cache, { recursive: true });
    writeFileSync(join(cache, '.quorvane-on-demand'), 'Microsoft Playwright Chromium; original vendor files\n');
  }

  /** The browser's program; nothing until it is installed. */
  ready(): string | undefined {
    const { cache } = this.#options;
    try {
      if (!browsersInstalled(this.#driver, cache)) return undefined;
      const [chromium = ''] = browserFolders(this.#driver, cache) ?? [];
      return PROGRAMS.map((program) => join(chromium, ...program)).find((path) => existsSync(path));
    } catch {
      return undefined; // the driver is missing, too
    }
  }

  /** Installs it first when it isn't there. */
  ensure(): Promise<string> {
    this.#installing ??= this.#install().finally(() => {
      this.#installing = undefined;
    });
    return this.#installing;
  }

  stop(): void {
    this.#life.abort();
  }

  async #install(): Promise<string> {
    const { cache, env, run } = this.#options;
    const { signal } = this.#life;
    signal.throwIfAborted();
    const known = this.ready();
    if (known) return known;
    if (env.QUORVANE_OFFLINE === '1' || env.QUORVANE_DISABLE_LAZY_INSTALLS === '1') {
      throw new Error(t('独立浏览器尚未下载，当前策略不允许在线安装；请使用内置浏览器'));
    }
    // From the official source, whatever this computer uses for others.
    const { PLAYWRIGHT_DOWNLOAD_HOST: _, PLAYWRIGHT_CHROMIUM_DOWNLOAD_HOST: __, ...kept } = env;
    const own = { ...kept, PLAYWRIGHT_BROWSERS_PATH: cache, PLAYWRIGHT_SKIP_BROWSER_GC: '1' };
    try {
      const args = [join(this.#driver, 'package', 'cli.js'), 'install', 'chromium'];
      await run(join(this.#driver, 'node.exe'), args, { env: own, signal, timeout: INSTALL_MS });
    } catch (error) {
      const { stderr, stdout } = record(error as object);
      const said = (text(stderr) || text(stdout) || messageOf(error)).slice(-MAX_ERROR_CHARS);
      throw new Error(`${t('独立浏览器下载或安装失败，请检查网络和安全软件记录后重试')}: ${said}`);
    }
    const installed = this.ready();
    if (!installed) throw new Error(t('独立浏览器安装不完整，请重试'));
    return installed;
  }
}
