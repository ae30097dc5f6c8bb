// What the practice model makes of documents: it copies the sentences that share words with the question.

import { keywordHitRatio } from '../../../src/base/textAnalysis/keywords.ts';
import { contentTokens } from '../../../src/base/textAnalysis/words.ts';
import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

const SHARED_WORDS = 0.25;
const MOST_FINDINGS = 12;
const MOST_LINES = 20;

export function segmentReply(request: ModelRequest): string {
  const [, goal = '', segment = ''] =
    /^.*\n([\s\S]*?)\n\n[\s\S]*?<document_segment>\n([\s\S]*)\n<\/document_segment>/.exec(lastText(request)) ?? [];
  const words = contentTokens(goal);
  const findings: { point: string; page?: number }[] = [];
  let page: number | undefined;
  for (const sentence of segment.split(/(?<=[。！？；\n])|(?<=[.!?;])\s+/)) {
    const marked = /^\s*\[\D*(\d+)\D*\]\s*$/.exec(sentence)?.[1];
    if (marked) page = Number(marked);
    else if (keywordHitRatio(words, sentence) >= SHARED_WORDS) {
      findings.push({ point: sentence.trim(), ...(page !== undefined && { page }) });
    }
  }
  return JSON.stringify({ relevant: findings.length > 0, summary: '', findings: findings.slice(0, MOST_FINDINGS) });
}

/** It condenses by leaving out what says nothing. */
export const mergedFindings = (request: ModelRequest): string => findingLines(lastText(request)).join('\n');

const findingLines = (text: string): readonly string[] => text.match(/^- \(.+$/gm) ?? [];

/** What came along with a message: findings in attached documents, else what the company's papers say. */
export function knownFrom(message: string): readonly string[] {
  const findings = findingLines(message);
  if (findings.length > 0) return findings.slice(0, MOST_LINES);
  const [, papers = ''] = /<knowledge_base_reference>([\s\S]*?)<\/knowledge_base_reference>/.exec(message) ?? [];
  const facts = papers.match(/^- .+$/gm) ?? [];
  return facts.length > 0 ? facts : (papers.match(/^1\..+$/m) ?? []);
}

/** The line that names a file which somebody attached, with its path at the end. */
const ATTACHED =
  /^\[(?:附件|Attachment|مرفق|Lampiran|Tệp đính kèm) .*(?:本地路径：|Local path: |المسار المحلي: |Laluan setempat: |Đường dẫn trên máy: )(.+)\]$/gm;
const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp|svg|heic)$/i;

/** What the application put in front of a message, with the line that says how to take it. */
const BROUGHT =
  /<(remembered|attachment)>[\s\S]*?<\/\1>\n.*\n\n|<knowledge_base_reference>[\s\S]*?<\/knowledge_base_reference>\n\n/g;

/** Of texts and documents. */
export const attachedPaths = (message: string): readonly string[] =>
  Array.from(message.replace(BROUGHT, '').matchAll(ATTACHED), ([, path = '']) => path).filter(
    (path) => !PICTURE.test(path),
  );

/** What the person wrote, without what came along. */
export const withoutDocuments = (message: string): string => message.replace(BROUGHT, '').replace(ATTACHED, '');
