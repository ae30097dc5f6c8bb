// The practice model reads requests line by line: each sentence is a demand, and the step whose words are most like it sees
// to it. It merges nothing.

import { dice } from '../../../src/base/textSimilarity.ts';
import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

const kinds: readonly (readonly [kind: string, words: RegExp])[] = [
  ['acceptance', /验收|合格|标准是|accept|nghiệm thu|diterima jika|القبول/i],
  [
    'constraint',
    /不要|不得|不能|不超过|最多|必须在|之前|只(?:用|看|要)|\b(?:must not|don’t|don't|at most|only|before|by \w+day)\b/i,
  ],
  ['deliverable', /交付|输出|文件|报告|周报|表格|幻灯片|\b(?:deliver|report|file|table|slides|document)\b/i],
];
/** Headings, code marks, lines that name a file, blank lines. */
const noDemand = /^\s*(?:#|```|~~~|\[.*\]\s*$|$)/;

export function checklistReply(request: ModelRequest): string {
  const lines = Array.from(lastText(request).matchAll(/^L(\d+): (.*)$/gm), ([, line, text = '']) => ({
    line: Number(line),
    text: text.replace(/^\s*(?:[-*+•]|\d{1,3}[.)、）])\s*/, '').trim(),
  }));
  const demands = lines.flatMap(({ line, text }) =>
    (noDemand.test(text) ? [] : text.split(/(?<=[。！；!])|(?<=[.;])\s+/)).map((sentence) => ({
      kind: kinds.find(([, words]) => words.test(sentence))?.[0] ?? 'need',
      text: sentence.replace(/[。；;]$/, '').trim(),
      priority: /最好|尽量|可选|\b(?:should|optional|if possible)\b/i.test(sentence) ? 'should' : 'must',
      lineFrom: line,
      lineTo: line,
    })),
  );
  return JSON.stringify(demands.filter(({ text }) => text !== ''));
}

export const mergeReply = (): string => JSON.stringify({ groups: [], order: [], conflicts: [] });

/** The items of a checklist, as prompts list them. */
export const demandsIn = (prompt: string) =>
  Array.from(prompt.matchAll(/^(R\d+) \[\w+\] (.*)$/gm), ([, id = '', text = '']) => ({ id, text }));

export function coverageReply(request: ModelRequest): string {
  const prompt = lastText(request);
  const steps = Array.from(prompt.matchAll(/^(\w+) \| (.*)$/gm), ([, id = '', about = '']) => ({ id, about }));
  const stepFor = (text: string) =>
    steps.toSorted((one, other) => dice(other.about, text) - dice(one.about, text))[0]?.id;
  return JSON.stringify({ map: Object.fromEntries(demandsIn(prompt).map(({ id, text }) => [id, [stepFor(text)]])) });
}
