// Fits texts to what a model takes in one piece. One that is too long keeps its head and its tail; a marker between them
// says what is missing and, when the work has a folder, in which file the agent finds it all.

import { existsSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Message } from './directCompletion.ts';
import { inputSpillDir } from './inputFiles.ts';
import { estimateTokens } from './tokenEstimate.ts';

const MARKER_RESERVE = 400;
const SMALLEST_BUDGET = 2 * MARKER_RESERVE;
const HEAD_SHARE = 0.7;
const LINE_SEARCH = 200;
const MAX_REFITS = 3;

export interface FitOptions {
  /** In estimated tokens. */
  readonly budgetChars: number;
  /** The working folder; without one nothing is saved. */
  readonly spillDir?: string;
  /** A conversation, as a rule. */
  readonly scope?: string;
  /** Begins the file's name. */
  readonly label: string;
}

export interface Spilled {
  /** The file with the whole text. */
  readonly path?: string;
  readonly totalChars: number;
  readonly omittedChars: number;
  readonly totalTokens: number;
}

export interface FittedText {
  readonly text: string;
  /** Only when the text was cut. */
  readonly spilled?: Spilled;
}

export function fitOversizeInput(text: string, options: FitOptions): FittedText {
  const budget = Math.max(SMALLEST_BUDGET, Math.floor(options.budgetChars));
  const totalChars = text.length;
  const totalTokens = estimateTokens(text);
  if (totalChars <= budget || totalTokens <= budget) return { text };

  const path = saveWhole(text, options);
  let room = Math.max(SMALLEST_BUDGET, Math.floor((budget * totalChars) / totalTokens));
  let fitted = cutMiddle(text, room, path);
  for (let refit = 0; refit < MAX_REFITS; refit++) {
    const tokens = estimateTokens(fitted.text);
    if (tokens <= budget) break;
    room = Math.max(MARKER_RESERVE, Math.floor((room * budget) / tokens) - 8);
    fitted = cutMiddle(text, room, path);
  }
  return {
    text: fitted.text,
    spilled: { ...(path && { path }), totalChars, omittedChars: fitted.omitted, totalTokens },
  };
}

/** The same text under the same label is one file. */
function saveWhole(text: string, { spillDir, scope, label }: FitOptions): string | undefined {
  if (!spillDir) return undefined;
  try {
    const name = `${safeFileName(label, 'input')}-${sha256Hex(text).slice(0, 12)}.md`;
    const path = join(inputSpillDir(spillDir, scope), name);
    const now = new Date();
    if (existsSync(path)) utimesSync(path, now, now);
    else writeFileAtomicSync(path, text, { fsync: false });
    return path;
  } catch {
    // The marker then says that the rest is missing.
    return undefined;
  }
}

function cutMiddle(text: string, chars: number, path = ''): { readonly text: string; readonly omitted: number } {
  const room = Math.max(0, chars - MARKER_RESERVE - path.length);
  const headEnd = lineCut(text, Math.floor(room * HEAD_SHARE), false);
  const tailStart = Math.max(headEnd, lineCut(text, text.length - Math.floor(room * (1 - HEAD_SHARE)), true));
  const omitted = tailStart - headEnd;
  const values = { omitted, total: text.length, path };
  const marker = path
    ? t(
        '…（中间省略 {omitted} 字。这段内容共 {total} 字，超出当前模型一次能接收的量，全文已原样存为文件：{path} 。需要其中细节时，用读文件工具按行分段读取（每次几百行），不要一次读完全文，否则同样会超出上限。）…',
        values,
      )
    : t('…（中间省略 {omitted} 字：这段内容共 {total} 字，超出当前模型一次能接收的量，只保留了开头和结尾。）…', values);
  return { text: [text.slice(0, headEnd), marker, text.slice(tailStart)].join('\n\n'), omitted };
}

/** A place to cut near `at`: at a line break when there is one, and never inside a character. */
export function lineCut(text: string, at: number, preferAfter: boolean): number {
  const before = text.lastIndexOf('\n', at);
  const after = text.indexOf('\n', at);
  const isBeforeNear = before >= 0 && before >= at - LINE_SEARCH;
  const isAfterNear = after >= 0 && after <= at + LINE_SEARCH;
  if (preferAfter && isAfterNear) return after + 1;
  if (preferAfter && isBeforeNear) return before + 1;
  if (!preferAfter && isBeforeNear && before > 0) return before;
  if (!preferAfter && isAfterNear) return after;
  return /^[\uD800-\uDBFF][\uDC00-\uDFFF]/.test(text.slice(at - 1, at + 1)) ? at - 1 : at;
}

export interface FittedMessages {
  readonly messages: readonly Message[];
  /** Only when a message was cut. */
  readonly clipped?: Spilled;
}

/** Cuts the longest message when all together are too long. */
export function fitMessagesForModel(messages: readonly Message[], budget: number): FittedMessages {
  const sizes = messages.map(({ content }) => estimateTokens(content));
  const total = sizes.reduce((sum, size) => sum + size, 0);
  const largest = Math.max(...sizes);
  const index = sizes.indexOf(largest);
  const message = messages[index];
  if (total <= budget || !message) return { messages };

  const room = Math.max(SMALLEST_BUDGET, budget - (total - largest));
  const { text, spilled } = fitOversizeInput(message.content, { budgetChars: room, label: 'oneshot' });
  return spilled ? { messages: messages.with(index, { ...message, content: text }), clipped: spilled } : { messages };
}
