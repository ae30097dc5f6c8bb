// Finds the names of places in the system's own sentences, such as "设置 → AI 模型", so that they can be links. A part of a
// place is named behind the place and an arrow; a place alone only counts between quotation marks, as its name may be an
// ordinary word.

import { literally } from '../../src/base/literally.ts';
import { getLocale, t } from '../../src/base/texts/translate.ts';
import { type Place, placeAt, places } from '../../src/bridge/vocabulary/places.ts';

export interface Piece {
  readonly text: string;
  /** Where this piece leads. */
  readonly address?: string;
}

/** One pattern for each language, made when it is first needed: each name is a group that begins with its place's position. */
const patterns = new Map<string, RegExp>();

export function piecesOf(sentence: string): readonly Piece[] {
  const locale = getLocale();
  const pattern = patterns.get(locale) ?? patternOfNow();
  patterns.set(locale, pattern);
  const pieces: Piece[] = [];
  let end = 0;
  for (const { 0: text, index, groups = {} } of sentence.matchAll(pattern)) {
    const group = Object.entries(groups).find(([, found]) => found !== undefined)?.[0] ?? '';
    const place = places[Number.parseInt(group.slice(1), 10)];
    if (!place || !placeAt(place.address)) continue;
    if (index > end) pieces.push({ text: sentence.slice(end, index) });
    pieces.push({ text, address: place.address });
    end = index + text.length;
  }
  if (end < sentence.length) pieces.push({ text: sentence.slice(end) });
  return pieces;
}

function patternOfNow(): RegExp {
  const ways = places
    .flatMap((place: Place, position) =>
      namesOf(place).map((name, which) => ({ place, name, group: `p${position}_${which}` })),
    )
    // The longest first: one name may begin like another, also that of another place, as 连接 and 连接器 do.
    .sort((one, other) => other.name.length - one.name.length)
    .map(({ place, name, group }) => {
      const holder = places.find(({ address }) => address === place.within);
      const holders = holder && namesOf(holder).map(literally).join('|');
      const way = holders
        ? `(?:${holders})\\s*[→←›>]\\s*${literally(name)}`
        : `(?<=[「“«"])${literally(name)}(?=[」”»"])`;
      return `(?<${group}>${way})`;
    });
  // "Settings → Account" is no part of "Settings → Accounting".
  return new RegExp(`(?:${ways.join('|')})(?![\\p{Script=Latin}\\p{Script=Arabic}])`, 'gu');
}

const namesOf = ({ name, furtherNames = [] }: Place) => [name, ...furtherNames].map((text) => t(text));
