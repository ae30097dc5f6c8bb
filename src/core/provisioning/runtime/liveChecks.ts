// Tries what a runtime has to do, and what it may do, a few things at a time. Without the core nothing works, so a failure
// there counts as the runtime's; what else fails is only reported.

import { NO_TEXT_RECOGNITION } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { looksTechnical } from '../../../base/errors/technicalText.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { RuntimeIssue } from './verification.ts';

const AT_ONCE = 3;
const MAX_ERROR_CHARS = 300;

export interface LiveCheck {
  /** For people; may end in a count, as "名称 · 1/3". */
  readonly label: string;
  readonly check: string;
  readonly optional: boolean;
  readonly execute: () => Promise<unknown>;
}

export interface LiveCheckOptions {
  readonly signal: AbortSignal;
  readonly platform: string;
  readonly log: Log;
  readonly onProgress?: (detail: string, percent: number) => void;
}

/** The agent tries its abilities one after the other; what stands behind the failed one wasn't tried. */
const smokeFailures = [
  [NO_TEXT_RECOGNITION, 'ocr', i18nKey('文字识别（OCR）；其后的 SVG 渲染与 Word 文档读写未执行')],
  ['Cairo SVG render failed', 'svg_render', i18nKey('SVG 图片渲染；其后的 Word 文档读写未执行')],
  ['DOCX roundtrip failed', 'docx', i18nKey('Word 文档读写')],
] as const;

/** Gives what doesn't work; fails with the first failure of what has to. */
export async function runLiveChecks(
  checks: readonly LiveCheck[],
  { signal, log, onProgress = () => {} }: Omit<LiveCheckOptions, 'platform'>,
): Promise<readonly RuntimeIssue[]> {
  const issues: RuntimeIssue[] = [];
  const running = new Set<string>();
  const waiting = checks.values();
  let done = 0;
  let failure: { readonly error: unknown } | undefined;
  const report = () => {
    const names = [...running].join(t('、'));
    if (names) onProgress(t('正在检查：{names}', { names }), (done * 100) / checks.length);
  };
  const worker = async () => {
    for (const check of waiting) {
      if (failure) return;
      const startedAt = performance.now();
      try {
        signal.throwIfAborted();
        running.add(check.label);
        report();
        await check.execute();
      } catch (error) {
        const issue = signal.aborted ? undefined : issueOf(check, error);
        if (!issue) {
          failure ??= { error: signal.aborted ? error : withName(check.label, error) };
          return;
        }
        issues.push(issue);
        log.warn('runtime', '[runtime-verify] 可选能力自检未通过，运行时照常激活：', issue);
      } finally {
        running.delete(check.label);
      }
      done += 1;
      report();
      log.info('runtime', '[runtime-verify] 自检完成', {
        check: check.check,
        ms: Math.round(performance.now() - startedAt),
      });
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, worker));
  if (failure) throw failure.error;
  return issues;
}

/** Whoever installs the runtime reads which of its programs fails. */
function withName(name: string, error: unknown): unknown {
  const message = messageOf(error);
  if (!looksTechnical(message)) return error;
  return new Error(`${t('{name}在这台电脑上运行不了', { name })}: ${message}`, { cause: error });
}

function issueOf({ check, label, optional }: LiveCheck, error: unknown): RuntimeIssue | undefined {
  const said = [text(record(error).stderr), messageOf(error)];
  const short = (said.find(Boolean) ?? '').trim().slice(-MAX_ERROR_CHARS);
  if (optional) return { check, label: label.replace(/ · \d+\/\d+$/, ''), error: short };
  const known = smokeFailures.find(([marker]) => said.some((one) => one.includes(marker)));
  return known && { check: known[1], label: t(known[2]), error: short };
}
