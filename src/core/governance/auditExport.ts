// Hands the audit trail out: as a table in people's words, or as it was written.

import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { csvText } from '../../base/csv.ts';
import { pickFiles } from '../../base/dialogs/dialogParent.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { type AuditEntry, type AuditExport, audit, exportAuditTo, listAudit } from '../../base/log/auditTrail.ts';
import { t } from '../../base/texts/translate.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import type { AuditExportResult } from '../../bridge/requests/governance.ts';
import { AUDIT_RESULT_NAMES } from '../../bridge/vocabulary/approvals.ts';
import type { Window } from '../../host/index.ts';
import { auditActionLabel, auditReasonLabel, auditSubjectLabel } from './auditLabels.ts';

const MOST_ROWS = 5000;
const MOST_A_MINUTE = 10;

/** Asks the person where to. Each export stands in the trail itself. */
export async function exportAudit(from: Window): Promise<AuditExportResult> {
  rateLimit('AUDIT_EXPORT', MOST_A_MINUTE);
  const [path] = await pickFiles({
    kind: 'save',
    title: t('导出操作记录'),
    at: join(homedir(), 'Downloads', exportFileName()),
    filters: [
      { name: t('表格（CSV，可用 Excel 打开）'), extensions: ['csv'] },
      { name: t('原始记录（JSON Lines）'), extensions: ['jsonl'] },
    ],
    parent: from,
  });
  if (!path) return { ok: false, canceled: true };
  const done = /\.jsonl$/i.test(path) ? exportAuditTo(path) : exportAuditCsvTo(path);
  const reason = done.ok ? {} : { reason: done.message };
  audit({ actor: 'user', action: 'audit.export', result: done.ok ? 'ok' : 'fail', subject: path, ...reason });
  return done.ok ? { ok: true, path: done.path } : done;
}

/** Never fails. */
export function exportAuditCsvTo(target: string): AuditExport {
  try {
    const entries = listAudit({ limit: MOST_ROWS })
      .reverse()
      .sort((a, b) => a.at - b.at);
    mkdirSync(dirname(target), { recursive: true });
    writeFileAtomicSync(target, auditRowsToCsv(entries));
    return { ok: true, path: target, lines: entries.length };
  } catch (error) {
    return { ok: false, message: userFacingError(error, t('导出失败')) };
  }
}

function auditRowsToCsv(entries: readonly AuditEntry[]): string {
  const heading = [t('时间'), t('谁'), t('操作'), t('结果'), t('对象'), t('原因'), t('会话')];
  const rows = entries.map(({ at, actor, action, result, subject = '', reason = '', sessionId = '' }) => [
    new Date(at).toISOString(),
    actor,
    auditActionLabel(action),
    t(AUDIT_RESULT_NAMES[result]),
    auditSubjectLabel(action, subject),
    auditReasonLabel(reason),
    sessionId,
  ]);
  return csvText([heading, ...rows]);
}

const exportFileName = (): string => `quorvane-audit-${new Date().toISOString().slice(0, 10)}.csv`;
