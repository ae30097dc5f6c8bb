// Finds the skills that a request calls by name, without comparing it with every name there is.

import type { RoutingDoc } from '../routing/metadata.ts';

interface ExactTerm {
  /** Of the skill's document. */
  readonly key: string;
  readonly term: string;
}

export interface ExactTermIndex {
  /** Latin names, by their first word. */
  readonly ascii: ReadonlyMap<string, readonly ExactTerm[]>;
  /** All others, by their first two characters. */
  readonly other: ReadonlyMap<string, readonly ExactTerm[]>;
  /** Latin names without a letter or digit. */
  readonly loose: readonly ExactTerm[];
}

export interface NamedItem {
  readonly id: string;
  readonly name: string;
  readonly doc: Pick<RoutingDoc, 'key'>;
}

const SHORTEST_LATIN = 3;
const SHORTEST_OTHER = 2;
const latinName = /^[a-z0-9._-]+$/;
const latinWords = /[a-z0-9]+/g;
const latinCharacter = /[a-z0-9]/;

/** Empty for a name that is too short to be meant. */
export function exactTermOf(name: string): string {
  const term = name.trim().toLowerCase();
  return term.length >= (latinName.test(term) ? SHORTEST_LATIN : SHORTEST_OTHER) ? term : '';
}

/** Both in lower case. "tax" isn't in "syntax", but "报销" is in "写报销单". */
export function termInQuery(term: string, query: string): boolean {
  const touches = (one: string, other: string) => latinCharacter.test(one) && latinCharacter.test(other);
  for (let at = query.indexOf(term); at >= 0; at = query.indexOf(term, at + 1)) {
    const end = at + term.length;
    if (touches(query.charAt(at - 1), term.charAt(0))) continue;
    if (!touches(term.charAt(term.length - 1), query.charAt(end))) return true;
  }
  return false;
}

export function buildExactTermIndex(pool: readonly NamedItem[]): ExactTermIndex {
  const terms = pool.flatMap(({ id, name, doc: { key } }) =>
    [...new Set([id, name].map(exactTermOf))].filter(Boolean).map((term) => ({ key, term })),
  );
  const anchorOf = (term: string) => term.match(latinWords)?.[0];
  const [latin, others] = [
    terms.filter(({ term }) => latinName.test(term)),
    terms.filter(({ term }) => !latinName.test(term)),
  ];
  return {
    ascii: Map.groupBy(
      latin.filter(({ term }) => anchorOf(term)),
      ({ term }) => anchorOf(term) ?? '',
    ),
    other: Map.groupBy(others, ({ term }) => term.slice(0, 2)),
    loose: latin.filter(({ term }) => !anchorOf(term)),
  };
}

export function exactMatchedKeys(lowerQuery: string, { ascii, other, loose }: ExactTermIndex): ReadonlySet<string> {
  const words = new Set(lowerQuery.match(latinWords));
  const pairs = new Set(Array.from(lowerQuery, (_, at) => lowerQuery.slice(at, at + 2)));
  const possible = [
    ...[...words].flatMap((word) => ascii.get(word) ?? []),
    ...[...pairs].flatMap((pair) => other.get(pair) ?? []),
    ...loose,
  ];
  return new Set(possible.filter(({ term }) => termInQuery(term, lowerQuery)).map(({ key }) => key));
}
