// Which of several values is the company's own. Contracts and offers hold those of others as well.

import { type Fact, isPersons, MEMO } from './facts.ts';

const NAMES: ReadonlySet<string> = new Set(['company_name', 'english_name']);

type Compare = (one: Fact, other: Fact) => number;

interface Trust {
  /** A person says so, or it stands in a paper that names the company and no other. */
  readonly isOwn: (fact: Fact) => boolean;
  /** What people confirmed or entered first, then the company's own, then what most papers say. */
  readonly compare: Compare;
  /** The value to take, by field; without memos. */
  readonly best: ReadonlyMap<string, Fact>;
}

const known = new WeakMap<readonly Fact[], Trust>();

/** Of all facts of a graph. Lists never change, so each is looked through once. */
export function trustIn(all: readonly Fact[]): Trust {
  const before = known.get(all);
  if (before) return before;
  const papers = ownPapers(all);
  // The company's name may stand in thousands of papers.
  const own = new Set(all.filter((fact) => isPersons(fact) || fact.sources.some(({ docId }) => papers.has(docId))));
  const isOwn = (fact: Fact) => own.has(fact);
  const compare: Compare = (one, other) =>
    Number(other.confirmed) - Number(one.confirmed) ||
    Number(isPersons(other)) - Number(isPersons(one)) ||
    Number(isOwn(other)) - Number(isOwn(one)) ||
    bySupport(one, other);
  const best = new Map<string, Fact>();
  for (const fact of all) {
    const before = best.get(fact.field);
    if (fact.field !== MEMO && (!before || compare(fact, before) < 0)) best.set(fact.field, fact);
  }
  const trust = { isOwn, compare, best };
  known.set(all, trust);
  return trust;
}

const bySupport: Compare = (one, other) =>
  other.sources.length - one.sources.length || other.confidence - one.confidence || other.updatedAt - one.updatedAt;

/** The company's name is the one that people chose, else the one in most papers. */
function ownPapers(all: readonly Fact[]): ReadonlySet<string> {
  const names = all.filter(({ field }) => NAMES.has(field));
  const ours = Array.from(Map.groupBy(names, ({ field }) => field).values(), (ofField) =>
    written(
      ofField.reduce((best, one) => (isPersons(best) || (!isPersons(one) && bySupport(best, one) <= 0) ? best : one)),
    ),
  );
  const isOurs = (name: string) => ours.some((own) => own.includes(name) || name.includes(own));
  const [own, others] = [new Set<string>(), new Set<string>()];
  for (const name of names) {
    const papers = isOurs(written(name)) ? own : others;
    for (const { docId } of name.sources) papers.add(docId);
  }
  return own.difference(others);
}

const written = ({ value }: Fact): string => value.toLowerCase().replace(/[\s.,]+/g, '');

/** The most trustworthy first. */
export const rankFacts = (facts: readonly Fact[], all: readonly Fact[]): readonly Fact[] =>
  facts.toSorted(trustIn(all).compare);

/** The most trustworthy ones of each field, and of memos with the same label, without putting thousands in order. */
export function bestOfEach(facts: readonly Fact[], most: number, all: readonly Fact[]): readonly Fact[] {
  const { compare } = trustIn(all);
  const nameOf = ({ field, label }: Fact) => (field === MEMO ? `${MEMO} ${label}` : field);
  return [...Map.groupBy(facts, nameOf).values()].flatMap((ofField) => {
    const best: Fact[] = [];
    // The newest stand last and mostly come first: from there, few have to make room again.
    for (const fact of ofField.toReversed()) {
      const last = best.at(-1);
      if (best.length >= most && last && compare(fact, last) > 0) continue;
      best.splice(best.findLastIndex((one) => compare(one, fact) < 0) + 1, 0, fact);
      if (best.length > most) best.pop();
    }
    return best;
  });
}
