// Keeps the application up to date: looks for a new version of its code now and then, has it ready for the next start, and
// tells the windows. It also notes how the running version fares, by which the loader knows whether to start it again.

import type { Log } from '../../base/log/log.ts';
import { present, record } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { UpdateStatus } from '../../bridge/requests/updates.ts';
import type { LoaderRecord } from '../boot/boot.ts';
import type { HotErrorCode } from './hotError.ts';
import type { InstallProgress } from './installHotVersion.ts';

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
}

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
      supported: updater !== undefined,
      codeVersion: active?.version ?? shellVersion,
      shellVersion,
      isChecking: false,
      ...present({ givenUp: rejected.find(({ reason }) => failures.includes(reason))?.version }),
    };
  }

  readonly status = (): UpdateStatus => this.#status;

  start(): void {
    const { loader, log } = this.#needs;
    for (const refused of loader.rejected) log.warn('app-update', '已下载的版本没有启用', { ...refused });
    if (!loader.updater) return;
    const alive = setInterval(loader.health.markAlive, ALIVE_EVERY_MS).unref();
    this.#ending.signal.addEventListener('abort', () => clearInterval(alive));
    this.#checkIn(FIRST_CHECK_MS);
  }

  stop(): void {
    clearTimeout(this.#next);
    this.#ending.abort();
  }

  /** The window and all that stands behind it are there: this version works. */
  readonly confirmHealthyStartup = (): void => this.#needs.loader.health.confirm();

  /** Never fails: what went wrong stands in the status. */
  readonly check = (): Promise<UpdateStatus> => {
    this.#checking ??= this.#check().finally(() => {
      this.#checking = undefined;
    });
    return this.#checking;
  };

  readonly apply = async (): Promise<boolean> => {
    if (!this.#status.ready || !(await this.#needs.mayQuit())) return false;
    // The page gets its answer first.
    setImmediate(() => void this.#needs.startAgain());
    return true;
  };

  #checkIn(delay: number): void {
    clearTimeout(this.#next);
    if (!this.#ending.signal.aborted) this.#next = setTimeout(() => void this.check(), delay).unref();
  }

  async #check(): Promise<UpdateStatus> {
    const { downloadUrl, feedUrl, loader, log } = this.#needs;
    const { updater } = loader;
    if (!updater) return this.#status;
    this.#change({ isChecking: true });
    try {
      const result = await updater.check({ feedUrl, signal: this.#ending.signal, onProgress: this.#follow });
      const ready = result.kind === 'ready' ? { version: result.version } : undefined;
      log.info('app-update', ready ? '新版本已就绪，下次启动时启用' : '没有可用的新版本', { ...result });
      const needsInstallation = result.kind === 'none' && beyondInstallation.includes(result.reason);
      this.#change({
        ready,
        needsInstallation: needsInstallation ? { downloadUrl } : undefined,
        download: undefined,
        hotError: undefined,
        isChecking: false,
        lastSuccessfulCheckAt: Date.now(),
      });
    } catch (error) {
      const { code, message } = record(error);
      log.warn('app-update', '检查更新失败', { code, message });
      const sentence = SENTENCES[code as HotErrorCode] ?? unreachable;
      this.#change({ download: undefined, hotError: t(sentence), isChecking: false });
    }
    this.#checkIn(updater.nextRetryDelayMs() ?? CHECK_EVERY_MS);
    return this.#status;
  }

  readonly #follow = ({ version, transferred, total }: InstallProgress): void => {
    const percent = Math.round((transferred / total) * 100);
    if (percent !== this.#status.download?.percent) this.#change({ download: { version, percent } });
  };

  #change(changed: { readonly [Field in keyof UpdateStatus]?: UpdateStatus[Field] | undefined }): void {
    this.#status = present({ ...this.#status, ...changed }) as UpdateStatus;
    this.#needs.onChange(this.#status);
  }
}
