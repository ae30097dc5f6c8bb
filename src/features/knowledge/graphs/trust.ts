// Which of several values is the company's own. Contracts and offers hold those of others as well.

import { type Fact, isPersons, MEMO } from './facts.ts';

const NAMES: ReadonlySet<string> = new Set(['company_name', 'english_name']);

type Compare = (one: Fact, other: Fact) => number;
const comparisons = new WeakMap<readonly Fact[], Compare>();

/**
 * What people confirmed or entered comes first, then what stands in papers that speak of the company alone, then what most
 * papers say. `known` are all facts of the graph.
 */
function byTrust(known: readonly Fact[]): Compare {
  const before = comparisons.get(known);
  if (before) return before;
  const own = ownPapers(known);
  const isOwn = ({ sources }: Fact) => sources.some(({ docId }) => own.has(docId));
  const compare: Compare = (one, other) =>
    Number(other.confirmed) - Number(one.confirmed) ||
    Number(isPersons(other)) - Number(isPersons(one)) ||
    Number(isOwn(other)) - Number(isOwn(one)) ||
    bySupport(one, other);
  comparisons.set(known, compare);
  return compare;
}

const bySupport: Compare = (one, other) =>
  other.sources.length - one.sources.length || other.confidence - one.confidence || other.updatedAt - one.updatedAt;

/** Those that name the company and no other. Its name is the one that people chose, else the one in most papers. */
function ownPapers(known: readonly Fact[]): ReadonlySet<string> {
  const names = known.filter(({ field }) => NAMES.has(field));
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
export const rankFacts = (facts: readonly Fact[], known: readonly Fact[]): readonly Fact[] =>
  facts.toSorted(byTrust(known));

/** The most trustworthy ones of each field, and of memos with the same label, without putting thousands in order. */
export function bestOfEach(facts: readonly Fact[], most: number, known: readonly Fact[]): readonly Fact[] {
  const compare = byTrust(known);
  const best = new Map<string, Fact[]>();
  for (const fact of facts) {
    const name = fact.field === MEMO ? `${MEMO} ${fact.label}` : fact.field;
    const ofField = best.get(name) ?? [];
    best.set(name, ofField);
    const last = ofField.at(-1);
    if (ofField.length >= most && last && compare(fact, last) >= 0) continue;
    ofField.splice(ofField.findLastIndex((one) => compare(one, fact) <= 0) + 1, 0, fact);
    if (ofField.length > most) ofField.pop();
  }
  return [...best.values()].flat();
}
