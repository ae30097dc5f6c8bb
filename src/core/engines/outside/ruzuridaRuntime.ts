// Finds the program of the RuzuRida engine: a downloaded version whose bytes were verified, else the copy that ships with
// the application. What was found stays in use until another version is downloaded.

import { existsSync, readFileSync } from 'node:fs';
import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { isSha256 } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { renameWithRetry, writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { type DownloadProgress, downloadVersion, readPublished } from './download.ts';

const SOURCE = 'ruzurida-runtime';
const PLATFORM = `${process.platform}-${process.arch}`;
const isWindows = process.platform === 'win32';
const PROGRAMS = isWindows ? ['claude.cmd', 'claude.exe', 'claude'] : ['claude'];
const DOWNLOADED_PROGRAM = isWindows ? 'claude.exe' : 'claude';

export interface RuntimeActivation {
  readonly executablePath: string;
  /** "bundled" for the copy that ships with the application. */
  readonly version: string;
  readonly source: 'bundled' | 'downloaded';
  /** SHA-256 of a download. */
  readonly checksum?: string;
}

export interface RuzuRidaRuntimeOptions {
  /** The shipped copy: in a folder named by platform and processor, or directly. */
  readonly bundledPath: string;
  /** One folder for each downloaded version. */
  readonly downloadsPath: string;
  readonly activeVersionFile: string;
  /** The list of published versions; empty when there is none. */
  readonly manifestUrl: string;
  readonly allowOnlineDownload: boolean;
  readonly log: Log;
}

export type UpdateCheck =
  | { readonly available: false }
  | { readonly available: true; readonly version: string; readonly url: string };

/** Versions name folders, so nothing else may pass for one. */
const isVersion = (version: string) => /^\w[\w+-]*(?:\.[\w+-]+)*$/.test(version) && version.length <= 64;

export class RuzuRidaRuntime {
  readonly #options: RuzuRidaRuntimeOptions;
  #activation: RuntimeActivation | undefined;

  constructor(options: RuzuRidaRuntimeOptions) {
    this.#options = options;
  }

  findActivation(): RuntimeActivation | undefined {
    this.#activation ??= this.resolveDownloadedRuntime() ?? this.resolveBundledRuntime();
    return this.#activation;
  }

  /** Fails when there is none. */
  resolveActivation(): RuntimeActivation {
    const activation = this.findActivation();
    if (activation) return activation;
    const message = t('无法找到可用的 AI 引擎，请重新安装应用或在设置中下载引擎。');
    throw new CodedError('ENGINE_MISSING', message);
  }

  getRuntimeInfo(): RuntimeActivation {
    return this.resolveActivation();
  }

  resolveDownloadedRuntime(): RuntimeActivation | undefined {
    const { activeVersionFile, log } = this.#options;
    if (!existsSync(activeVersionFile)) return undefined;
    try {
      const active = record(JSON.parse(readFileSync(activeVersionFile, 'utf8')));
      const [version, executablePath] = [text(active.version), text(active.path)];
      if (!version || !executablePath || active.verified !== true || !existsSync(executablePath)) return undefined;
      return present({ executablePath, version, source: 'downloaded', checksum: text(active.checksum) || undefined });
    } catch (error) {
      log.warn(SOURCE, `The active version can't be read: ${messageOf(error)}`);
      return undefined;
    }
  }

  resolveBundledRuntime(): RuntimeActivation | undefined {
    const { bundledPath } = this.#options;
    const places = [join(bundledPath, PLATFORM), bundledPath].flatMap((folder) =>
      PROGRAMS.map((name) => join(folder, name)),
    );
    const executablePath = places.find(existsSync);
    return executablePath ? { executablePath, version: 'bundled', source: 'bundled' } : undefined;
  }

  /** Any other version than the one in use counts, an older one too: the publisher may have taken a version back. */
  async checkForUpdate(): Promise<UpdateCheck> {
    if (!this.#options.allowOnlineDownload) return { available: false };
    try {
      const manifest = await this.fetchManifest();
      const version = text(manifest.latest);
      if (!version || version === (this.findActivation()?.version ?? 'bundled')) return { available: false };
      return { available: true, version, url: text(publishedIn(manifest, version).url) };
    } catch (error) {
      this.#options.log.warn(SOURCE, `Nobody knows whether there is a new version: ${messageOf(error)}`);
      return { available: false };
    }
  }

  async fetchManifest(): Promise<Loose> {
    const address = this.#options.manifestUrl.trim();
    if (!address) {
      throw new CodedError('NO_DOWNLOAD_ADDRESS', t('未配置引擎下载地址，请联系管理员或检查应用配置。'));
    }
    return record(JSON.parse(await readPublished(address)));
  }

  /** The version is in use from the next session on. */
  async downloadRuntime(version: string, onProgress: (progress: DownloadProgress) => void): Promise<void> {
    if (!isVersion(version)) throw new CodedError('BAD_VERSION', t('运行时版本号“{version}”无效', { version }));
    const published = publishedIn(await this.fetchManifest(), version);
    const [address, sha256] = [text(published.url), text(published.sha256).toLowerCase()];
    if (!address || !isSha256(sha256)) {
      throw new CodedError('VERSION_NOT_FOUND', t('这个运行时版本没有适合本机的下载，请换一个版本'));
    }
    const { activeVersionFile, downloadsPath } = this.#options;
    const wanted = { version, address, sha256 };
    const folder = await downloadVersion(wanted, downloadsPath, onProgress, async (program, workshop) => {
      await chmod(program, 0o755);
      await renameWithRetry(program, join(workshop, DOWNLOADED_PROGRAM));
    });
    const path = join(folder, DOWNLOADED_PROGRAM);
    writeJsonAtomic(activeVersionFile, { version, path, verified: true, checksum: sha256 });
    this.#activation = undefined;
  }
}

/** Address and SHA-256 for this computer, else those for all. */
function publishedIn(manifest: Loose, version: string): Loose {
  const published = record(record(manifest.versions)[version]);
  const own = record(published[PLATFORM]);
  return text(own.url) ? own : published;
}
