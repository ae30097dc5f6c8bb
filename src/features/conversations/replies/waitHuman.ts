// The marker by which an employee says that it waits for the user's decision, with the choices it offers.

import { collapse, fenceReader, outsideCode } from './code.ts';

export const WAIT_HUMAN_SENTINEL = '[[WAIT_FOR_HUMAN]]';

/** As models are asked to write it: on a line of its own. */
const markerLine = /^[[［]{1,2}\s*WAIT_FOR_HUMAN\s*(|[:：].*?)[\]］]{1,2}$/i;
/** As some of them do: behind their question, or in bold. */
const markerWithin = /(?<!\s)\s*([*_]{0,3})[[［]{1,2}\s*WAIT_FOR_HUMAN\s*((?:[:：][^[\]［］]*)?)[\]］]{1,2}\1/gi;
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
  let waitForHuman = false;
  const take = (choices: string) => {
    waitForHuman = true;
    for (const choice of choices.slice(1).split(/[|｜]/)) if (choice.trim()) options.add(choice.trim());
    return '';
  };
  const kept = lines.flatMap((line) => {
    if (isFenced(line) || indentedCode.test(line)) return [line];
    const alone = markerLine.exec(line.trim())?.[1];
    const rest =
      alone === undefined
        ? outsideCode(line, (open) => open.replace(markerWithin, (_marker, _bold, choices) => take(choices)))
        : take(alone);
    // Of a line that held nothing else, a full stop may be left.
    return rest === line || /[\p{L}\p{N}]/u.test(rest) ? [rest] : [];
  });
  if (!waitForHuman) return { waitForHuman, options: [], cleanText: text };
  return { waitForHuman, options: [...options], cleanText: collapse(kept.join('\n')).trim() };
}
