// The line by which an employee says that it waits for the user's decision, with the choices it offers.

import { collapse, fenceReader } from './code.ts';

export const WAIT_HUMAN_SENTINEL = '[[WAIT_FOR_HUMAN]]';

const marker = /^[[［]{1,2}\s*WAIT_FOR_HUMAN\s*(|[:：].*?)[\]］]{1,2}$/i;
const indentedCode = /^(?: {4}|\t)/;

export interface WaitHuman {
  readonly waitForHuman: boolean;
  readonly options: readonly string[];
  /** The text without the marker; the same text when there is none. */
  readonly cleanText: string;
}

export function parseWaitHuman(value: unknown): WaitHuman {
  const text = typeof value === 'string' ? value : '';
  const isFenced = fenceReader(3);
  const options = new Set<string>();
  const lines = text.split(/\r?\n/);
  const kept = lines.filter((line) => {
    const choices = isFenced(line) || indentedCode.test(line) ? undefined : marker.exec(line.trim())?.[1];
    if (choices === undefined) return true;
    for (const choice of choices.slice(1).split(/[|｜]/)) if (choice.trim()) options.add(choice.trim());
    return false;
  });
  if (kept.length === lines.length) return { waitForHuman: false, options: [], cleanText: text };
  return { waitForHuman: true, options: [...options], cleanText: collapse(kept.join('\n')).trim() };
}
