// Brings the runtime from the vendor's feed into the folder of runtimes: downloads what is missing, checks it, unpacks it
// beside the one in force, tries it, and only then puts it in force. One installation runs at a time. Whatever ends it, the
// next one goes on from what is there.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RuntimeInstallState } from '../../../bridge/requests/runtimeBoot.ts';
import {
  activeRuntime,
  cleanup,
  type InstalledRuntime,
  managedDirectory,
  namedDirectory,
  pointTo,
  previousDirectory,
} from './activation.ts';
import { bringRuntime, downloadsOf, dropRuntime } from './bringing.ts';
import { describeFailureCause, locally, RuntimeFailure, runtimeFailureKind, sentenceFor } from './failures.ts';
import { type FeedConnection, fetchFeed, type RuntimeEntry, resolveRuntimeVersion, validateEntry } from './feed.ts';
import { LAYOUT, readRelease } from './release.ts';

/**
 * The least gap between two stage reports; the one that completes a stage goes out regardless.
 */
const STAGE_REPORT_MS = 200;
const MOST_STAGE_PERCENT = 99.9;
const COUNTDOWN_STEP_MS = 1000;

const FIRST_STATE: RuntimeInstallState = { status: 'checking', bytesDownloaded: 0, totalBytes: 0, percent: 0 };

export interface CdnRuntimeOptions {
  readonly manifestUrl: string;
  /** The folder of runtimes. */
  readonly root: string;
  readonly platform: string;
  readonly appVersion: string;
  /** The runtime that this build was made with. */
  readonly buildVersion?: string | undefined;
  /** The waits before the attempts that follow a failure. */
  readonly retryDelaysMs?: readonly number[];
  readonly allowLocalHttp?: boolean;
  readonly log: Log;
  readonly progress: (state: RuntimeInstallState) => void;
  /** Fails when the runtime in this folder doesn't work. */
  readonly verify: (
    directory: string,
    signal: AbortSignal,
    onStage: (detail: string, percent: number) => void,
    archiveVerified: boolean,
  ) => Promise<unknown>;
}

interface Attempt {
  readonly signal: AbortSignal;
  readonly force: boolean;
}

/**
 * Holds one state object and one shared promise. ensure starts the retry loop, each attempt goes
 * through #install and #activate, and each change of state passes through #show to the progress
 * callback.
 */
export class CdnRuntime {
  readonly #options: CdnRuntimeOptions;
  readonly #connection: FeedConnection;
  #state = FIRST_STATE;
  /**
   * Set from the start of an installation until its promise settles; ensure and tidy both go by
   * it.
   */
  #running: Promise<string> | undefined;
  /**
   * Renewed for each attempt, since an aborted controller can't be used again.
   */
  #attempt = new AbortController();
  #cancelled = false;
  #retryAt = 0;
  /**
   * Set only while a countdown waits, which is how retryNow knows that there is one.
   */
  #wake: (() => void) | undefined;
  /**
   * Minus infinity lets the very first stage report pass the throttle.
   */
  #stageReportedAt = Number.NEGATIVE_INFINITY;
  /** Were in force while this process ran, so something of them may still run. */
  readonly #used: Set<string>;

  constructor(options: CdnRuntimeOptions) {
    this.#options = options;
    this.#used = new Set([namedDirectory(options.root)]);
    this.#connection = { allowLocalHttp: options.allowLocalHttp === true };
  }

  get state(): RuntimeInstallState {
    return this.#state;
  }

  /**
   * Gives the folder of the runtime that is in force afterwards. `force` installs it anew, from the whole archive, even if
   * the installed one looks right. `attempts`: after so many failures it is over, sooner than by the waits.
   */
  ensure({ attempts = Number.POSITIVE_INFINITY, force = false } = {}): Promise<string> {
    // A caller who comes during an installation gets the same promise; its own `force` and
    // `attempts` have no effect.
    if (this.#running) return this.#running;
    this.#cancelled = false;
    this.#state = FIRST_STATE;
    this.#running = this.#installWithRetry(force, attempts).finally(() => {
      this.#running = undefined;
    });
    return this.#running;
  }

  cancel(): void {
    // The flag goes first: the retry loop and the countdown both read it once the abort or the
    // wake reaches them.
    this.#cancelled = true;
    this.#attempt.abort(new RuntimeFailure('permanent', t('已取消')));
    this.#wake?.();
  }

  /** Ends a countdown. False when none runs. */
  retryNow(): boolean {
    if (!this.#wake) return false;
    // The wake alone would only end the current step of the countdown, and the loop would start
    // another. With the deadline at zero nothing is left to wait for.
    this.#retryAt = 0;
    this.#wake();
    return true;
  }

  /** Frees what killed installations left. One that runs does so itself, and would lose what it brings. */
  async tidy(): Promise<void> {
    if (!this.#running) await this.#clearLeftovers();
  }

  async #clearLeftovers(): Promise<void> {
    const { root } = this.#options;
    // The folders listed are the ones to spare: those in force at some time during this process,
    // and the one before the current.
    await cleanup(root, [...this.#used, previousDirectory(root)]);
  }

  async #installWithRetry(force: boolean, attempts: number): Promise<string> {
    const { log, retryDelaysMs = [] } = this.#options;
    let hadIntegrityFailure = false;
    for (let attempt = 0; ; attempt++) {
      // No await lies between the check for a cancellation and this line, so a cancel can't hit
      // the old controller and get lost.
      this.#attempt = new AbortController();
      try {
        // The last attempt's error and countdown go, while the byte counts stay until new ones
        // arrive.
        const { error: _, retry: __, ...rest } = this.#state;
        this.#show({ ...rest, status: 'checking' });
        const directory = await this.#install({ signal: this.#attempt.signal, force });
        if (attempt > 0) log.info('runtime', `[runtime-install] 第 ${attempt} 次自动重试后安装成功`);
        return directory;
      } catch (error) {
        const kind = runtimeFailureKind(error);
        // Both limits count. With waits of 1000 and 5000 ms and no limit on attempts, the third
        // failure finds no wait and ends it, after three attempts. With `attempts` at 1 the first
        // failure does, as 0 + 1 < 1 is false.
        const delay = attempt + 1 < attempts ? retryDelaysMs[attempt] : undefined;
        // A failed integrity check is retried once per ensure call, network and http failures as
        // long as there are waits. The flag must be updated after this line, or the first
        // integrity failure would already count as the second.
        const mayRetry = kind === 'network' || kind === 'http' || (kind === 'integrity' && !hadIntegrityFailure);
        hadIntegrityFailure ||= kind === 'integrity';
        if (this.#cancelled || delay === undefined || !mayRetry) throw this.#fail(error);
        const [next, seconds, cause] = [attempt + 1, Math.ceil(delay / 1000), describeFailureCause(error)];
        const plan = `${seconds} 秒后自动重试（第 ${next}/${retryDelaysMs.length} 次）`;
        const why = `${messageOf(error)}${cause && ` <- ${cause}`}`;
        log.warn('runtime', `[runtime-install] 下载失败（${kind}），${plan}：${why}`);
        await this.#waitForRetry(delay, next, retryDelaysMs.length);
        // Cancelled during the countdown: the caller gets the failure that led to the wait.
        if (this.#cancelled) throw this.#fail(error);
      }
    }
  }

  #fail(error: unknown): unknown {
    this.#options.log.error('runtime', '[runtime-install] 安装失败', {
      error: messageOf(error),
      cause: describeFailureCause(error),
    });
    const { retry: _, ...rest } = this.#state;
    // The sentence is made from the status in which it failed, so it has to be read before
    // 'failed' replaces it.
    this.#show({ ...rest, status: 'failed', error: sentenceFor(error, this.#state.status) });
    return error;
  }

  /** The download stays as it stands, so the bar doesn't go back meanwhile. */
  async #waitForRetry(ms: number, attempt: number, max: number): Promise<void> {
    // A monotonic clock, so setting the system's time neither stretches nor cuts the wait.
    this.#retryAt = performance.now() + ms;
    while (!this.#cancelled) {
      const left = this.#retryAt - performance.now();
      if (left <= 0) break;
      const waited = Promise.withResolvers<void>();
      // Steps of a second at most, to keep the shown number current: 2500 ms run as about 1000,
      // 1000 and 500, shown as 3, 2 and 1.
      const timer = setTimeout(waited.resolve, Math.min(COUNTDOWN_STEP_MS, left));
      // Set before the state is shown, so that a listener may call retryNow straight from its
      // callback.
      this.#wake = waited.resolve;
      this.#show({ ...this.#state, retry: { attempt, max, seconds: Math.ceil(left / 1000) } });
      await waited.promise;
      // After an early wake the timer is still pending.
      clearTimeout(timer);
    }
    this.#wake = undefined;
    const { retry: _, ...rest } = this.#state;
    this.#show(rest);
  }

  /**
   * One attempt from the start: the feed is read anew each time, so a retry follows a feed that
   * has changed meanwhile.
   */
  async #install({ signal, force }: Attempt): Promise<string> {
    const { appVersion, buildVersion, log, manifestUrl, platform, root } = this.#options;
    const feed = await fetchFeed(manifestUrl, this.#connection, signal);
    const version = resolveRuntimeVersion(feed, { platform, appVersion, buildVersion }, log);
    const entry = validateEntry(feed, platform, appVersion, version);
    const wanted = version ?? '';
    mkdirSync(root, { recursive: true });
    const active = activeRuntime(root, platform);
    // The version alone isn't enough: an archive published again under the same version has
    // another hash and is installed anew.
    const isInForce = active?.installed.version === wanted && active.installed.sha256 === entry.sha256;
    if (active && isInForce && !force) {
      await this.#clearLeftovers();
      return join(root, active.directory);
    }

    // The downloads of this very entry are spared, so that an attempt can go on from what an
    // earlier one brought.
    await cleanup(root, [...this.#used, ...downloadsOf(entry)]);
    // Without a base nothing is taken over from the installed runtime, which is what `force` asks
    // for.
    const wantedFiles = { entry, version: wanted, base: force ? undefined : active };
    const name = await bringRuntime(wantedFiles, {
      ...{ manifestUrl, root, platform, log, signal, connection: this.#connection },
      onDownload: (bytes, size) => this.#showDownload(bytes, size),
      onStage: (detail, done, total, files) => this.#showStage(detail, done, total, files),
    });
    try {
      await this.#activate(name, entry, wanted, signal);
    } catch (error) {
      await dropRuntime(root, name);
      throw error;
    }
    return join(root, name);
  }

  async #activate(name: string, entry: RuntimeEntry, version: string, signal: AbortSignal): Promise<void> {
    const { platform, root, verify } = this.#options;
    const { appVersion, sha256 } = entry;
    const directory = join(root, name);
    this.#show({ ...this.#state, status: 'installing' });
    const release = readRelease(directory);
    // What the unpacked folder says of itself must match what was asked for, before any of its
    // programs is run.
    const isMeant =
      release.platform === platform &&
      release.version === version &&
      release.appVersion === appVersion &&
      release.layout === LAYOUT;
    if (!isMeant) throw new Error(t('归档平台或版本与下载清单不一致'));
    // Progress of the checks goes straight to #show, past the throttle of #showStage.
    const onStage = (detail: string, stagePercent: number) => this.#show({ ...this.#state, detail, stagePercent });
    await locally(verify(directory, signal, onStage, true));
    // An abort may come just as the checks end; nothing has been recorded up to here.
    signal.throwIfAborted();
    const installed: InstalledRuntime = { sha256, version, platform, appVersion };
    // Written after the checks and before the pointer, so the pointer doesn't come to name a
    // folder without this record.
    await locally(writeFileAtomic(join(directory, 'installed.json'), JSON.stringify(installed)));
    // Must be read before pointTo, which makes the new folder the named one.
    const before = namedDirectory(root);
    const previous = managedDirectory(root, before) ? before : '';
    const pointer = { directory: name, previousDirectory: previous, sha256, platform, appVersion };
    await locally(pointTo(root, pointer, signal));
    // From here on it may have running programs, so later cleanups in this process spare it even
    // after a newer one takes over.
    this.#used.add(name);
    await cleanup(root, [...this.#used]);
  }

  #showDownload(bytesDownloaded: number, totalBytes: number): void {
    // A retry may download again after a stage had begun; the label and percentage of that stage
    // would otherwise stay beside the download.
    const { detail: _, stagePercent: __, ...rest } = this.#state;
    const percent = (bytesDownloaded * 100) / totalBytes;
    this.#show({ ...rest, status: 'downloading', bytesDownloaded, totalBytes, percent });
  }

  #showStage(detail: string, done: number, total: number, filesProcessed: number): void {
    const now = performance.now();
    // With reports at 0, 100 and 250 ms the second is dropped. The last of a stage passes at any
    // time, or the display could stop short of the end.
    if (done < total && now - this.#stageReportedAt < STAGE_REPORT_MS) return;
    this.#stageReportedAt = now;
    // A stage that is through, 2000 of 2000 bytes, shows 99.9 and not 100.
    const stagePercent = Math.min(MOST_STAGE_PERCENT, (done * 100) / total);
    const stage = { detail, processedBytes: done, stageTotalBytes: total, stagePercent, filesProcessed };
    this.#show({ ...this.#state, status: 'installing', ...stage });
  }

  #show(state: RuntimeInstallState): void {
    // Stored before the callback runs, so a listener that reads `state` sees what it was just
    // given.
    this.#state = state;
    this.#options.progress(state);
  }
}
