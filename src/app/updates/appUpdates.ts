// Keeps the application up to date: looks for a new version of its code now and then, has it ready for the next start, and
// tells the windows. It also notes how the running version fares, by which the loader knows whether to start it again.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { present, record, text } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { UpdateStatus } from '../../bridge/requests/updates.ts';
import type { LoaderRecord } from '../boot/boot.ts';
import type { HotErrorCode } from './hotError.ts';
import type { InstallProgress } from './installHotVersion.ts';
import type { PackageUpdates } from './package/packageUpdates.ts';

const FIRST_CHECK_MS = 60_000;
const CHECK_EVERY_MS = 4 * 60 * 60_000;
const ALIVE_EVERY_MS = 60_000;

const damaged = i18nKey('收到的更新没有通过校验，已经丢弃，现在的版本不受影响。稍后会自动重试。');
const unreachable = i18nKey('连不上更新服务器。请检查网络，稍后会自动重试。');
const SENTENCES: Readonly<Record<HotErrorCode, string>> = {
  locked: i18nKey('另一个正在运行的应用已在安装更新，请稍后再检查。'),
  manifest: damaged,
  integrity: damaged,
  extract: damaged,
  aborted: unreachable,
  http: unreachable,
  network: unreachable,
  'disk-full': i18nKey('磁盘空间不够，新版本没有装上。请腾出一些空间，再检查更新。'),
  io: i18nKey('新版本写不到磁盘上。请检查数据文件夹的权限，再检查更新。'),
};
/** Newer code that this installation can't run. */
const beyondInstallation = ['layout', 'abi', 'other-major'];
/** For these the version itself is to blame. */
const failures = ['crash-loop', 'bad', 'skipped', 'unconfirmed'];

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
  /** Where the whole application can be replaced. */
  readonly packages?:
    | Pick<PackageUpdates, 'apply' | 'check' | 'confirmHealthyStartup' | 'takeFailed'>
    | 'misplaced'
    | undefined;
}

type Change = { readonly [Field in keyof UpdateStatus]?: UpdateStatus[Field] | undefined };

export class AppUpdates {
  readonly #needs: AppUpdatesNeeds;
  readonly #ending = new AbortController();
  #status: UpdateStatus;
  #checking: Promise<UpdateStatus> | undefined;
  #next: NodeJS.Timeout | undefined;

  constructor(needs: AppUpdatesNeeds) {
    this.#needs = needs;
    const { active, rejected, shellVersion, updater } = needs.loader;
    this.#status = {
      supported: updater !== undefined || this.#packages !== undefined,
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
    if (this.#needs.packages === 'misplaced') {
      return t('请先将应用拖入「应用程序」文件夹并重新启动，再使用自动更新');
    }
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

  /** The window and all that stands behind it are there: this version works. */
  readonly confirmHealthyStartup = (): void => {
    this.#needs.loader.health.confirm();
    try {
      this.#packages?.confirmHealthyStartup();
    } catch (error) {
      this.#needs.log.warn('app-update', '健康确认写入失败，旧版本会被换回', { error: messageOf(error) });
    }
  };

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
    if (!ready || !(await mayQuit())) return false;
    if (ready.kind === 'package') this.#packages?.apply();
    // The page gets its answer first.
    setImmediate(() => void (ready.kind === 'package' ? quit() : startAgain()));
    return true;
  };

  #checkIn(delay: number): void {
    clearTimeout(this.#next);
    if (!this.#ending.signal.aborted) this.#next = setTimeout(() => void this.check(), delay).unref();
  }

  async #check(): Promise<UpdateStatus> {
    if (!this.#status.supported) return this.#status;
    this.#change({ isChecking: true });
    const found = (await this.#checkPackages()) ?? (await this.#checkCode());
    this.#change({ download: undefined, isChecking: false, ...found });
    this.#checkIn(this.#needs.loader.updater?.nextRetryDelayMs() ?? CHECK_EVERY_MS);
    return this.#status;
  }

  /** A whole new application goes first. Nothing when there is none. */
  async #checkPackages(): Promise<Change | undefined> {
    try {
      const version = await this.#packages?.check({ signal: this.#ending.signal, onProgress: this.#follow });
      return version === undefined ? undefined : { ready: { version, kind: 'package' }, ...this.#fine() };
    } catch (error) {
      const failed = this.#failed(error);
      // Without an answer there may still be newer code.
      const isSilence = ['http', 'network'].includes(text(record(error).code));
      return isSilence && this.#needs.loader.updater ? undefined : failed;
    }
  }

  async #checkCode(): Promise<Change> {
    const { downloadUrl, feedUrl, loader, log } = this.#needs;
    try {
      const signal = this.#ending.signal;
      const result = await loader.updater?.check({ feedUrl, signal, onProgress: this.#follow });
      if (!result) return this.#fine();
      log.info('app-update', result.kind === 'ready' ? '新版本已就绪，下次启动时启用' : '没有可用的新版本', result);
      const needsInstallation = result.kind === 'none' && beyondInstallation.includes(result.reason);
      return {
        ready: result.kind === 'ready' ? { version: result.version, kind: 'hot' } : undefined,
        needsInstallation: needsInstallation ? { downloadUrl } : undefined,
        ...this.#fine(),
      };
    } catch (error) {
      return this.#failed(error);
    }
  }

  #fine = (): Change => ({ hotError: undefined, lastSuccessfulCheckAt: Date.now() });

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
