// Reads what a model replies when it answers from given pages, or puts a question in other words.

import { jsonIn, list, record, text } from '../../../base/loose.ts';

/** A model replies this alone when the pages don't answer. */
export const NO_ANSWER = 'NO_ANSWER';

const MAX_HISTORY_TURNS = 6;
const MAX_HISTORY_ANSWER_CHARS = 300;
const MAX_QUERY_CHARS = 300;
const MAX_KEYWORD_CHARS = 40;
const MAX_KEYWORDS = 8;

const SOURCES_LINE_RE = /^[ \t]*SOURCES[ \t]*[:：]([\d \t,，、[\]]*)$/gim;
const NO_ANSWER_RE = new RegExp(`^${NO_ANSWER}[.。]?$`, 'i');

export interface ParsedAnswer {
  readonly noAnswer: boolean;
  readonly text: string;
  /** Positions of the hits that it rests on, from 0. */
  readonly used: readonly number[];
}

export function parseAnswer(reply: string, hitCount: number): ParsedAnswer {
  const plain = reply.replace(/\*\*([^*]+)\*\*/g, '$1').replace(/^#{1,6}[ \t]+/gm, '');
  const named = new Set(
    [...plain.matchAll(SOURCES_LINE_RE)].flatMap(([, numbers = '']) => numbers.match(/\d+/g) ?? []),
  );
  const all = Array.from({ length: hitCount }, (_, position) => position);
  const used = all.filter((position) => named.has(String(position + 1)));
  const body = plain
    .replace(SOURCES_LINE_RE, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  if (body === '' || NO_ANSWER_RE.test(body)) return { noAnswer: true, text: '', used: [] };
  return { noAnswer: false, text: body, used: used.length > 0 ? used : all };
}

export interface ParsedRewrite {
  /** The question in Chinese, then in English. */
  readonly queries: readonly string[];
  readonly keywords: readonly string[];
}

export function parseRewrite(reply: string): ParsedRewrite {
  const { zh, en, keywords } = record(jsonIn(reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1)));
  return {
    queries: shortTexts([zh, en], MAX_QUERY_CHARS),
    keywords: shortTexts(list(keywords), MAX_KEYWORD_CHARS).slice(0, MAX_KEYWORDS),
  };
}

const shortTexts = (values: readonly unknown[], longest: number): readonly string[] =>
  values.map((value) => text(value).trim()).filter((value) => value !== '' && value.length <= longest);

export interface HistoryEntry {
  readonly question: string;
  /** Empty when there was none. */
  readonly answer: string;
}

/** The last questions and answers, for a model. */
export const formatHistory = (entries: readonly HistoryEntry[]): string =>
  entries
    .slice(-MAX_HISTORY_TURNS)
    .map(({ question, answer }) => `用户：${question}\n助手：${shortened(answer) || '（已拒答）'}`)
    .join('\n\n');

function shortened(answer: string): string {
  const line = answer.replace(/\s+/g, ' ').trim();
  return line.length > MAX_HISTORY_ANSWER_CHARS ? `${line.slice(0, MAX_HISTORY_ANSWER_CHARS).toWellFormed()}…` : line;
}
