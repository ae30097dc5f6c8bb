// Fetches packed models of the speech toolkit, from the first address that has them.

import { classifyError } from '../../../base/errors/classify.ts';
import { technicalHint } from '../../../base/errors/kindHints.ts';
import type { Log } from '../../../base/log/log.ts';
import { number, text } from '../../../base/loose.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { t } from '../../../base/texts/translate.ts';
import type { InstallProgress, InstallResult } from '../../../bridge/requests/localComponents.ts';
import { downloadingProgress } from '../models/modelDownload.ts';
import { ARCHIVE_DOWNLOAD_PY } from './archiveProgram.ts';
import { toldIn } from './downloadLines.ts';
import { hearProgram } from './heardProgram.ts';

/**
 * Silence is noticed at the next look, so with the usual limit of 60 seconds the program is
 * stopped up to about 5 seconds later than that.
 */
const LOOK_EVERY_MS = 5000;
const LONGEST_SILENCE_MS = 60_000;

export interface PackedModel {
  readonly id: string;
  readonly folder: string;
  readonly bytes: number;
  /** Of the archive; without it the files in `keep` are what is proven. */
  readonly sha256?: string | undefined;
  /** Names of the files to take out of it, with their SHA-256. */
  readonly keep?: Readonly<Record<string, string>>;
  /**
   * Asked after the program has ended with code 0; both are needed before a model counts as
   * installed.
   */
  readonly isReady: () => boolean;
}

export interface ArchiveDownloadOptions {
  readonly python: string | undefined;
  readonly report: (progress: InstallProgress) => void;
  readonly signal: AbortSignal;
  readonly log: Pick<Log, 'warn'>;
  readonly longestSilenceMs?: number;
}

/** Never fails. */
export async function downloadArchiveVia(
  url: string,
  { id, folder, bytes, sha256 = '', keep, isReady }: PackedModel,
  { log, python, report, signal, longestSilenceMs = LONGEST_SILENCE_MS }: ArchiveDownloadOptions,
): Promise<InstallResult> {
  const failed = (error: string): InstallResult => ({ ok: false, id, installed: false, error });
  if (!python) return failed(t('找不到 Python 运行时，无法下载模型'));
  // Progress and log name just the host; an address that can't be parsed is shown as it is.
  const source = URL.parse(url)?.host ?? url;
  // Kept apart from the caller's signal. Either one ends the program, but afterwards this one
  // tells that silence was the cause, which has a message of its own.
  const silence = new AbortController();
  /** Unpacking may take long, and says nothing meanwhile. */
  let isDownloading = true;
  let heardAt = performance.now();
  // A limit below 5 seconds also shortens the interval: with 3000 ms it looks every 3000 ms
  // instead of every 5000.
  const watch = setInterval(
    () => {
      if (isDownloading && performance.now() - heardAt > longestSilenceMs) silence.abort();
    },
    Math.min(LOOK_EVERY_MS, longestSilenceMs),
  );
  let reason = '';
  let isUseless = false;
  // While this waits, `onLine` fills the variables above, and the answer is chosen from them once
  // the program has ended. "-u" matters for the watch: buffered output would come late and look
  // like silence. "-I" keeps Python from taking in modules and settings of the user.
  const { code, lastError } = await hearProgram({
    command: python,
    args: [
      ...['-I', '-X', 'utf8', '-u', '-c', ARCHIVE_DOWNLOAD_PY, url, folder, sha256, String(bytes)],
      ...(keep ? [JSON.stringify(keep)] : []),
    ],
    env: buildPythonEnv(process.env),
    signal: AbortSignal.any([signal, silence.signal]),
    onLine: (line) => {
      const told = toldIn(line);
      if (told?.phase === 'error') {
        // Kept instead of reported, since the text for people is chosen at the end; this one goes
        // to the log and to classifyError.
        reason = text(told.line);
        isUseless = told.isUseless === true;
      }
      if (told?.phase === 'installing') {
        isDownloading = false;
        report({ id, phase: 'installing', line: t('正在解开模型…') });
      }
      // Other lines, and those toldIn makes nothing of, don't put off the end of the silence.
      if (told?.phase !== 'downloading') return;
      heardAt = performance.now();
      report({ ...downloadingProgress(id, number(told.bytes), number(told.totalBytes) || bytes), source });
    },
  });
  clearInterval(watch);
  // Stands before the look at the silence, so a model that is in place counts even if the watch
  // fired at the last moment.
  if (code === 0 && isReady()) return { ok: true, id, installed: true };
  if (silence.signal.aborted) return failed(t('下载连接长时间无响应，正在尝试其他通道'));
  log.warn('py-ext', '[py-ext] 归档模型下载失败', { id, source, error: reason || lastError });
  // What came was not what was promised, which says more than a guess from the error text. Other
  // failures, such as "another file: 6/1000", get the hint for their kind or else the general
  // message.
  if (isUseless) return failed(t('模型文件校验失败，请重试'));
  return failed(technicalHint(classifyError(reason || lastError)) ?? t('模型下载失败，请稍后重试'));
}
