// All that helps to understand a run that went wrong, in one zip file that people may send to somebody: what happened and what
// it cost, the workflow, and what the log says of it. It holds none of the secrets that are configured here.

import { readFile } from 'node:fs/promises';
import { zipOf } from '../../../base/files/zip.ts';
import { redactSecrets, redactValue } from '../../../base/log/redaction.ts';
import { isRecord } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { maskerOf } from '../../../core/telemetry/configuredSecrets.ts';
import type { RunTrace } from '../../../core/telemetry/traces/runTrace.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { attributeRunCost } from '../traces/cost.ts';
import { durationOf } from '../traces/figures.ts';
import { buildRunTimeline } from '../traces/timeline.ts';

export interface Surroundings {
  /**
   * When it is left out, the readme prints "app ?" instead.
   */
  readonly appVersion?: string | undefined;
  readonly platform: string;
}

export interface DiagnosedRun {
  /**
   * Handed over unmasked; buildDiagnosticZip masks it on the way into each file.
   */
  readonly trace: RunTrace;
  /**
   * Without it the zip merely lacks workflow.json.
   */
  readonly workflow?: WorkflowDefinition | undefined;
  /** The oldest first. */
  readonly logFiles: readonly string[];
  readonly meta: Surroundings;
  /** Whole values. */
  readonly secrets: readonly string[];
}

/**
 * Counted in bytes of the text after masking, 2,097,152 in all, and not per log file.
 */
const MAX_LOG_BYTES = 2 * 1024 * 1024;
const MAX_ERROR_CHARS = 500;
const DEAREST_STEPS = 5;

/**
 * The trace, the workflow and the analysis go through the same json helper, while the readme and
 * the log lines are plain text and are masked on their own. The readme gets a masked copy of the
 * trace because its builder puts names and ids in as they come.
 */
export async function buildDiagnosticZip(run: DiagnosedRun): Promise<Buffer> {
  const { trace, workflow, logFiles, meta, secrets } = run;
  // Knows the configured secrets by their values. The redact functions are not given that list, so
  // both are applied, one after the other.
  const mask = maskerOf(secrets);
  // First masked, then written: JSON would write some secrets in another way.
  const json = (value: unknown) => JSON.stringify(redactValue(withTexts(value, mask)), undefined, 2);
  // Worked out from the unmasked trace; names of steps that end up in it are masked when json
  // writes analysis.json.
  const analysis = { cost: attributeRunCost(trace), timeline: buildRunTimeline(trace) };
  // Takes the secrets along because it has to mask before it cuts to size.
  const lines = await pickRunLogLines(logFiles, trace.runId, MAX_LOG_BYTES, secrets);
  return zipOf([
    {
      path: 'README.txt',
      content: redactSecrets(mask(buildDiagnosticReadme(withTexts(trace, mask) as RunTrace, meta))),
    },
    { path: 'trace.json', content: json(trace) },
    ...(workflow ? [{ path: 'workflow.json', content: json(workflow) }] : []),
    { path: 'analysis.json', content: json(analysis) },
    { path: 'logs.txt', content: lines || t('（日志里没有这次运行的记录）') },
  ]);
}

/** The same lists and records, with all their texts and names changed. */
function withTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value);
  if (Array.isArray(value)) return value.map((entry) => withTexts(entry, change));
  // Numbers, booleans and whatever else isRecord refuses pass through as they are.
  if (!isRecord(value)) return value;
  // Names of fields are changed as well, so a secret that serves as a key is masked too.
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [change(name), withTexts(inner, change)]));
}

/** What the log says of the run; when that is too much, the newest whole lines. */
export async function pickRunLogLines(
  logFiles: readonly string[],
  runId: string,
  maxBytes: number = MAX_LOG_BYTES,
  secrets: readonly string[] = [],
): Promise<string> {
  const mask = maskerOf(secrets);
  // A file that cannot be read counts as empty, so one lost log does not spoil the export.
  // Promise.all keeps the order of logFiles, which leaves the oldest lines first.
  const logs = await Promise.all(logFiles.map((file) => readFile(file, 'utf8').catch(() => '')));
  // The id is looked for in the raw line, before masking could alter it. Lines without the id,
  // such as the further lines of a stack trace, are left out.
  const lines = logs.flatMap((log) => log.split('\n').filter((line) => line.includes(runId)));
  // Masking comes before the cut: half a secret at the edge would no longer be recognised. A
  // Buffer is used because the limit is in bytes, and one character may take several.
  const picked = Buffer.from(lines.map((line) => redactSecrets(mask(line))).join('\n'));
  if (picked.length <= maxBytes) return picked.toString();
  const newest = picked.subarray(picked.length - maxBytes).toString();
  // The cut mostly falls inside a line, perhaps inside a character, so everything up to the first
  // line break goes. With "aaaa\nbbbb\ncccc" and 7 bytes, the tail is "bb\ncccc" and "cccc"
  // remains. Without a line break indexOf gives -1 and the tail stays whole.
  return newest.slice(newest.indexOf('\n') + 1);
}

/**
 * Redacts only the error text by itself, so the caller passes a trace that is masked already.
 */
export function buildDiagnosticReadme(trace: RunTrace, { appVersion = '?', platform }: Surroundings): string {
  const { runId, workflowId, workflowName, status, error, startedAt, totals, nodes, rerunOf } = trace;
  const { wasted, byNode } = attributeRunCost(trace);
  const { rows, maxParallel, totalSeatWaitMs } = buildRunTimeline(trace);
  // One failed attempt is enough: a step that succeeded on a later attempt is still listed.
  const failed = Object.values(nodes).filter(({ attempts }) => attempts.some((attempt) => attempt.status === 'failed'));
  const slow = rows.filter(({ bars }) => bars.some((bar) => bar.slow));
  // Nothing is sorted here; the first five come in the order that attributeRunCost gives.
  const dearest = byNode.filter(({ costCny }) => costCny > 0).slice(0, DEAREST_STEPS);
  // Redacted before it is shortened, for the same reason as the log lines.
  const why = error ? ` — ${headOf(redactSecrets(error), MAX_ERROR_CHARS)}` : '';
  const duration = durationOf(trace);
  const named = (names: readonly string[]) => names.join(', ') || '-';
  return [
    t('Quorvane 工作流运行诊断包'),
    '',
    `${t('运行')}: ${runId}`,
    `${t('工作流')}: ${workflowName || workflowId}`,
    `${t('状态')}: ${status}${why}`,
    `${t('开始')}: ${new Date(startedAt).toISOString()}  ${t('耗时')}: ${duration === undefined ? '-' : shortTime(duration)}`,
    `${t('花费')}: ${inYuan(totals.costCny)}  tokens: ${totals.tokensIn + totals.tokensOut}`,
    `${t('白花的（失败 / 重跑）')}: ${inYuan(wasted.costCny)} (${wasted.attempts})`,
    `${t('最多同时在岗')}: ${maxParallel}  ${t('等席位合计')}: ${shortTime(totalSeatWaitMs)}`,
    ...(rerunOf ? [`${t('从节点重跑')}: ${[rerunOf.runId, rerunOf.nodeId].filter(Boolean).join(' / ')}`] : []),
    '',
    `${t('失败的节点')}: ${named(failed.map(({ name }) => name))}`,
    `${t('慢节点')}: ${named(slow.map(({ name }) => name))}`,
    `${t('最贵的节点')}: ${named(dearest.map(({ label, costCny }) => `${label} ${inYuan(costCny)}`))}`,
    '',
    `app ${appVersion} · ${platform}`,
    t('包内文本已脱敏：密码、密钥、令牌等凭据已替换，不会随包发出。'),
    '',
  ].join('\n');
}

const inYuan = (cost: number) => `¥${cost.toFixed(4)}`;

/** "1h 2m 3s" */
function shortTime(ms: number): string {
  // Rounded to whole seconds before it is split, so no part can reach 60 by rounding later:
  // 3,723,400 ms gives 3723 s, then 1, 2 and 3.
  const seconds = Math.round(ms / 1000);
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  // The place of a part picks its letter, and parts of zero vanish: 3605 s gives [1, 0, 5] and "1h
  // 5s". Below half a second nothing is left, hence "0s".
  const shown = parts.flatMap((part, place) => (part > 0 ? `${part}${'hms'[place]}` : []));
  return shown.join(' ') || '0s';
}
