// Replaces a piece of a text that a model names by its words. Models write plain line breaks, blanks and composed letters,
// whatever stands in the file: where the exact words aren't there, the same ones in another form are meant.

export interface Edit {
  readonly old: string;
  readonly next: string;
  readonly replacesAll: boolean;
}

/** A longer one would take seconds to look for. */
const MAX_FORMS = 100_000;

/** Throws what the model has to mend: the piece must stand exactly once, unless every one is meant. */
export function edited(content: string, { old, next, replacesAll }: Edit): string {
  const exact = old ? literallyIn(content, old) : [];
  const places = exact.length > 0 ? exact : inAnyForm(content, old);
  if (places.length === 0) throw new Error(notFound(content, old));
  if (places.length > 1 && !replacesAll) {
    throw new Error(
      `"old_text" stands ${places.length} times in the file. Nothing was changed. Take in more lines around the place you mean, or set "replace_all".`,
    );
  }
  let result = '';
  let end = 0;
  for (const { start, length } of places) {
    result += content.slice(end, start) + next.replace(/\r?\n/g, lineBreakAt(content, start, length));
    end = start + length;
  }
  return result + content.slice(end);
}

interface Place {
  readonly start: number;
  readonly length: number;
}

function literallyIn(content: string, old: string): readonly Place[] {
  const places: Place[] = [];
  for (let start = content.indexOf(old); start >= 0; start = content.indexOf(old, start + old.length)) {
    places.push({ start, length: old.length });
  }
  return places;
}

/** All line breaks are alike, all blanks, and an "é" of one and of two characters. */
function inAnyForm(content: string, old: string): readonly Place[] {
  if (!old || old.length > MAX_FORMS) return [];
  const form = Array.from(old.replace(/\r?\n/g, '\n').normalize('NFC'), (letter) => {
    if (letter === '\n') return String.raw`\r?\n`;
    if (/[^\S\t]/.test(letter)) return String.raw`[^\S\t\r\n]`;
    const spellings = spellingsOf(letter);
    return spellings.length > 1 ? `(?:${spellings.join('|')})` : letter.replace(/[$()*+./?[\\\]^{|}]/, '\\$&');
  });
  const found = content.matchAll(new RegExp(form.join(''), 'g'));
  return Array.from(found, ({ index, 0: { length } }) => ({ start: index, length }));
}

/** Each mark may be a character of its own: Vietnamese keyboards leave only the tones apart. */
function spellingsOf(letter: string): readonly string[] {
  const [base = '', ...marks] = letter.normalize('NFD');
  const spellings = [marks, marks.toReversed()].flatMap((order) =>
    order.map((_, joined) => (base + order.slice(0, joined).join('')).normalize('NFC') + order.slice(joined).join('')),
  );
  return [...new Set([letter, ...spellings])];
}

/** As in the lines that are replaced, else as in those around. */
function lineBreakAt(content: string, start: number, length: number): string {
  const [following] = /\r?\n/.exec(content.slice(start)) ?? [];
  const before = content.lastIndexOf('\n', start - 1);
  return following ?? (length > 0 && before > 0 && content[before - 1] === '\r' ? '\r\n' : '\n');
}

/** Most failed edits differ in indentation only: then the file's own lines are the answer. */
function notFound(content: string, old: string): string {
  const wanted = old
    .trim()
    .split('\n')
    .map((line) => line.trim());
  const lines = content.split('\n');
  const at = lines.findIndex((_, index) => wanted.every((line, offset) => lines[index + offset]?.trim() === line));
  const nothing = '"old_text" doesn\'t stand in the file. Nothing was changed.';
  if (!old || at < 0) return `${nothing} Read the file again and copy the text exactly.`;
  return `${nothing} These lines differ from it only in blanks:\n${lines.slice(at, at + wanted.length).join('\n')}`;
}
