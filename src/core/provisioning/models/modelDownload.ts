// A model's download as people see it: how far it is, and what went wrong.

import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { InstallProgress, InstallResult } from '../../../bridge/requests/localComponents.ts';
import { downloadFromHub, type HubDownloadOptions } from './hubDownload.ts';
import type { HubModel } from './hubListing.ts';
import { forgetWhisperRemoval, whisperSizeOf } from './whisper.ts';

const MIB = 1024 * 1024;

export interface DownloadedModel extends HubModel {
  readonly id: string;
  /** For people. */
  readonly label: string;
}

export interface ModelDownloadOptions extends Pick<HubDownloadOptions, 'fetch' | 'env' | 'signal'> {
  /**
   * Called from within the download, so an error thrown here while files are coming in ends it as
   * failed.
   */
  readonly report: (progress: InstallProgress) => void;
  /** Whether the model is there, as whoever uses it would look. */
  readonly isReady: () => boolean;
  readonly log?: Pick<Log, 'info'>;
}

/**
 * Done is rounded down and the total up: with all of 32,885,699 bytes there, the line reads 31 of
 * 32 MB. The percentage stops at 99, because checks still follow the last byte; 100 comes only
 * with the phase "done".
 */
export function downloadingProgress(id: string, bytes: number, totalBytes = 0): InstallProgress {
  const doneMb = Math.floor(bytes / MIB);
  // An unknown total would mean dividing by zero, so only the amount is told.
  if (totalBytes <= 0) {
    return { id, phase: 'downloading', bytes, totalBytes: 0, percent: 0, line: t('已下载 {p0} MB', { p0: doneMb }) };
  }
  const percent = Math.min(99, Math.floor((bytes * 100) / totalBytes));
  const values = { p0: doneMb, p1: Math.ceil(totalBytes / MIB), p2: percent };
  const line = t('已下载 {p0} MB / 约 {p1} MB（{p2}%）', values);
  return { id, phase: 'downloading', bytes, totalBytes, percent, line };
}

/** From one of `HUBS`, or another that works like the global one, into a folder of `ModelFolders`. Never fails. */
export async function downloadHubModel(
  hub: string,
  model: DownloadedModel,
  base: string,
  { report, isReady, log, ...question }: ModelDownloadOptions,
): Promise<InstallResult> {
  const { id, label, repoId } = model;
  // A hub that doesn't parse as an address is shown as it stands.
  const source = URL.parse(hub)?.host ?? hub;
  const failed = (error: string): InstallResult => ({ ok: false, id, installed: false, error });
  report({ id, phase: 'start', line: t('准备下载 {p0}', { p0: label }), source });

  try {
    await downloadFromHub(hub, model, base, {
      ...question,
      onProgress: (bytes, totalBytes) => report({ ...downloadingProgress(id, bytes, totalBytes), source }),
    });
    const size = whisperSizeOf(repoId);
    // Comes before `isReady` is asked. It is inside the `try`, so a failure here also makes the
    // download count as failed.
    if (size) await forgetWhisperRemoval(base, size);
  } catch (error) {
    const line = reasonOf(error);
    // After an abort nothing more is reported, but the caller still gets a failed result.
    if (!question.signal?.aborted) report({ id, phase: 'resolving', line });
    return failed(line);
  }
  // A download without errors isn't enough: the model must also be found by the check that its
  // user relies on.
  if (!isReady()) return failed(t('模型下载失败'));
  report({ id, phase: 'done', percent: 100, line: t('{p0} 已就绪', { p0: label }) });
  log?.info('py-ext', '[py-ext] 模型已下载', { id, repoId });
  return { ok: true, id, installed: true };
}

/**
 * The message of a `CodedError` is already worded for people. A timeout has its own line, and
 * anything else goes through `userFacingError` with a general text to fall back on.
 */
function reasonOf(error: unknown): string {
  if (error instanceof CodedError) return error.message;
  const isSilent = (error as NodeJS.ErrnoException).code === 'ETIMEDOUT';
  return isSilent ? t('下载连接长时间无响应，正在尝试其他通道') : userFacingError(error, t('模型下载失败'));
}
