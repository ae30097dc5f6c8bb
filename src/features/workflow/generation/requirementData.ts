// What a request brings along: rows of data written into it, files, or only words.

import { isRecord, jsonIn } from '../../../base/loose.ts';
import { i18nKey, localeForms } from '../../../base/texts/translate.ts';
import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';

/** Heads a text from the knowledge base that somebody has added to the request. */
const KNOWLEDGE_HEADING = i18nKey('【知识引用：{p0}（来源 ID：{p1}）】\n{p2}');
const HEADED_TEXT = /【(?:附件|知识引用)：[^\r\n【】]*】\r?\n\s*\S/;

const COMMA = /[,，،]/;
const FEWEST_CELLS = 2;
/** "Customers: …"; neither a time nor an address. */
const LEAD_LABEL = /^\s*((?=[^:：]*[^\d:：\s])[^:：,，،|\t]{1,40}[:：])(?!\/\/)/;
const EXAMPLE =
  /示例|样例|例子|例如|比如|举例|格式如下|模板|\be\.?g\.|\bfor (?:example|instance)|\bsuch as\b|\bsamples?\b|\btemplate|مثال|ví dụ|contoh/i;
const FIELD_HEADING =
  /^(?:字段|列名|参数|变量|属性|fields?|columns?|parameters?|attributes?)(?:\s*(?:名称?|names?))?$/i;
const MEANING_HEADING = /^(?:说明|描述|含义|解释|用途|类型|descriptions?|meanings?|types?|purpose)$/i;
const LONGEST_DATA_LABEL = 40;
const DATA_WORDS = '数据|名单|明细|记录|台账|流水|报价|清单|列表|表格|data|records?|figures|rows|list|table';
const DATA_LABEL = new RegExp(`(${DATA_WORDS})(?:(?:如下|见下|below)?\\s*[:：]?|[^:：]*[:：])$`, 'i');
/** They also announce what is wanted, such as a list of functions. */
const TOPIC_WORD = /^(?:清单|列表|表格|list|table)$/i;
const VALUE = /^(?:[¥￥$€£]?\s*[-+]?\d[\d.,]*\s*(?:%|‰|\p{L}{0,4})|\d{4}[-/.年]\d{1,2}\S*|\S+@\S+\.\S+)$/u;

export const requirementHasInlineData = (requirement: string): boolean =>
  HEADED_TEXT.test(requirement) ||
  hasKnowledge(requirement) ||
  hasRecordBlock(requirement) ||
  hasJsonRecords(requirement);

/** Folders count too: their lines have the same form. */
export const requirementHasFileAttachment = (requirement: string): boolean =>
  withoutAttachments(requirement).attachments.length > 0;

/** In whatever language it was added. A pattern could take minutes for a text that only looks like many headings. */
function hasKnowledge(requirement: string): boolean {
  const lines = requirement.trimEnd().split(/\r?\n/);
  return localeForms(KNOWLEDGE_HEADING).some((form) => {
    const [opening = '', middle = '', closing = ''] = form.split(/\{p\d\}/).map((part) => part.trimEnd());
    return lines.slice(0, -1).some((line) => {
      if (!line.endsWith(closing)) return false;
      const name = line.indexOf(opening) + opening.length;
      const id = line.indexOf(middle, name + 1) + middle.length;
      return name >= opening.length && id >= middle.length && id < line.length - closing.length;
    });
  });
}

/** Rows of data between the words: a table, or lines with commas. */
export function hasRecordBlock(requirement: string): boolean {
  const lines = requirement
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => !(/^[\s|:-]+$/.test(line) && line.includes('-')));
  const pieces = lines.flatMap((line) => line.split(/[;；؛]/).map((piece) => piece.trim())).filter(Boolean);
  return ['\t', '|', COMMA].some((separator) => holdsData(lines, separator)) || holdsData(pieces, COMMA);
}

interface Block {
  /** The record before it; empty when there is none. */
  readonly before: string;
  readonly records: readonly string[];
  readonly rows: readonly (readonly string[])[];
}

function holdsData(records: readonly string[], separator: string | RegExp): boolean {
  const rows = records.map((entry) => entry.split(separator).map((cell) => cell.trim().replace(/[。.]$/, '')));
  const isRow = (at: number) => (rows[at]?.filter((cell) => cell !== '').length ?? 0) >= FEWEST_CELLS;
  for (let start = 0; start < rows.length; start++) {
    if (!isRow(start)) continue;
    const width = rows[start]?.length ?? 0;
    const belongs = (at: number) =>
      isRow(at) && Math.abs((rows[at]?.length ?? 0) - width) <= 1 && !LEAD_LABEL.test(records[at] ?? '');
    let end = start + 1;
    while (belongs(end)) end++;
    if (end - start >= 2) {
      const block = {
        before: records[start - 1] ?? '',
        records: records.slice(start, end),
        rows: rows.slice(start, end),
      };
      if (isDataBlock(block, separator === COMMA)) return true;
    }
    start = end - 1;
  }
  return false;
}

function isDataBlock({ before, records, rows }: Block, isCommas: boolean): boolean {
  const [, lead = ''] = LEAD_LABEL.exec(records[0] ?? '') ?? [];
  if (EXAMPLE.test(`${before} ${lead}`)) return false;
  const headings = rows[0] ?? [];
  const isDefinition = [FIELD_HEADING, MEANING_HEADING].every((heading) => headings.some((cell) => heading.test(cell)));
  if (isDefinition) return false;
  const label = (lead || before).trim();
  const [, word = ''] = (label.length <= LONGEST_DATA_LABEL && DATA_LABEL.exec(label)) || [];
  const hasValue = (row: readonly string[] = []) => row.some((cell) => VALUE.test(cell));
  if (word !== '' && (!TOPIC_WORD.test(word) || rows.some(hasValue))) return true;
  if (!isCommas) return rows.length >= 3;
  return rows.some((row, at) => at >= 1 && hasValue(row) && hasValue(rows[at + 1]));
}

/** A list of at least two records, alone or within an object. */
export function hasJsonRecords(requirement: string): boolean {
  return ['[]', '{}'].some((brackets) => {
    const start = requirement.indexOf(brackets.charAt(0));
    const end = requirement.lastIndexOf(brackets.charAt(1));
    if (start < 0 || end <= start || EXAMPLE.test(requirement.slice(0, start))) return false;
    const value = jsonIn(requirement.slice(start, end + 1));
    return isRecordList(value) || (isRecord(value) && Object.values(value).some(isRecordList));
  });
}

const isFilled = (entry: unknown): boolean =>
  isRecord(entry) && Object.values(entry).some((value) => value !== '' && value !== null && typeof value !== 'object');

const isRecordList = (value: unknown): boolean => Array.isArray(value) && value.filter(isFilled).length >= 2;

const ONE_STEP_REQUESTS = [
  /^(?:请帮我|请|帮我)?(?:远程)?(?:打开|启动|关闭|重启)(?:浏览器|应用|服务|电脑)$/,
  /^(?:请帮我|请|帮我)?(?:查一下|查询|查看)(?:当前)?(?:运行状态|状态|时间|版本号)$/,
  /^(?:please )?(?:open|start|close|restart) (?:the )?(?:browser|app|service)$/i,
];

/** Nearly everything is worth being split up; opening the browser isn't. */
export function minimumBusinessNodes(requirement: string): 1 | 2 {
  const asked = requirement.trim().replace(/[。！!？?.]$/, '');
  return ONE_STEP_REQUESTS.some((request) => request.test(asked)) ? 1 : 2;
}
