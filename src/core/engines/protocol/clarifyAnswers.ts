// The user's answers to the agent's questions, from what a page sends to the one text that the agent reads.

import { isRecord, list, present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { oneLine } from './fields.ts';
import { CLARIFY_ANSWER_MAX, CLARIFY_ITEMS_MAX } from './frames.ts';

export interface ClarifyAnswer {
  readonly id?: string;
  readonly question?: string;
  /** Empty when the person only left a note. */
  readonly answer: string;
  readonly note?: string;
}

/** Leaves out what has neither an answer nor a note. */
export function normalizeClarifyAnswers(value: unknown): ClarifyAnswer[] {
  const entries = list(value)
    .slice(0, 2 * CLARIFY_ITEMS_MAX)
    .filter(isRecord);
  return entries
    .map((entry) =>
      present({
        id: oneLine(entry.id, 128) || undefined,
        question: oneLine(entry.question, 500) || undefined,
        answer: severalLines(entry.answer).slice(0, 4000),
        note: oneLine(entry.note, 1000) || undefined,
      }),
    )
    .filter(({ answer, note }) => answer || note)
    .slice(0, CLARIFY_ITEMS_MAX);
}

const severalLines = (value: unknown): string =>
  text(value)
    .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, '')
    .trim();

/** One answer stands alone; several stand numbered under their questions. */
export function formatClarifyAnswersText(
  answers: readonly ClarifyAnswer[],
  {
    unanswered = t('（未回答）'),
    note: noteLabel = t('补充'),
  }: { readonly unanswered?: string; readonly note?: string } = {},
): string {
  const noteLine = (indent: string, note?: string) => (note ? `\n${indent}${noteLabel}: ${note}` : '');
  const numbered = ({ question, answer, note }: ClarifyAnswer, index: number) => {
    const head = question ? `${index + 1}. ${question}` : `${index + 1}.`;
    const lines = (answer.trimStart() || unanswered).replaceAll('\n', '\n   ');
    return `${head}\n   → ${lines}${noteLine('   ', note)}`;
  };
  const [first, ...others] = answers;
  const whole =
    first && others.length === 0
      ? `${first.answer || unanswered}${noteLine('', first.note)}`
      : answers.map(numbered).join('\n');
  return whole.slice(0, CLARIFY_ANSWER_MAX);
}
