// What the company's papers offer for the fields of a form that somebody wants to fill.

import { localMediaAddress } from '../../../base/localMedia.ts';
import { headOf } from '../../../base/texts/clip.ts';
import type { LabelSuggestion, SuggestedValue } from '../../../bridge/requests/knowledge.ts';
import { fieldLabel, resolveFieldKey } from '../company/fields.ts';
import { type Fact, MEMO } from '../graphs/facts.ts';
import { rankFacts } from '../graphs/trust.ts';
import { LOGO } from '../library/assets.ts';
import type { KnowledgeReading } from '../reading.ts';

const MOST_LABELS = 50;
const MOST_VALUES = 3;
const MOST_LOGOS = 4;
const MAX_LABEL = 80;
const SEAL = 'seal';

/** What else serves when nothing is known of a field. */
const FALLBACKS: Readonly<Record<string, readonly string[]>> = {
  brand: ['company_short_name', 'company_name'],
  company_short_name: ['brand', 'company_name'],
  main_business: ['intro', 'business_scope'],
  intro: ['main_business'],
  contact: ['legal_rep'],
};

/** One for each label, in their order. */
export function suggestForLabels(
  reading: KnowledgeReading,
  graphId: string,
  labels: readonly string[],
): readonly LabelSuggestion[] {
  const facts = reading.facts(graphId);
  const byField = Map.groupBy(facts, ({ field }) => field);
  // Ranks the wanted facts in view of all facts of the graph, not just of each other.
  const valuesOf = (wanted: readonly Fact[]) => differentValues(reading, rankFacts(wanted, facts));
  // Labels beyond the fiftieth get no entry, so the result can be shorter than the list asked for.
  return labels.slice(0, MOST_LABELS).map((asked) => {
    const label = headOf(asked, MAX_LABEL);
    const field = resolveFieldKey(label);
    // A label that is no known field may still be the name of a memo.
    if (!field) return { label, candidates: valuesOf(memosFor(label, byField.get(MEMO) ?? [])) };
    // The first key with any facts wins, the field itself before its fallbacks: with neither brand
    // nor company_short_name known, brand is filled from company_name. The suggestion still
    // carries the field that was asked for.
    const known = [field, ...(FALLBACKS[field] ?? [])].find((key) => byField.has(key)) ?? '';
    // Logos are pictures in the library, not facts, so they are looked up separately.
    const candidates = field === LOGO ? logosIn(reading) : valuesOf(byField.get(known) ?? []);
    return { label, field, fieldLabel: fieldLabel(field), candidates };
  });
}

/**
 * Either name may contain the other. "门禁 密码" loses its blank and then finds the memo "门禁密码"; a
 * longer label such as "门禁密码是多少" finds it too. A single character would be part of too many names,
 * and a memo without a label is skipped because any text contains an empty one.
 */
function memosFor(label: string, memos: readonly Fact[]): readonly Fact[] {
  const asked = label.toLowerCase().replace(/\s+/g, '');
  if (asked.length < 2) return [];
  return memos.filter(({ label: known = '' }) => {
    const name = known.toLowerCase();
    return name !== '' && (name.includes(asked) || asked.includes(name));
  });
}

/**
 * The facts must come ranked. The first of several equal values stays, with its own confirmation
 * and source, and the map keeps them in that order. Values that differ only in blanks around them
 * count as one.
 */
function differentValues(reading: KnowledgeReading, facts: readonly Fact[]): readonly SuggestedValue[] {
  const values = new Map<string, SuggestedValue>();
  for (const { id: factId, value, confirmed, confidence, sources } of facts) {
    if (values.size === MOST_VALUES) break;
    if (values.has(value.trim())) continue;
    // Named after the first source only, and left out when that paper is no longer there.
    const source = reading.doc(sources[0]?.docId ?? '')?.name;
    values.set(value.trim(), { value, factId, confirmed, confidence, ...(source && { source }) });
  }
  return [...values.values()];
}

/**
 * A seal is never offered, not even when it is marked as the default logo. The default comes
 * first; the others keep their order.
 */
const logosIn = (reading: KnowledgeReading): readonly SuggestedValue[] =>
  reading
    .assets()
    .filter(({ tags, isDefaultLogo }) => !tags.includes(SEAL) && (isDefaultLogo || tags.includes(LOGO)))
    .toSorted((one, other) => Number(other.isDefaultLogo) - Number(one.isDefaultLogo))
    .flatMap(({ id, name, file, isDefaultLogo }) => {
      const path = reading.absPath(file);
      // A picture without a path is dropped before the cut to four, so it takes no place from
      // another.
      if (!path) return [];
      const picture = { assetPath: path, previewUrl: localMediaAddress(path) };
      return [{ value: path, factId: id, confirmed: isDefaultLogo, confidence: 1, source: name, ...picture }];
    })
    .slice(0, MOST_LOGOS);
