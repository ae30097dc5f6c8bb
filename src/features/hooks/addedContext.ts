// What hooks add for the model, as one text that doesn't grow beyond its budget. What doesn't fit lies in a file.

import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { HookContext } from './hookRunner.ts';

/** Conversations cut what is longer. */
export const CONTEXT_BUDGET_CHARS = 12_000;
const CONTEXT_PREVIEW_CHARS = 4000;
/** For the sentence that says where the rest is. */
const REMARK_CHARS = 200;

/** `folder` takes the files. */
export function fitContext(contexts: readonly HookContext[], folder: string, log: Log): string {
  const parts: string[] = [];
  let left = CONTEXT_BUDGET_CHARS;
  for (const context of contexts) {
    const heading = `[${context.name}]\n`;
    const isLong = context.text.length + heading.length > left;
    const said = heading + (isLong ? shortened(context, left - heading.length, folder, log) : context.text);
    if (said.length > left) break;
    parts.push(said);
    left -= said.length + 2;
  }
  return parts.join('\n\n');
}

function shortened(context: HookContext, left: number, folder: string, log: Log): string {
  const preview = context.text.slice(0, Math.max(0, Math.min(CONTEXT_PREVIEW_CHARS, left - REMARK_CHARS)));
  const file = preview === '' ? undefined : keep(context, folder, log);
  const remark = file ? t('……（内容过长，已截断；完整内容见文件：{p0}）', { p0: file }) : t('……（内容过长，已截断）');
  return `${preview}\n${remark}`;
}

function keep({ hookId, text }: HookContext, folder: string, log: Log): string | undefined {
  const name = `${hookId.replace(/[^\w.-]/g, '_')}-${Date.now()}-${randomBytes(3).toString('hex')}.txt`;
  const file = join(folder, name);
  try {
    writeFileAtomicSync(file, text, { fsync: false });
    return file;
  } catch (error) {
    log.warn('hooks', 'hooks: failed to spill additional context to disk', { error: messageOf(error) });
    return undefined;
  }
}
