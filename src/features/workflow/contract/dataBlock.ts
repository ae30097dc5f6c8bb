// An employee's answer ends with its data: one JSON text between two marks. They are read strictly, for a mended block might
// lack some of the numbers.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import { codeFences } from '../../../core/models/replyJson/fences.ts';

export const DATA_BLOCK_START = '===DATA===';
export const DATA_BLOCK_END = '===END_DATA===';
/** Display names of the fields, which keep their own names. */
export const DATA_LABELS_KEY = '_labels';
const MAX_REASON_CHARS = 120;

export interface DataBlock {
  readonly data?: unknown;
  /** Why there are no data. */
  readonly error?: string;
}

export function extractDataBlock(answer: string | undefined): DataBlock {
  if (!answer) return { error: t('产出为空') };
  const body = blockIn(answer);
  if (body === undefined) {
    return { error: t('没有找到数据块（{p0} … {p1}）', { p0: DATA_BLOCK_START, p1: DATA_BLOCK_END }) };
  }
  try {
    return { data: JSON.parse(keepIdentifierDigits(body)) };
  } catch (error) {
    return { error: t('数据块不是合法 JSON：{p0}', { p0: messageOf(error).slice(0, MAX_REASON_CHARS) }) };
  }
}

/** The last block of the answer counts, and without marks its last fence. */
function blockIn(answer: string): string | undefined {
  const start = answer.lastIndexOf(DATA_BLOCK_START);
  if (start < 0) return codeFences(answer).findLast(({ language }) => language === '' || language === 'json')?.body;
  const [body = ''] = answer.slice(start + DATA_BLOCK_START.length).split(DATA_BLOCK_END, 1);
  return body
    .trim()
    .replace(/^```(?:json)?/i, '')
    .replace(/```$/, '');
}

const STRING_OR_NUMBER = /"[^"\\]*(?:\\[\s\S][^"\\]*)*(?:"|$)|[\d.eE+-]+/g;
const MOST_EXACT_DIGITS = 15;

/** Numbers of orders and cards become texts: as numbers they would lose their last digits or the zeros before the first. */
export const keepIdentifierDigits = (json: string): string =>
  json.replace(STRING_OR_NUMBER, (token) =>
    /^\d+$/.test(token) && (token.length > MOST_EXACT_DIGITS || /^0./.test(token)) ? `"${token}"` : token,
  );
