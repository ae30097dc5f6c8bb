// New versions of the whole application: downloaded, checked, and handed to what puts them in place once this process has ended.
// The next start knows whether that came to anything.

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { type DownloadOptions, downloadWhole } from '../../../base/files/download.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import type { UpdateChannel } from '../../../bridge/requests/updates.ts';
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
  /** Those that people can choose; the first is usual. */
  readonly channels: readonly [UpdateChannel, ...UpdateChannel[]];
  manifestName(channel: string): string;
  choose(files: readonly PackageFile[]): PackageFile | undefined;
  /**
   * Fails unless the download may take the application's place. Nobody signs the list that names its version, so the
   * download has to tell it, too: an old one under a new name would bring back what was mended since.
   */
  prepare(download: string, folder: string, version: string): Promise<string>;
  /** Fails when what is to take over doesn't start. */
  handOver(ready: HandOver): Promise<void>;
}

export interface PackageUpdatesNeeds {
  readonly kind: PackageKind;
  readonly feed: PackageFeed;
  /** Holds downloads, and what the helper that puts them in place has to know. */
  readonly folder: string;
  /** Names the version that is being put in place. */
  readonly pendingFile: string;
  readonly channelFile: string;
  /** Versions of the installed application, and of the code that runs, which may be newer. */
  readonly installed: string;
  readonly running: string;
}

export interface ReadyPackage {
  readonly version: string;
  /** The vendor asks everybody to take it. */
  readonly mandatory?: true;
}

export function resolveSafeUpdateVersionDir(root: string, version: string): string | undefined {
  return isSafeUpdateVersion(version) ? resolve(root, `v-${version.trim()}`) : undefined;
}

export class PackageUpdates {
  readonly #needs: PackageUpdatesNeeds;
  readonly #confirmedFile: string;
  #ready: HandOver | undefined;
  #checking = new AbortController();

  constructor(needs: PackageUpdatesNeeds) {
    this.#needs = needs;
    this.#confirmedFile = join(needs.folder, 'apply-health');
  }

  get channels(): readonly UpdateChannel[] {
    return this.#needs.kind.channels;
  }

  get channel(): UpdateChannel {
    const chosen = contentOf(this.#needs.channelFile);
    return this.channels.find((channel) => channel === chosen) ?? this.#needs.kind.channels[0];
  }

  /** What the other channel brought, or is still bringing, is no longer wanted. */
  setChannel(channel: UpdateChannel): void {
    writeFileAtomicSync(this.#needs.channelFile, channel);
    this.#checking.abort();
    this.#ready = undefined;
  }

  /** The version that is ready to take this one's place. Fails with a `HotError`. */
  async check(options: Pick<CheckOptions, 'onProgress' | 'signal'> = {}): Promise<ReadyPackage | undefined> {
    const { feed, folder, kind, running } = this.#needs;
    this.#checking = new AbortController();
    const signal = AbortSignal.any([this.#checking.signal, ...(options.signal ? [options.signal] : [])]);
    let phase: InstallPhase = 'manifest';
    try {
      const name = kind.manifestName(this.channels.length > 1 ? this.channel : feed.channel);
      const { files, mandatory, version } = await fetchPackageManifest(`${feed.base}/${name}`, signal);
      const versionFolder = resolveSafeUpdateVersionDir(folder, version);
      if (!versionFolder) throw new HotError('manifest', 'Invalid update version');
      if (!isNewerVersionInReleaseLine(version, running)) {
        this.#ready = undefined;
        this.#sweep();
        return undefined;
      }
      const found = { version, ...(mandatory && { mandatory }) };
      if (this.#ready?.version === version) return found;
      const file = kind.choose(files);
      if (!file?.sha512 || !file.size) throw new HotError('manifest', 'no package for this system');
      phase = 'io';
      // Until the newer one is ready, the one before still is.
      this.#sweep(version, this.#ready?.version);
      mkdirSync(versionFolder, { recursive: true });
      phase = 'download';
      const address = new URL(file.url, `${feed.base}/`);
      const download = join(versionFolder, basename(address.pathname));
      await this.#fetch(address, download, file, {
        signal,
        onProgress: (transferred) => options.onProgress?.({ version, transferred, total: file.size }),
      });
      phase = 'extract';
      const prepared = await kind.prepare(download, versionFolder, version);
      signal.throwIfAborted();
      this.#ready = { version, prepared, folder, confirmedFile: this.#confirmedFile };
      return found;
    } catch (error) {
      throw classify(error, phase, signal);
    }
  }

  /** Whether the version that is ready takes over as soon as the application has quit. Two that do so would ruin it. */
  async apply(): Promise<boolean> {
    const { kind, pendingFile } = this.#needs;
    const ready = this.#ready;
    if (!ready) return false;
    this.#ready = undefined;
    try {
      rmSync(this.#confirmedFile, { force: true });
      writeFileSync(pendingFile, ready.version);
      await kind.handOver(ready);
      return true;
    } catch (error) {
      rmSync(pendingFile, { force: true });
      throw error;
    }
  }

  /** The version that was to take this one's place and didn't: told once. */
  takeFailed(): string | undefined {
    const pending = contentOf(this.#needs.pendingFile);
    if (!isStrictlyNewerVersion(pending, this.#needs.installed)) return undefined;
    removeTreeQuietly(this.#needs.pendingFile);
    removeTreeQuietly(this.#confirmedFile);
    return pending;
  }

  /** The new version works: the old one may go. */
  confirmHealthyStartup(): void {
    const taken = this.#taken();
    if (!taken) return;
    this.#tell(taken);
    removeTreeQuietly(this.#needs.pendingFile);
  }

  /** The new version's start stands still until `goesOn` fires: so long the old one isn't brought back. */
  startWaits(goesOn: AbortSignal): void {
    if (!this.#taken()) return;
    this.#tell(`waits ${process.pid}`);
    goesOn.addEventListener('abort', () => removeTreeQuietly(this.#confirmedFile));
  }

  /** The version that was put in place and hasn't started completely yet. */
  #taken(): string | undefined {
    const pending = contentOf(this.#needs.pendingFile);
    return pending && !isStrictlyNewerVersion(pending, this.#needs.installed) ? pending : undefined;
  }

  #tell(mark: string): void {
    mkdirSync(this.#needs.folder, { recursive: true });
    writeFileSync(this.#confirmedFile, mark);
  }

  /** Removes what was downloaded, but for these versions. */
  #sweep(...kept: readonly (string | undefined)[]): void {
    const { folder } = this.#needs;
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) {
      if (name.startsWith('v-') && !kept.includes(name.slice(2))) removeTreeQuietly(join(folder, name));
    }
  }

  async #fetch(address: URL, download: string, { sha512, size }: PackageFile, options: DownloadOptions): Promise<void> {
    const isWhole = async () => (await sha512Of(download)) === sha512;
    if (await downloadWhole(address, download, { size, isWhole }, options)) return;
    throw new HotError('integrity', 'package sha512 mismatch');
  }
}

function contentOf(file: string): string {
  try {
    return readFileSync(file, 'utf8').trim();
  } catch {
    return '';
  }
}
