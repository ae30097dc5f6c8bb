// Sees to it that the application has an agent runtime: at the start one is installed if it is missing, damaged or old ones are
// replaced in the background for the next start, and repair can have it installed anew. Only builds that name a feed can do so;
// the others come with their runtime.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { classifyEngineStartFailure } from '../../../base/errors/engineStart.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import {
  codeManifest,
  codeVersion,
  type Installation,
  runtimeFolders,
  runtimeResourcesPath,
} from '../../../base/places/resources.ts';
import type { RuntimeInstallState } from '../../../bridge/requests/runtimeBoot.ts';
import { activeRuntime, namedDirectory } from './activation.ts';
import { runtimeEntrypoints } from './fingerprint.ts';
import { CdnRuntime } from './installer.ts';
import { migrateLegacyRuntimeRoot } from './oldFolder.ts';
import { knownIssues, type RuntimeIssue, verifyRuntime } from './verification.ts';

const RETRY_DELAYS_MS = [5000, 15_000, 45_000, 120_000];
/** Repair waits for a network by itself, and lets another engine work meanwhile. */
const REPAIR_ATTEMPTS = 2;
const READY: RuntimeInstallState = { status: 'ready', bytesDownloaded: 0, totalBytes: 0, percent: 100 };

export interface RuntimeBoot {
  canReinstall(): boolean;
  /** Gives the folder of the fresh runtime. */
  reinstallForRepair(options: {
    readonly signal: AbortSignal;
    readonly onProgress: (state: RuntimeInstallState) => void;
  }): Promise<string>;
  /** Ends a countdown, or begins anew after a failure. False when neither can be. */
  retryNow(): boolean;
  /** Nobody wants to wait for the installation any longer. */
  cancel(): void;
  state(): RuntimeInstallState;
  /** What doesn't work of the runtime in force. */
  issues(): readonly RuntimeIssue[];
}

export interface RuntimeBootOptions {
  readonly installation: Installation;
  readonly log: Log;
  readonly onState: (state: RuntimeInstallState) => void;
  readonly platform?: string;
  readonly retryDelaysMs?: readonly number[];
  readonly verify?: typeof verifyRuntime;
}

type Found = 'sound' | 'damaged' | 'missing';

export class RuntimeProvisioning implements RuntimeBoot {
  readonly #options: Required<RuntimeBootOptions>;
  readonly #installer: CdnRuntime | undefined;
  readonly #root: string;
  readonly #buildVersion: string;
  #state = READY;
  #issues: readonly RuntimeIssue[] = [];
  /** After a failure: whether the person wants another attempt. */
  #decision: PromiseWithResolvers<boolean> | undefined;
  /** People go on without it. */
  #isUnwanted = false;
  readonly #closing = new AbortController();
  #onRepair: ((state: RuntimeInstallState) => void) | undefined;

  constructor(options: RuntimeBootOptions) {
    const platform = `${process.platform}-${process.arch}`;
    this.#options = { platform, retryDelaysMs: RETRY_DELAYS_MS, verify: verifyRuntime, ...options };
    const { installation, log, retryDelaysMs } = this.#options;
    const { manifestUrl, runtimeVersion } = readFeedFile(installation);
    const { own, older } = runtimeFolders(installation.userDataDir);
    this.#buildVersion = runtimeVersion;
    this.#root = manifestUrl ? migrateLegacyRuntimeRoot(older, own, log) : own;
    if (!manifestUrl) return;
    this.#installer = new CdnRuntime({
      ...{ manifestUrl, platform: this.#options.platform, retryDelaysMs, log },
      root: this.#root,
      appVersion: codeVersion(installation),
      buildVersion: runtimeVersion || undefined,
      // A cloud on this computer can't have a certificate.
      allowLocalHttp: manifestUrl.startsWith('http:'),
      progress: (state) => this.#show(state),
      verify: async (directory, signal, onStage, archiveVerified) => {
        await this.#verify(directory, signal, archiveVerified, onStage);
      },
    });
  }

  /** Ends when the application can go on starting. `onInstall` is called first when that takes a while. */
  async start(onInstall: () => Promise<void>): Promise<void> {
    const installer = this.#installer;
    if (!installer) return;
    const found = this.#lookAtRuntime();
    if (found === 'sound') return;
    this.#options.log.warn('runtime', '智能体运行时需要安装', { found });
    await onInstall();
    for (let isWanted = !this.#isUnwanted; isWanted; ) {
      try {
        await installer.ensure({ force: found === 'damaged' });
        isWanted = false;
      } catch {
        // The state says why.
        if (this.#isUnwanted) break;
        this.#decision = Promise.withResolvers();
        isWanted = await this.#decision.promise;
        this.#decision = undefined;
      }
    }
    this.#show(READY);
  }

  /**
   * In the background: looks closely at the runtime in force, and fetches the one that a new version of the application
   * brings. What was installed is there at the next start.
   */
  async lookAfter(): Promise<void> {
    const active = activeRuntime(this.#root, this.#options.platform);
    if (!this.#installer || !active) return;
    const isDamaged = !(await this.#works(join(this.#root, active.directory)));
    const isOld = this.#buildVersion !== '' && active.installed.version !== this.#buildVersion;
    if (!isDamaged && !isOld) {
      await this.#installer.tidy();
      return;
    }
    await this.#installer.ensure({ force: isDamaged }).catch(() => {}); // the next start tries again
    this.#show(READY);
  }

  canReinstall(): boolean {
    return this.#installer !== undefined;
  }

  async reinstallForRepair({ signal, onProgress }: Parameters<RuntimeBoot['reinstallForRepair']>[0]): Promise<string> {
    const installer = this.#installer;
    if (!installer) throw new Error('This build has no feed of runtimes');
    signal.throwIfAborted();
    const cancel = () => installer.cancel();
    signal.addEventListener('abort', cancel);
    this.#onRepair = onProgress;
    try {
      return await installer.ensure({ force: true, attempts: REPAIR_ATTEMPTS });
    } finally {
      this.#onRepair = undefined;
      signal.removeEventListener('abort', cancel);
      this.#show(READY);
    }
  }

  retryNow(): boolean {
    this.#decision?.resolve(true);
    return this.#decision !== undefined || this.#installer?.retryNow() === true;
  }

  cancel(): void {
    this.#isUnwanted = true;
    this.#decision?.resolve(false);
    this.#installer?.cancel();
  }

  stop(): void {
    this.#closing.abort();
    this.cancel();
  }

  state(): RuntimeInstallState {
    return this.#state;
  }

  issues(): readonly RuntimeIssue[] {
    return this.#issues;
  }

  /** Only at what is there: reading all of it would keep people waiting at each start. */
  #lookAtRuntime(): Found {
    const { installation, platform } = this.#options;
    const inUse = runtimeResourcesPath(installation);
    const isWhole = runtimeEntrypoints(platform).every((path) => existsSync(join(inUse, path)));
    if (isWhole && inUse === installation.resourcesDir) return 'sound';
    this.#issues = knownIssues(inUse);
    if (isWhole && activeRuntime(this.#root, platform)) return 'sound';
    return namedDirectory(this.#root) ? 'damaged' : 'missing';
  }

  async #works(directory: string): Promise<boolean> {
    try {
      await this.#verify(directory, this.#closing.signal, false);
      return true;
    } catch (error) {
      this.#options.log.warn('runtime', '已安装的运行时未通过检查', { error: messageOf(error) });
      // Another copy would be kept from starting, too.
      return this.#closing.signal.aborted || classifyEngineStartFailure(error)?.cause === 'blocked';
    }
  }

  async #verify(
    directory: string,
    signal: AbortSignal,
    archiveVerified: boolean,
    onProgress?: (detail: string, percent: number) => void,
  ): Promise<void> {
    const { installation, log, platform, verify } = this.#options;
    const asked = { signal, platform, archiveVerified, log, appVersion: codeVersion(installation) };
    const { issues } = await verify(directory, { ...asked, ...(onProgress && { onProgress }) });
    this.#issues = issues;
  }

  #show(state: RuntimeInstallState): void {
    this.#state = state;
    this.#onRepair?.(state);
    this.#options.onState(state);
  }
}

function readFeedFile(installation: Installation) {
  const { manifestUrl, runtimeVersion } = codeManifest(installation, 'runtime-feed.json');
  // A development run has the agent from its own sources.
  return { manifestUrl: installation.isPackagedApp ? text(manifestUrl) : '', runtimeVersion: text(runtimeVersion) };
}
