// The places that somebody can be led to by a sentence, as the table of places has them. Most only open when they are named
// and nothing else is asked for. Where people also say what is to be done there, the rest of the sentence goes along.

import { matchTokens, t } from '../../../base/texts/translate.ts';
import type { DestinationClass, RouteTarget } from '../../../bridge/requests/intentRoutes.ts';
import { PATH_KEYED_PAGES } from '../../../bridge/vocabulary/pages.ts';
import { type Place, places } from '../../../bridge/vocabulary/places.ts';
import { MIRAWEN_ROUTE_PREFIX, OUTBOUND_CALL_ROUTE } from '../../../bridge/vocabulary/releaseHidden.ts';
import { asWritten } from './rules/matchWords.ts';

export interface Destination {
  readonly path: string;
  /** Source text. */
  readonly name: string;
  /** All that people call it, the longest first. */
  readonly names: readonly string[];
  readonly classId: Extract<DestinationClass, 'page' | 'solution'>;
  /** Something can be done there that the sentence describes. */
  readonly takesWork: boolean;
}

/** Where applications are made. */
export const STUDIO = MIRAWEN_ROUTE_PREFIX;

const solutionPaths: ReadonlySet<string> = new Set([
  ...PATH_KEYED_PAGES.filter((path) => path.startsWith('/workbenches/')),
  OUTBOUND_CALL_ROUTE,
]);

export const destinationOf = ({ address, name, furtherNames = [], spoken = [] }: Place): Destination => {
  const isSolution = solutionPaths.has(address);
  return {
    path: address,
    name,
    names: [...new Set([...matchTokens([name, ...furtherNames]), ...spoken].map((one) => asWritten(one).toLowerCase()))]
      .filter((one) => one.length > 1)
      .sort((one, other) => other.length - one.length),
    classId: isSolution ? 'solution' : 'page',
    takesWork: isSolution || address === STUDIO,
  };
};

/** Names don't change while the application runs: they are gathered from all languages once. */
let known: readonly Destination[] | undefined;
export const destinations = (): readonly Destination[] => {
  known ??= places.map(destinationOf);
  return known;
};

export const targetOf = ({ path, name }: Destination, isBare = false): RouteTarget => ({
  path,
  name: t(name),
  ...(isBare && { bare: true }),
});
