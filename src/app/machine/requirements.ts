// Whether this computer is strong enough, and what to do where it isn't.

import { cpus, freemem, totalmem } from 'node:os';
import { freeBytesIn } from '../../base/files/freeSpace.ts';
import { t } from '../../base/texts/translate.ts';
import type { RequirementIssue, RequirementReport } from '../../bridge/requests/machine.ts';

const GB = 1024 ** 3;
const MEM_SEVERE_GB = 5.5;
/** A computer sold with 8 GB shows a little less. */
const MEM_WARN_GB = 7.5;
const CPU_WARN = 4;
const DISK_SEVERE_GB = 2;
const DISK_WARN_GB = 5;
const FREE_MEM_INFO_GB = 1;

export interface Machine {
  readonly totalMemBytes: number;
  readonly freeMemBytes: number;
  /** 0: unknown. */
  readonly cpuCount: number;
  readonly platform: NodeJS.Platform;
  readonly diskFreeBytes?: number | undefined;
}

/**
 * Rounds to one decimal. Total memory and disk space are judged by this rounded figure, the same
 * one the texts show: 7.46 GB becomes 7.5 and brings no warning, 7.44 becomes 7.4 and does.
 */
const gigabytes = (bytes: number) => Math.round((bytes / GB) * 10) / 10;

/**
 * Severe is tested before warn in the same chain, so memory and disk each give at most one issue.
 */
export function evaluateRequirements(machine: Machine): RequirementReport {
  const { cpuCount, platform } = machine;
  const memoryGb = gigabytes(machine.totalMemBytes);
  const diskFreeGb = machine.diskFreeBytes === undefined ? undefined : gigabytes(machine.diskFreeBytes);
  const issues: RequirementIssue[] = [];
  const advise = (id: RequirementIssue['id'], level: RequirementIssue['level'], text: string) =>
    issues.push({ id, level, text });

  if (memoryGb < MEM_SEVERE_GB) {
    const values = { n: memoryGb };
    const text = t(
      '内存只有 {n} GB，低于建议的 8 GB：打开对话、跑工作流会很慢，内存不够时 AI 服务可能被系统强制关掉。',
      values,
    );
    advise('memory', 'severe', text);
  } else if (memoryGb < MEM_WARN_GB) {
    advise('memory', 'warn', t('内存 {n} GB，低于建议的 8 GB：同时开多个对话或工作流时会变慢。', { n: memoryGb }));
  }
  // Without the first condition an unknown count of 0 would be reported as a weak processor.
  if (cpuCount > 0 && cpuCount < CPU_WARN) {
    advise('cpu', 'warn', t('处理器只有 {n} 个核心，低于建议的 4 个：启动和处理文件会比较慢。', { n: cpuCount }));
  }
  if (diskFreeGb !== undefined && diskFreeGb < DISK_SEVERE_GB) {
    const text = t('数据所在磁盘只剩 {n} GB：运行时更新、生成文件可能失败。请清理出至少 5 GB。', { n: diskFreeGb });
    advise('disk', 'severe', text);
  } else if (diskFreeGb !== undefined && diskFreeGb < DISK_WARN_GB) {
    advise('disk', 'warn', t('数据所在磁盘只剩 {n} GB，建议保留 5 GB 以上。', { n: diskFreeGb }));
  }
  // Judged by the unrounded bytes, unlike the total: 0.97 GB free brings the hint, whose text then
  // says 1 GB.
  if (platform === 'win32' && machine.freeMemBytes / GB < FREE_MEM_INFO_GB) {
    const n = gigabytes(machine.freeMemBytes);
    advise('free-memory', 'info', t('当前可用内存只有 {n} GB，建议先关掉其他占内存的程序。', { n }));
  }
  // The fingerprint holds levels but no amounts, so it stays the same while a value moves within
  // its level. Info is left out, and sorting makes it independent of the order of the checks:
  // severe memory and a disk warning give "disk:warn|memory:severe".
  return {
    issues,
    fingerprint: issues
      .filter(({ level }) => level !== 'info')
      .map(({ id, level }) => `${id}:${level}`)
      .sort()
      .join('|'),
    summary: { memoryGb, cpuCount, ...(diskFreeGb !== undefined && { diskFreeGb }) },
  };
}

/**
 * A disk that can't be measured becomes undefined: no disk issue arises and the summary has no
 * diskFreeGb, while the other checks still count.
 */
export const checkSystemRequirements = async (dataDir: string): Promise<RequirementReport> =>
  evaluateRequirements({
    totalMemBytes: totalmem(),
    freeMemBytes: freemem(),
    cpuCount: cpus().length,
    platform: process.platform,
    diskFreeBytes: await freeBytesIn(dataDir).catch(() => undefined),
  });
