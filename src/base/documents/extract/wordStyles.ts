// Which paragraphs of a Word document are headings: a style says so, under a name that each document gives it.

import { attributeIn, xmlPieces } from './xml.ts';

const VALUE = '(?:\\w+:)?val';

export const valueIn = (attributes: string): string => attributeIn(attributes, VALUE) ?? '';

/** The level of a heading, from 1, by the id of its style. Word keeps the English names in every language. */
export function headingStyles(xml: string): ReadonlyMap<string, number> {
  const levels = new Map<string, number>();
  let id = '';
  for (const piece of xmlPieces(xml)) {
    if (!('start' in piece)) continue;
    if (piece.start === 'style') id = attributeIn(piece.attributes, '(?:\\w+:)?styleId') ?? '';
    if (piece.start !== 'name' || id === '') continue;
    const [, title, level] = /^(?:(title)|heading ([1-6]))$/i.exec(valueIn(piece.attributes)) ?? [];
    if (title ?? level) levels.set(id, Number(level ?? 1));
  }
  return levels;
}
