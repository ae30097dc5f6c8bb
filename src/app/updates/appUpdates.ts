// Keeps the application up to date: looks for a new version of its code now and then, has it ready for the next start, and
// tells the windows. It also notes how the running version fares, by which the loader knows whether to start it again.

import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { present, record, text } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import type { UpdateStatus } from '../../bridge/requests/updates.ts';
import type { LoaderRecord } from '../boot/boot.ts';
import { createHealth } from '../boot/hotHealth.ts';
import { versionDirName } from '../boot/hotVersions.ts';
import type { HotErrorCode } from './hotError.ts';
import type { InstallProgress } from './installHotVersion.ts';
import type { PackageUpdates } from './package/packageUpdates.ts';

const FIRST_CHECK_MS = 60_000;
const CHECK_EVERY_MS = 4 * 60 * 60_000;
const ALIVE_EVERY_MS = 60_000;
const LOOK_EVERY_MS = 1000;
/** So often a window may still be blank after its start. */
const LOOKS_AT_BLANK = 8;

const damaged = i18nKey('收到的更新没有通过校验，已经丢弃，现在的版本不受影响。稍后会自动重试。');
const unreachable = i18nKey('连不上更新服务器。请检查网络，稍后会自动重试。');
const misplaced = i18nKey('请先将应用拖入「应用程序」文件夹并重新启动，再使用自动更新');
const SENTENCES: Readonly<Record<HotErrorCode, string>> = {
  locked: i18nKey('另一个正在运行的应用已在安装更新，请稍后再检查。'),
  manifest: damaged,
  integrity: damaged,
  extract: damaged,
  signer: i18nKey('新版本的签名与已安装的应用不同，不能自动更新。'),
  aborted: unreachable,
  http: unreachable,
  network: unreachable,
  'disk-full': i18nKey('磁盘空间不够，新版本没有装上。请腾出一些空间，再检查更新。'),
  io: i18nKey('新版本写不到磁盘上。请检查数据文件夹的权限，再检查更新。'),
};
/** Newer code that this installation can't run. */
const beyondInstallation = ['layout', 'abi', 'other-major'];
/** Nobody answered, or somebody stopped listening. */
const silent = ['aborted', 'http', 'network'];
/** For these the version itself is to blame. */
const failures = ['crash-loop', 'bad', 'skipped', 'unconfirmed'];

type Packages = Pick<PackageUpdates, keyof PackageUpdates>;

export interface AppUpdatesNeeds {
  readonly loader: Pick<LoaderRecord, 'active' | 'health' | 'rejected' | 'shellVersion' | 'updater'>;
  readonly feedUrl: string;
  /** A page where people get the whole application; empty without one. */
  readonly downloadUrl: string;
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly onChange: (status: UpdateStatus) => void;
  /** Asks when work would be stopped by it. */
  readonly mayQuit: () => Promise<boolean>;
  readonly startAgain: () => Promise<void>;
  readonly quit: () => Promise<void>;
  /** Whether the main window shows anything. */
  readonly hasPage: () => Promise<boolean>;
  /** Shows the pages of this folder from now on. */
  readonly showPages: (folder: string) => Promise<void>;
  /** Where the whole application can be replaced. */
  readonly packages?: Packages | 'misplaced' | undefined;
}

type Change = { readonly [Field in keyof UpdateStatus]?: UpdateStatus[Field] | undefined };

export class AppUpdates {
  readonly #needs: AppUpdatesNeeds;
  readonly #ending = new AbortController();
  #status: UpdateStatus;
  #checking: Promise<UpdateStatus> | undefined;
  #next: NodeJS.Timeout | undefined;
  /** Versions that gave windows their pages while this process runs. */
  readonly #shown: string[] = [];

  constructor(needs: AppUpdatesNeeds) {
    this.#needs = needs;
    const { active, rejected, shellVersion, updater } = needs.loader;
    this.#status = {
      supported: updater !== undefined || this.#packages !== undefined,
      channel: this.#packages?.channel ?? 'stable',
      supportedChannels: this.#packages?.channels ?? ['stable'],
      codeVersion: active?.version ?? shellVersion,
      shellVersion,
      isChecking: false,
      ...present({
        givenUp: rejected.find(({ reason }) => failures.includes(reason))?.version,
        hotError: this.#problemOfLastTime(),
      }),
    };
  }

  get #packages() {
    const { packages } = this.#needs;
    return packages === 'misplaced' ? undefined : packages;
  }

  #problemOfLastTime(): string | undefined {
    if (this.#needs.packages === 'misplaced') return t(misplaced);
    const pending = this.#packages?.takeFailed();
    return pending && t('上次更新到 v{pending} 未完成，可重试或到官网下载新版', { pending });
  }

  readonly status = (): UpdateStatus => this.#status;

  start(): void {
    const { loader, log } = this.#needs;
    for (const refused of loader.rejected) log.warn('app-update', '已下载的版本没有启用', { ...refused });
    if (!this.#status.supported) return;
    const alive = setInterval(loader.health.markAlive, ALIVE_EVERY_MS).unref();
    this.#ending.signal.addEventListener('abort', () => clearInterval(alive));
    this.#checkIn(FIRST_CHECK_MS);
  }

  stop(): void {
    clearTimeout(this.#next);
    this.#ending.abort();
  }

  /** All is there behind the window. This version works if people see something in it, too. */
  readonly confirmHealthyStartup = async (): Promise<void> => {
    if (!(await this.#isSeen(this.#ending.signal))) return;
    this.#needs.loader.health.confirm();
    this.#tellHelper((packages) => packages.confirmHealthyStartup());
  };

  /**
   * The start waits for something and shows a page about it, until `goesOn` fires. Whoever closes the application there says
   * nothing against this version, which is judged by what comes after.
   */
  readonly startWaits = async (goesOn: AbortSignal): Promise<void> => {
    const { health } = this.#needs.loader;
    goesOn.addEventListener('abort', () => health.markLaunched());
    const isSeen = await this.#isSeen(AbortSignal.any([goesOn, this.#ending.signal]));
    if (!isSeen || goesOn.aborted) return;
    health.markWaiting();
    this.#tellHelper((packages) => packages.startWaits(goesOn));
  };

  /** It brings the old application back unless the new one says how it fares. */
  #tellHelper(tell: (packages: Packages) => void): void {
    try {
      if (this.#packages) tell(this.#packages);
    } catch (error) {
      this.#needs.log.warn('app-update', '健康确认写入失败，旧版本会被换回', { error: messageOf(error) });
    }
  }

  /** False when `signal` fires first. A window that stays blank speaks against this version. */
  async #isSeen(signal: AbortSignal, onBlank = this.#needs.loader.health.markCrashed): Promise<boolean> {
    for (let looks = 1; !(await this.#needs.hasPage()); looks++) {
      if (looks === LOOKS_AT_BLANK) onBlank();
      await wait(LOOK_EVERY_MS, undefined, { signal, ref: false }).catch(() => {});
      if (signal.aborted) return false;
    }
    return true;
  }

  /** Never fails: what went wrong stands in the status. */
  readonly check = (): Promise<UpdateStatus> => {
    this.#checking ??= this.#check().finally(() => {
      this.#checking = undefined;
    });
    return this.#checking;
  };

  readonly apply = async (): Promise<boolean> => {
    const { mayQuit, quit, startAgain } = this.#needs;
    const { ready } = this.#status;
    if (ready?.kind === 'pages') return this.#showPagesOf(ready.version);
    if (!ready || !(await mayQuit())) return false;
    if (ready.kind === 'package' && !(await this.#handOver())) return false;
    // The page gets its answer first.
    setImmediate(() => void (ready.kind === 'package' ? quit() : startAgain()));
    return true;
  };

  /** What is under way for the other channel ends, and its versions are forgotten. */
  readonly setChannel = (wanted: unknown): UpdateStatus => {
    const channel = oneOf(this.#status.supportedChannels, wanted);
    if (channel === this.#status.channel) return this.#status;
    this.#packages?.setChannel(channel);
    const { ready } = this.#status;
    this.#change({
      channel,
      ...(ready?.kind === 'package' && { ready: undefined }),
      lastSuccessfulCheckAt: undefined,
      hotError: undefined,
    });
    void Promise.resolve(this.#checking).then(this.check);
    return this.#status;
  };

  #showPagesOf(version: string): boolean {
    const { loader, log, showPages } = this.#needs;
    if (!loader.updater) return false;
    const { root } = loader.updater;
    const { codeVersion } = this.#status;
    const show = (one: string) =>
      showPages(join(root, versionDirName(one), 'renderer')).catch((error) =>
        log.warn('app-update', '新页面没有载入', { error: messageOf(error) }),
      );
    const goBack = () => {
      createHealth(root, version).reportFailure(true);
      this.#change({ codeVersion, givenUp: version });
      void show(codeVersion);
    };
    this.#shown.push(version);
    this.#change({ codeVersion: version, ready: undefined });
    setImmediate(() => show(version).then(() => this.#isSeen(this.#ending.signal, goBack)));
    return true;
  }

  /** Whether the new application takes over once this one has quit. */
  async #handOver(): Promise<boolean> {
    try {
      return (await this.#packages?.apply()) ?? false;
    } catch (error) {
      this.#needs.log.warn('app-update', '安装程序没有启动', { error: messageOf(error) });
      this.#change({
        ready: undefined,
        hotError: t('新版本的安装程序没有启动，现在的版本不受影响。请再检查一次更新。'),
      });
      return false;
    }
  }

  #checkIn(delay: number): void {
    clearTimeout(this.#next);
    if (!this.#ending.signal.aborted) this.#next = setTimeout(() => void this.check(), delay).unref();
  }

  async #check(): Promise<UpdateStatus> {
    if (!this.#status.supported) return this.#status;
    this.#change({ isChecking: true });
    const whole = await this.#checkPackages();
    // Until people agree to a whole new application, which goes first, newer code helps them.
    const found = { ...(await this.#checkCode()), ...whole };
    this.#change({
      ...{ download: undefined, hotError: undefined, isChecking: false, needsInstallation: undefined },
      ...(!found.hotError && { lastSuccessfulCheckAt: Date.now() }),
      ...found,
    });
    this.#checkIn(this.#needs.loader.updater?.nextRetryDelayMs() ?? CHECK_EVERY_MS);
    return this.#status;
  }

  async #checkPackages(): Promise<Change> {
    if (this.#needs.packages === 'misplaced') return { hotError: t(misplaced) };
    try {
      const found = await this.#packages?.check({ signal: this.#ending.signal, onProgress: this.#follow });
      return found ? { ready: { ...found, kind: 'package' } } : {};
    } catch (error) {
      const { hotError } = this.#failed(error);
      const code = text(record(error).code);
      const { ready } = this.#status;
      return {
        // What was there before still is.
        ...(ready?.kind === 'package' && { ready }),
        // The other feed tells whether the network is to blame.
        ...(!(silent.includes(code) && this.#needs.loader.updater) && { hotError }),
        ...(code === 'signer' && { needsInstallation: { downloadUrl: this.#needs.downloadUrl } }),
      };
    }
  }

  async #checkCode(): Promise<Change> {
    const { downloadUrl, feedUrl, loader, log } = this.#needs;
    try {
      const signal = this.#ending.signal;
      const result = await loader.updater?.check({ feedUrl, signal, onProgress: this.#follow, shown: this.#shown });
      if (!result || (result.kind === 'ready' && this.#shown.includes(result.version))) return { ready: undefined };
      log.info('app-update', result.kind === 'ready' ? '新版本已就绪，下次启动时启用' : '没有可用的新版本', result);
      const needsInstallation = result.kind === 'none' && beyondInstallation.includes(result.reason);
      return {
        ready:
          result.kind === 'ready'
            ? { version: result.version, kind: result.mode === 'reload' ? 'pages' : 'hot' }
            : undefined,
        ...(needsInstallation && { needsInstallation: { downloadUrl } }),
      };
    } catch (error) {
      return this.#failed(error);
    }
  }

  #failed(error: unknown): Change {
    const { code, message } = record(error);
    this.#needs.log.warn('app-update', '检查更新失败', { code, message });
    return { hotError: t(SENTENCES[code as HotErrorCode] ?? unreachable) };
  }

  readonly #follow = ({ version, transferred, total }: InstallProgress): void => {
    const percent = Math.round((transferred / total) * 100);
    if (percent !== this.#status.download?.percent) this.#change({ download: { version, percent } });
  };

  #change(changed: Change): void {
    this.#status = present({ ...this.#status, ...changed }) as UpdateStatus;
    this.#needs.onChange(this.#status);
  }
}
