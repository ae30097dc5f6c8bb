// The practice model where several share a step: it gives each of them one of the files that the step names, finds nothing to
// complain about, and as one of them it does its own part alone. Such questions are known by the form that they demand.

import { jsonIn, list, record } from '../../../src/base/loose.ts';
import { lastText, type ModelRequest } from '../../forms/modelForm.ts';
import { phrasesFor } from '../phrases.ts';

const FILE = /[\p{L}\p{N}_~./-]*[\p{L}\p{N}_]\.[a-z][a-z0-9]{0,9}\b/giu;
const MOST_PARTS = 8;

export function sharedWorkReply(request: ModelRequest): string | undefined {
  const question = lastText(request);
  if (question.includes('"needs": []')) return JSON.stringify(oneForEachFile(question));
  if (question.includes('"followups": [{')) return '{"conflicts": [], "followups": []}';
  if (question.includes('{"issues": ["…"]}')) return '{"issues": []}';
  if (question.includes('{"instruction": "…"}')) return '{"instruction": ""}';
  // Whoever checks a part finds it good.
  return /\n\[Its result so far\]\n([\s\S]+)$/.exec(question)?.[1];
}

/** With many files some get several. */
function oneForEachFile(question: string): readonly object[] {
  const files = [...new Set(question.match(FILE) ?? [])];
  const isChinese = phrasesFor(question).language === 'zh';
  const parts = Array.from({ length: Math.min(MOST_PARTS, files.length) }, (_, at) =>
    files.filter((_, index) => index % MOST_PARTS === at),
  );
  return parts.map((own) => ({
    label: own.join(isChinese ? '、' : ', '),
    task: own
      .map((file) => (isChinese ? `读取文件 ${file}` : `Read the file ${file}`))
      .join(isChinese ? '，然后' : ', then '),
    needs: [],
  }));
}

/** Whoever joins the results puts them one below the other. */
export function joinedParts(message: string): string | undefined {
  const [results] = /^\[\{"shard":.*\}\]$/m.exec(message) ?? [];
  const parts = list(jsonIn(results ?? '')).map(record);
  return parts.length > 0 ? parts.map(({ result, shard }) => `## ${shard}\n\n${result}`).join('\n\n') : undefined;
}

/** What a helper is to do; the task of all, and what may be done instead, stand around it. */
export const ownPart = (message: string): string | undefined =>
  /\n\[Your part: [^\n]*\]\n([\s\S]*?)(?:\n\n|$)/.exec(message)?.[1];
