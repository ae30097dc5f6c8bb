// Proves a runtime before it is used: its files are those that were found to work, or else still those of its archive, and its
// programs are tried now. What is missing beside the core is reported, and the runtime used all the same.

import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { type Log, silentLog } from '../../../base/log/log.ts';
import { jsonIn, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { noteContents, requireContents } from './contents.ts';
import { runtimeFingerprint } from './fingerprint.ts';
import { verifyCdnRuntime } from './programChecks.ts';
import { buildChecksPassed, readRelease } from './release.ts';

const RECORD = 'verification.json';
const REVISION = 1;
const REPORT_EVERY_MS = 150;

/** Something that doesn't work although the runtime does. */
export interface RuntimeIssue {
  readonly check: string;
  /** For people. */
  readonly label: string;
  readonly error: string;
}

export interface VerifyOptions {
  readonly signal: AbortSignal;
  readonly platform: string;
  readonly appVersion: string;
  /** Its files have just come from an archive with the right digest. */
  readonly archiveVerified: boolean;
  readonly log?: Log;
  readonly onProgress?: (detail: string, percent: number) => void;
  readonly tryPrograms?: typeof verifyCdnRuntime;
}

/** Fails when the runtime can't be used. */
export async function verifyRuntime(
  directory: string,
  options: VerifyOptions,
): Promise<{ readonly issues: readonly RuntimeIssue[] }> {
  const { appVersion, archiveVerified, log = silentLog, onProgress = () => {}, platform, signal } = options;
  const { tryPrograms = verifyCdnRuntime } = options;
  const comparing = t('核对本地运行时文件指纹');
  let reportedAt = Number.NEGATIVE_INFINITY;
  const fingerprint = () =>
    runtimeFingerprint(directory, platform, signal, (percent) => {
      const now = performance.now();
      if (percent < 100 && now - reportedAt < REPORT_EVERY_MS) return;
      reportedAt = now;
      onProgress(comparing, percent);
    });

  onProgress(comparing, 0);
  const found = await fingerprint();
  const known = readRecord(directory);
  const mayBeMended = known.issues.length > 0 && known.shell !== appVersion;
  if (known.revision === REVISION && known.fingerprint === found && !mayBeMended) {
    onProgress(t('运行时文件指纹一致'), 100);
    return { issues: known.issues };
  }

  await (archiveVerified ? noteContents : requireContents)(directory, signal);
  const release = readRelease(directory);
  const isAccepted = archiveVerified && buildChecksPassed(release, platform);
  if (isAccepted) onProgress(t('运行时摘要与构建功能验收记录已通过'), 100);
  const issues = isAccepted ? [] : await tryPrograms(directory, { signal, platform, log, onProgress });
  const settled = isAccepted ? found : await fingerprint(); // programs that ran may have left something behind
  signal.throwIfAborted();
  const verdict = { revision: REVISION, fingerprint: settled, degraded: issues, shell: appVersion };
  // The fingerprint passes over this name, should it be left behind.
  const tmpPath = join(directory, `.verification-${randomUUID()}.tmp`);
  try {
    await writeFileAtomic(join(directory, RECORD), JSON.stringify(verdict), { tmpPath });
  } catch (error) {
    log.warn('runtime', '[runtime-verification] 功能已验证，指纹缓存写入失败，下次启动重新检查', {
      error: messageOf(error),
    });
  }
  return { issues };
}

/** What didn't work when this runtime was last verified. */
export const knownIssues = (directory: string): readonly RuntimeIssue[] => readRecord(directory).issues;

function readRecord(directory: string) {
  const { revision, fingerprint, degraded, shell } = readJson(join(directory, RECORD));
  const issues = list(degraded)
    .map(record)
    .map(({ check, label, error }) => ({ check: text(check), label: text(label), error: text(error) }));
  return { revision, fingerprint, shell, issues };
}

function readJson(path: string) {
  try {
    return record(jsonIn(readFileSync(path, 'utf8')));
  } catch {
    return {}; // the runtime was never verified, or is verified anew
  }
}
