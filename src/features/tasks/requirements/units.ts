// What of a request counts when it is shared among several tasks: the entries of its lists where it has many, otherwise its
// lines. Attached files count only where the request itself says little.

import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';
import { annotateLines } from '../../workflow/requirements/annotatedLines.ts';

/** With fewer lines than this a request only points at its files. */
const FEWEST_OWN_LINES = 3;

const NUMBERED_RE =
  /^\s*(?:[（(]\s*)?(?:(?:\d{1,3}|[一二三四五六七八九十]{1,3})\s*(?:[)）、]|[.．](?!\d))|[①-⑳]|第[一二三四五六七八九十\d]{1,3}[步条项章])/;
const BULLET_RE = /^\s*(?:[-*+–—]\s|[•●▪◦·])/;

const FEWEST_CELLS = 3;
const VALUE = /^\s*(?:[¥￥$€£]?\s?[-+]?\d[\d.]*\s?%?|\d{4}[-/.年]\d{1,2}\S*|[^\s@]+@[^\s@]+|"[^"]*")\s*$/;
const JSON_FIELD = /^\s*"[^"]*"\s*:/;

export interface RequirementUnits {
  /** Indexes of lines, counted from 0. */
  readonly units: readonly number[];
  /** By line, the index of the heading above it; -1 before the first one. */
  readonly sectionOf: readonly number[];
  /** What stands in such a heading. */
  readonly heading: (line: number) => string;
}

export function requirementUnits(text: string): RequirementUnits {
  const { lines, wrappers } = annotateLines(text);
  const ownLines = wrappers[0] ?? lines.length;
  let section = -1;
  const sectionOf = lines.map(({ heading }, at) => {
    if (heading) section = at;
    return section;
  });
  const content = lines.flatMap((line, at) => {
    const isContent = !line.wrapper && !line.heading && !isFenceMark(line.text) && !isData(line.text);
    if (!isContent) return [];
    const isNumbered = NUMBERED_RE.test(line.text);
    return [{ at, isNumbered, isList: isNumbered || BULLET_RE.test(line.text), isOwn: at < ownLines }];
  });
  const own = content.filter(({ isOwn }) => isOwn);
  const scope =
    own.length < FEWEST_OWN_LINES ? content : content.filter(({ isOwn, isNumbered }) => isOwn || isNumbered);
  const inLists = scope.filter(({ isList }) => isList);
  const isMostlyLists = inLists.length > 0 && inLists.length * 5 >= scope.length * 2;
  return {
    units: (isMostlyLists ? inLists : scope).map(({ at }) => at),
    sectionOf,
    heading: (line) => lines[line]?.heading?.text ?? '',
  };
}

const isFenceMark = (line: string) => /^\s*(?:```|~~~)/.test(line);

/** Blank lines, lines without a word, rows of tables and the line that names a file: none of them demands anything. */
function isData(line: string): boolean {
  if (!/\p{L}/u.test(line) || /^\s*\|.*\|\s*$/.test(line) || JSON_FIELD.test(line)) return true;
  if (withoutAttachments(line).attachments.length > 0) return true;
  const cells = line.split(/[\t,，;；|]/);
  return cells.length >= FEWEST_CELLS && cells.some((cell) => VALUE.test(cell));
}
