// The Node that runs connectors, hooks and command-line engines: the one shipped with the application, or a version that
// the user downloaded. Never one that happens to be installed on the computer.

import { type ChildProcess, type SpawnOptions, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { launchManaged } from '../../../base/processes/managed.ts';
import { t } from '../../../base/texts/translate.ts';
import { withoutDebugger } from '../environment.ts';
import type { DownloadProgress } from './download.ts';
import { downloadNode, EXECUTABLE, isNodeVersion } from './nodeDownload.ts';

const VERSION_TIMEOUT_MS = 3000;
const SOURCE = 'script-runtime';

export interface ScriptRuntimeOptions {
  /** Executables that ship with the application: in folders named by platform and processor, or directly. */
  readonly bundledPath: string;
  /** One folder for each downloaded version. */
  readonly userDataPath: string;
  /**
   * JSON with `version` and `verified`, written after a download succeeded. Without this file
   * there is no active version.
   */
  readonly activeVersionFile: string;
  /** Prefer the active download over the shipped executable. */
  readonly useDownloadedForExecution: boolean;
  readonly log: Log;
  /** Where versions are downloaded from. */
  readonly downloadAddress?: string;
}

export interface ScriptRuntimeInfo {
  readonly version: string;
  readonly executablePath: string;
  readonly source: 'downloaded' | 'bundled';
}

export interface DownloadedVersion {
  readonly version: string;
  readonly path: string;
  readonly source: 'downloaded';
  /**
   * True for the one version that the active version file names, false for the other folders
   * beside it.
   */
  readonly verified: boolean;
}

/**
 * Finds the executable anew for each start, so a finished download needs no restart of the
 * application. What decides is the active version file together with the folders on disk; the only
 * thing remembered here is the answer of `getRuntimeInfo`.
 */
export class ScriptRuntime {
  readonly #options: ScriptRuntimeOptions;
  /**
   * Stays until `downloadScriptRuntime` clears it. A change made to the files in another way
   * doesn't show in it.
   */
  #info: ScriptRuntimeInfo | undefined;

  constructor(options: ScriptRuntimeOptions) {
    this.#options = options;
  }

  resolveExecutable(): string {
    // A missing or unusable download gives undefined here, and the shipped executable takes its
    // place. An error comes only when both are missing.
    const downloaded = this.#options.useDownloadedForExecution ? this.resolveDownloadedExecutable() : undefined;
    const executable = downloaded ?? this.resolveBundledExecutable();
    if (executable) return executable;
    const message = t('内置运行组件不可用，请重新安装应用或在设置中重新下载运行时。');
    throw new CodedError('SCRIPT_RUNTIME_MISSING', message);
  }

  resolveBundledExecutable(): string | undefined {
    const folder = resolve(this.#options.bundledPath);
    // The folder for platform and processor, such as `linux-x64`, goes before an executable that
    // lies directly in `bundledPath`.
    return [join(folder, `${process.platform}-${process.arch}`, EXECUTABLE), join(folder, EXECUTABLE)].find(existsSync);
  }

  resolveDownloadedExecutable(): string | undefined {
    const version = this.#activeVersion();
    // The version has passed `isNodeVersion` by now, so it can be joined to the path. Its folder
    // may have been deleted since, hence the look at the disk.
    const executable = version && join(this.#options.userDataPath, version, EXECUTABLE);
    return executable && existsSync(executable) ? executable : undefined;
  }

  /** The child ends with the application. */
  spawnManagedProcess(
    args: readonly string[],
    options: SpawnOptions = {},
  ): { readonly process: ChildProcess; readonly executablePath: string } {
    const executablePath = this.resolveExecutable();
    // The caller's variables win over the application's. Debugger flags are taken out after the
    // merge, because the caller's own NODE_OPTIONS may hold them as well.
    const env = withoutDebugger({ ...process.env, ...options.env });
    // `env` has to stand behind `...options`, or the caller's unfiltered variables would replace
    // it.
    return { process: launchManaged(executablePath, args, { ...options, env }), executablePath };
  }

  /** Keeps the main process waiting at the first call, for three seconds at most. */
  getRuntimeInfo(): ScriptRuntimeInfo {
    if (this.#info) return this.#info;
    const executablePath = this.resolveExecutable();
    // Comparing paths keeps this right when downloads are switched off: an active v7.8.9 may
    // exist, but the path in use is the shipped one, so the source is "bundled".
    const source = this.resolveDownloadedExecutable() === executablePath ? 'downloaded' : 'bundled';
    // An "unknown" version is remembered too, so a Node that doesn't answer holds up just the
    // first call.
    this.#info = { version: this.#askVersion(executablePath), executablePath, source };
    return this.#info;
  }

  listDownloadedVersions(): DownloadedVersion[] {
    const folder = resolve(this.#options.userDataPath);
    if (!existsSync(folder)) return [];
    const active = this.#activeVersion();
    try {
      // Loose files and folders whose names are no Node version are passed over.
      return readdirSync(folder, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() && isNodeVersion(entry.name))
        .map(({ name }) => ({
          version: name,
          path: join(folder, name),
          source: 'downloaded',
          verified: name === active,
        }));
    } catch (error) {
      this.#options.log.warn(SOURCE, `Downloaded versions can't be listed: ${messageOf(error)}`);
      return [];
    }
  }

  /** The version is in use from the next start of a process on. */
  async downloadScriptRuntime(version: string, onProgress: (progress: DownloadProgress) => void): Promise<void> {
    const { userDataPath, activeVersionFile, downloadAddress } = this.#options;
    // When this fails, nothing below runs, and the version that was active before stays so. The
    // returned name is the one to store: "7.8.9" comes back as "v7.8.9".
    const name = await downloadNode(version, { folder: userDataPath, address: downloadAddress, onProgress });
    writeJsonAtomic(activeVersionFile, { version: name, verified: true });
    // Cleared after the file is written, so that the next `getRuntimeInfo` asks the new
    // executable.
    this.#info = undefined;
  }

  /** Only once its download was verified. */
  #activeVersion(): string | undefined {
    const { activeVersionFile, log } = this.#options;
    if (!existsSync(activeVersionFile)) return undefined;
    try {
      const { version, verified } = record(JSON.parse(readFileSync(activeVersionFile, 'utf8')));
      // Just the value `true` counts, not "true" or 1. The check of the name matters because the
      // name becomes part of a path: "../versions/v1.2.3" would otherwise lead out of the folder
      // and back.
      return verified === true && isNodeVersion(text(version)) ? text(version) : undefined;
    } catch (error) {
      // A broken file counts as no active version, so processes still start with the shipped Node.
      log.warn(SOURCE, `The active version can't be read: ${messageOf(error)}`);
      return undefined;
    }
  }

  #askVersion(executable: string): string {
    const { status, stdout, error } = spawnSync(executable, ['--version'], {
      timeout: VERSION_TIMEOUT_MS,
      encoding: 'utf8',
      windowsHide: true,
      env: withoutDebugger(process.env),
    });
    if (error) this.#options.log.warn(SOURCE, `The version can't be asked: ${messageOf(error)}`);
    // After a timeout or a failed start the status isn't 0, and a program may also print nothing;
    // all of these give "unknown". An exit code other than 0 alone is not logged.
    return (status === 0 && stdout.trim()) || 'unknown';
  }
}
