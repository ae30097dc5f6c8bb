// Other versions of the programs that engines run on. Of each program one is downloaded at a time, and every window sees
// how far it is.

import { CodedError } from '../../base/codedError.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { validatePayload } from '../../bridge/payloadChecks.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { EngineProgramDownload } from '../../bridge/requests/enginePrograms.ts';
import type { DownloadProgress } from '../../core/engines/outside/download.ts';
import type { RuzuRidaRuntime } from '../../core/engines/outside/ruzuridaRuntime.ts';
import type { ScriptRuntime } from '../../core/engines/outside/scriptRuntime.ts';
import { type EnginePrograms, nodeInUse, ruzuridaInUse } from './snapshots.ts';

type Kind = EngineProgramDownload['kind'];
/**
 * Does the actual download and reports through the callback; a report may hold just the fields
 * that changed.
 */
type Run = (onProgress: (progress: Partial<DownloadProgress>) => void) => Promise<unknown>;

/**
 * Keeps two maps by program: the last known state, which outlives the download, and the promise of
 * a running one, which goes when it ends either way. Programs don't block each other, since both
 * maps are keyed by kind.
 */
export class ProgramDownloads {
  readonly #latest = new Map<Kind, EngineProgramDownload>();
  readonly #running = new Map<Kind, Promise<void>>();
  readonly #tell: (download: EngineProgramDownload) => void;

  constructor(tell: (download: EngineProgramDownload) => void) {
    this.#tell = tell;
  }

  /** The last one of each program. */
  all(): readonly EngineProgramDownload[] {
    return [...this.#latest.values()];
  }

  /** Joins a running download of the same version, and refuses another one. */
  trackDownload(kind: Kind, version: string, run: Run): Promise<void> {
    const running = this.#running.get(kind);
    if (!running) {
      // `#run` publishes its first state before it waits for anything, so `#latest` holds this
      // version by the time anyone can try to join. The kept promise includes the removal: whoever
      // awaits it can start another version right after.
      const started = this.#run(kind, version, run).finally(() => this.#running.delete(kind));
      this.#running.set(kind, started);
      return started;
    }
    // Joiners get the same promise, and so the same failure. With `v1.0.0` running, `v1.0.0` joins
    // and `v2.0.0` is refused.
    if (this.#latest.get(kind)?.version === version) return running;
    throw new CodedError('DOWNLOAD_RUNNING', t('此运行时已有下载正在进行'));
  }

  async #run(kind: Kind, version: string, run: Run): Promise<void> {
    let current: EngineProgramDownload = {
      ...{ kind, version, percent: 0, bytesDownloaded: 0, totalBytes: 0 },
      status: 'downloading',
    };
    const publish = (changes: Partial<EngineProgramDownload> = {}) => {
      // A new object each time, so states already told don't change afterwards. `kind` and
      // `version` come last so that no report can replace them.
      current = { ...current, ...changes, kind, version };
      this.#latest.set(kind, current);
      this.#tell(current);
    };
    publish();
    try {
      await run(publish);
      // Only percent and status are set; the byte counts stay as last reported.
      publish({ percent: 100, status: 'completed' });
    } catch (error) {
      // Percent stays where it stopped. Windows get the readable text, while the original error
      // goes on to those who wait.
      publish({ status: 'failed', error: userFacingError(error, t('下载失败')) });
      throw error;
    }
  }
}

export interface ProgramDownloadNeeds extends EnginePrograms {
  readonly nodeRuntime: EnginePrograms['nodeRuntime'] & Pick<ScriptRuntime, 'downloadScriptRuntime'>;
  readonly ruzuridaRuntime: EnginePrograms['ruzuridaRuntime'] &
    Pick<RuzuRidaRuntime, 'checkForUpdate' | 'downloadRuntime'>;
}

export function registerRuntimeHandlers({ handle }: Registrar, needs: ProgramDownloadNeeds): void {
  const { nodeRuntime, ruzuridaRuntime } = needs;
  // One instance serves both programs and the status, so a window that opens later sees downloads
  // that others began.
  const downloads = new ProgramDownloads((download) => broadcast('RUNTIME_DOWNLOAD_PROGRESS', download));
  handle('RUNTIME_STATUS', async () => ({
    downloads: downloads.all(),
    nodeRuntime: await nodeInUse(needs),
    ruzuridaRuntime: ruzuridaInUse(needs),
  }));
  handle('RUNTIME_NODE_DOWNLOAD', async (payload) => {
    validatePayload(payload, 'RUNTIME_NODE_DOWNLOAD', { version: 'string' });
    // Trimmed before it is compared, so ` v1.0.0 ` joins a running `v1.0.0`.
    const version = payload.version.trim();
    await downloads.trackDownload('node', version, (tell) => nodeRuntime.downloadScriptRuntime(version, tell));
    return { success: true };
  });
  handle('RUNTIME_RUZURIDA_DOWNLOAD', async (payload) => {
    validatePayload(payload, 'RUNTIME_RUZURIDA_DOWNLOAD', { version: 'string' });
    const version = payload.version.trim();
    await downloads.trackDownload('ruzurida', version, (tell) => ruzuridaRuntime.downloadRuntime(version, tell));
    return { success: true };
  });
  handle('RUNTIME_RUZURIDA_CHECK_UPDATE', () => ruzuridaRuntime.checkForUpdate());
}
