// The application's folder among the user's documents. When it can't be written (a blocked or disconnected folder), one
// other folder is chosen for the whole run, so that nothing ends up in two places.

import { join } from 'node:path';
import { whyUnwritable, whyUnwritableSync } from '../files/probeWritable.ts';
import type { Log } from '../log/log.ts';

/** Among the application's data: where employees work when nobody can write among the user's documents. */
export const WORK_AMONG_DATA = 'workspace';
const PRIME_TIMEOUT_MS = 4000;

export interface DocumentsRootResult {
  readonly dir: string;
  readonly fallback: boolean;
  /** Why the preferred folder can't be used: an error code, a message or "timeout". */
  readonly reason?: string;
  readonly preferred: string;
}

export interface DocumentsRootOptions {
  /** The system's documents folder, else the home folder. */
  readonly documentsDir: string;
  readonly homeDir: string;
  /** The application's data folder. */
  readonly dataDir: string;
  /** The brand's name for the folder. */
  readonly folderName: string;
  readonly log: Pick<Log, 'warn'>;
  readonly primeTimeoutMs?: number;
  readonly probe?: (folder: string) => Promise<string | undefined>;
}

export interface DocumentsRoot {
  /** Blocks while it looks for the first time. */
  resolve(): DocumentsRootResult;
  /** Looks in the background, so that `resolve` needn't: a disconnected network folder can take long to answer. */
  prime(): Promise<DocumentsRootResult>;
  documentsPath(...segments: string[]): string;
}

export function createDocumentsRoot(options: DocumentsRootOptions): DocumentsRoot {
  const { documentsDir, homeDir, dataDir, folderName, log, probe = whyUnwritable } = options;
  const { primeTimeoutMs = PRIME_TIMEOUT_MS } = options;
  const preferred = join(documentsDir, folderName);
  const fallbacks = [join(homeDir, folderName), join(dataDir, WORK_AMONG_DATA, folderName)].filter(
    (folder) => folder !== preferred,
  );
  let settled: DocumentsRootResult | undefined;
  let priming: Promise<DocumentsRootResult> | undefined;

  const settle = (reason: string | undefined, usable: string | undefined): DocumentsRootResult => {
    if (settled) return settled;
    const dir = reason === undefined ? preferred : (usable ?? preferred);
    settled = { dir, preferred, fallback: dir !== preferred, ...(reason !== undefined && { reason }) };
    if (reason !== undefined) {
      const message = usable
        ? '「文档」下的应用目录用不了，本次运行改用别的目录（文件会存到这里）'
        : '「文档」下的应用目录和备用目录都写不进去，仍按原路径使用（写文件会失败）';
      log.warn('documents-root', message, { preferred, reason, dir });
    }
    return settled;
  };

  const resolve = () => {
    if (settled) return settled;
    const reason = whyUnwritableSync(preferred);
    const isUsable = (folder: string) => whyUnwritableSync(folder) === undefined;
    return settle(reason, reason === undefined ? undefined : fallbacks.find(isUsable));
  };

  const look = async () => {
    const timeout = Promise.withResolvers<string>();
    const timer = setTimeout(() => timeout.resolve('timeout'), primeTimeoutMs);
    const reason = await Promise.race([probe(preferred), timeout.promise]);
    clearTimeout(timer);
    if (reason === undefined) return settle(undefined, undefined);
    for (const folder of fallbacks) {
      if ((await probe(folder)) === undefined) return settle(reason, folder);
    }
    return settle(reason, undefined);
  };

  return {
    resolve,
    prime: () => {
      priming ??= look();
      return priming;
    },
    documentsPath: (...segments) => join(resolve().dir, ...segments),
  };
}
