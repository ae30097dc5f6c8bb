// Says why a skill may not be installed. Callers put the reason into a sentence of their own.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import { readSkillBlocklist, type ScanLog } from './blocklist.ts';
import { scanSkillDir } from './folderScan.ts';
import { doctorRuleReason } from './reasons.ts';
import type { SkillScanHit } from './ruleScanner.ts';

export interface InstallCheckOptions {
  /** The skill repository whose blocklist counts. */
  readonly repository?: string | undefined;
  readonly log?: ScanLog;
}

/** Nothing for a skill that may be installed; so too when it can't be searched. */
export async function skillInstallBlockReason(
  folder: string,
  { repository, log }: InstallCheckOptions = {},
): Promise<string | undefined> {
  try {
    const blocklist = repository === undefined ? undefined : await readSkillBlocklist(repository, log);
    const { hits, timedOut } = await scanSkillDir(folder, { blocklist });
    if (timedOut !== undefined) log?.('扫描超时，余下文件跳过（不因超时拒装）', { dir: folder, file: timedOut });
    return installBlockReasonOf(hits, { dir: folder }, log);
  } catch (error) {
    log?.('扫描出错，按未命中放行', { dir: folder, error: messageOf(error) });
    return undefined;
  }
}

export function installBlockReasonOf(
  hits: readonly SkillScanHit[],
  context: Readonly<Record<string, unknown>>,
  log?: ScanLog,
): string | undefined {
  const [first] = hits;
  if (!first) return undefined;
  const rules = [...new Set(hits.map(({ rule }) => rule))];
  const at = hits.slice(0, 3).map(({ file, line }) => `${file}:${line}`);
  log?.('技能命中投毒规则，拒绝安装', { ...context, rules, at });
  const place = hits.find(({ line }) => line > 0);
  return t('未通过安全检查：{p0}（{p1}）', {
    p0: [...new Set(rules.map(doctorRuleReason))].join(t('；')),
    p1: place ? `${place.file}:${place.line}` : first.file,
  });
}
