// New versions of the whole application: downloaded, checked, and handed to what puts them in place once this process has ended.
// The next start knows whether that came to anything.

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { downloadResumable } from '../../../base/files/download.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import { classify, HotError, type InstallPhase } from '../hotError.ts';
import type { CheckOptions } from '../installHotVersion.ts';
import { isNewerVersionInReleaseLine, isSafeUpdateVersion, isStrictlyNewerVersion } from '../version.ts';
import { fetchPackageManifest, type PackageFeed, type PackageFile, sha512Of } from './feed.ts';

export interface HandOver {
  readonly version: string;
  /** What `prepare` gave. */
  readonly prepared: string;
  readonly folder: string;
  /** Will hold the version once that has started completely. */
  readonly confirmedFile: string;
}

/** What differs between systems. */
export interface PackageKind {
  manifestName(channel: string): string;
  choose(files: readonly PackageFile[]): PackageFile | undefined;
  /** Fails unless the download may take the application's place. */
  prepare(download: string, folder: string): Promise<string>;
  handOver(ready: HandOver): void;
}

export interface PackageUpdatesNeeds {
  readonly kind: PackageKind;
  readonly feed: PackageFeed;
  /** Holds downloads, and what the next start has to know. */
  readonly folder: string;
  /** Versions of the installed application, and of the code that runs, which may be newer. */
  readonly installed: string;
  readonly running: string;
}

export function resolveSafeUpdateVersionDir(root: string, version: string): string | undefined {
  return isSafeUpdateVersion(version) ? resolve(root, `v-${version.trim()}`) : undefined;
}

export class PackageUpdates {
  readonly #needs: PackageUpdatesNeeds;
  readonly #pendingFile: string;
  readonly #confirmedFile: string;
  #ready: HandOver | undefined;

  constructor(needs: PackageUpdatesNeeds) {
    this.#needs = needs;
    this.#pendingFile = join(needs.folder, 'pending-version');
    this.#confirmedFile = join(needs.folder, 'apply-health');
  }

  /** The version that is ready to take this one's place. Fails with a `HotError`. */
  async check({ onProgress, signal }: Pick<CheckOptions, 'onProgress' | 'signal'> = {}): Promise<string | undefined> {
    const { feed, folder, kind, running } = this.#needs;
    let phase: InstallPhase = 'manifest';
    try {
      const name = kind.manifestName(feed.channel);
      const { files, version } = await fetchPackageManifest(`${feed.base}/${name}`, signal);
      const versionFolder = resolveSafeUpdateVersionDir(folder, version);
      if (!versionFolder) throw new HotError('manifest', 'Invalid update version');
      if (!isNewerVersionInReleaseLine(version, running)) return undefined;
      if (this.#ready?.version === version) return version;
      const file = kind.choose(files);
      if (!file?.sha512 || !file.size) throw new HotError('manifest', 'no package for this system');
      phase = 'io';
      this.#sweep(basename(versionFolder));
      mkdirSync(versionFolder, { recursive: true });
      phase = 'download';
      const address = new URL(file.url, `${feed.base}/`);
      const download = join(versionFolder, basename(address.pathname));
      await this.#fetch(address, download, file, {
        signal,
        onProgress: (transferred) => onProgress?.({ version, transferred, total: file.size }),
      });
      phase = 'extract';
      const prepared = await kind.prepare(download, versionFolder);
      this.#ready = { version, prepared, folder, confirmedFile: this.#confirmedFile };
      return version;
    } catch (error) {
      throw classify(error, phase, signal);
    }
  }

  /** To be called right before the application quits. */
  apply(): void {
    if (!this.#ready) return;
    rmSync(this.#confirmedFile, { force: true });
    writeFileSync(this.#pendingFile, this.#ready.version);
    this.#needs.kind.handOver(this.#ready);
  }

  /** The version that was to take this one's place and didn't: told once. */
  takeFailed(): string | undefined {
    const pending = this.#pending();
    if (!pending || !isStrictlyNewerVersion(pending, this.#needs.installed)) return undefined;
    removeTreeQuietly(this.#pendingFile);
    removeTreeQuietly(this.#confirmedFile);
    return pending;
  }

  /** The new version works: the old one may go. */
  confirmHealthyStartup(): void {
    const pending = this.#pending();
    if (pending && !isStrictlyNewerVersion(pending, this.#needs.installed)) writeFileSync(this.#confirmedFile, pending);
  }

  #pending(): string {
    try {
      return readFileSync(this.#pendingFile, 'utf8').trim();
    } catch {
      return '';
    }
  }

  /** Downloads of other versions. */
  #sweep(kept: string): void {
    const { folder } = this.#needs;
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) {
      if (name.startsWith('v-') && name !== kept) removeTreeQuietly(join(folder, name));
    }
  }

  async #fetch(
    address: URL,
    download: string,
    { sha512, size }: PackageFile,
    options: Parameters<typeof downloadResumable>[3],
  ): Promise<void> {
    const isWhole = () => sha512Of(download).then((digest) => digest === sha512);
    if (await isWhole().catch(() => false)) return;
    await downloadResumable(address, download, size, options);
    if (await isWhole()) return;
    rmSync(download, { force: true });
    throw new HotError('integrity', 'package sha512 mismatch');
  }
}
