// Cuts long texts into pieces that a model translates in one go, and joins short ones into one question.

const CHUNK_CHARS = 3000;
/** Longer texts are never translated as one of many. */
export const BATCH_ITEM_MAX_CHARS = 300;
const BATCH_MAX_ITEMS = 20;
const BATCH_MAX_CHARS = 3000;

/** Joined they are the text again. */
export function chunkByParagraph(text: string, max: number = CHUNK_CHARS): readonly string[] {
  if (text.length <= max) return [text];
  const chunks: string[] = [];
  let current = '';
  const close = () => {
    if (current) chunks.push(current);
    current = '';
  };
  for (const piece of text.split(/(\n{2,})/)) {
    if (current.length + piece.length > max) close();
    current += piece;
    while (current.length > max) {
      const cut = cutPoint(current, max);
      chunks.push(current.slice(0, cut));
      current = current.slice(cut);
    }
  }
  close();
  return chunks;
}

/** At most `max`: behind a sentence, else behind a word; never within a placeholder or a character. */
export function cutPoint(text: string, max: number): number {
  const floor = Math.floor(max / 2);
  let cut = lastBehind(text, floor, max, /[\n。！？!?；;]/) ?? lastBehind(text, floor, max, /\s/) ?? max;
  const opening = text.lastIndexOf('⟦', cut - 1);
  const closing = opening < 0 ? -1 : text.indexOf('⟧', opening);
  if (closing >= cut) cut = opening === 0 ? closing + 1 : opening;
  if (/[\uD800-\uDBFF]/.test(text.charAt(cut - 1))) cut--;
  return Math.max(cut, 1);
}

function lastBehind(text: string, floor: number, max: number, mark: RegExp): number | undefined {
  for (let at = max; at > floor; at--) if (mark.test(text.charAt(at - 1))) return at;
  return undefined;
}

export interface Unit {
  readonly text: string;
  /** May share a question with others. */
  readonly batch?: boolean | undefined;
}

/** Each of the lists is translated by one question. */
export function planTranslateUnits<Item extends Unit>(items: readonly Item[]): readonly (readonly Item[])[] {
  const units: Item[][] = [];
  let group: Item[] = [];
  let chars = 0;
  for (const item of items) {
    if (!item.batch || item.text.length > BATCH_ITEM_MAX_CHARS) {
      units.push([item]);
      continue;
    }
    if (group.length >= BATCH_MAX_ITEMS || chars + item.text.length > BATCH_MAX_CHARS) {
      units.push(group);
      group = [];
      chars = 0;
    }
    group.push(item);
    chars += item.text.length;
  }
  return group.length > 0 ? [...units, group] : units;
}
