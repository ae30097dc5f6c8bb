// What is known, and from which documents. What a person entered, changed or confirmed outlives every build.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, list, number, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { FactInput, FactOrigin } from '../../../bridge/requests/knowledge.ts';
import { fieldLabel } from '../company/fields.ts';
import type { KnowledgeFolder } from '../folder.ts';
import type { Layout } from '../library/indexFile.ts';
import { newId } from '../library/library.ts';

export interface FactSource {
  readonly docId: string;
  readonly evidence: string;
  /**
   * Which chunk of the document the evidence was found in.
   */
  readonly chunkIndex: number;
}

export interface Fact {
  readonly id: string;
  /** A field's key, or "memo". */
  readonly field: string;
  /** What a memo is about. */
  readonly label?: string;
  readonly value: string;
  /** 0 to 1. */
  readonly confidence: number;
  readonly origin: FactOrigin;
  readonly confirmed: boolean;
  /** One for each document at most. */
  readonly sources: readonly FactSource[];
  readonly assetId?: string;
  readonly updatedAt: number;
}

export interface FactList {
  readonly facts: readonly Fact[];
}

/** As a build finds it. */
export interface NewFact extends Pick<Fact, 'field' | 'value' | 'confidence'> {
  readonly label?: string | undefined;
  /**
   * A build can't claim a person's origin; otherwise isPersons would keep its facts through every
   * later build.
   */
  readonly origin: Exclude<FactOrigin, 'manual'>;
  readonly source: FactSource;
  readonly assetId?: string | undefined;
}

export const MEMO = 'memo';

export const factLayout: Layout<FactList> = {
  records: { facts: (fact) => factOf(fact) },
  whole: ({ facts }) => ({ facts: list(facts) as readonly Fact[] }),
};

/**
 * Fills in what a stored record lacks. An origin other than "rule" or "llm" is read as "manual",
 * so in doubt a fact counts as a person's and no build removes it. A record without an id gets a
 * new one.
 */
const factOf = (fact: Loose): Fact =>
  present({
    id: text(fact.id) || newId('f'),
    field: text(fact.field) || MEMO,
    label: text(fact.label) || undefined,
    value: text(fact.value),
    confidence: number(fact.confidence),
    origin: (['rule', 'llm'] as const).find((origin) => origin === fact.origin) ?? 'manual',
    confirmed: fact.confirmed === true,
    sources: list(fact.sources)
      .map(record)
      .map((source) => ({
        docId: text(source.docId),
        evidence: text(source.evidence),
        chunkIndex: number(source.chunkIndex),
      })),
    assetId: text(fact.assetId) || undefined,
    updatedAt: number(fact.updatedAt),
  }) as Fact;

/** Somebody entered, changed or confirmed it. */
export const isPersons = ({ origin, confirmed }: Fact): boolean => origin === 'manual' || confirmed;

/**
 * A fact goes only when this document was its sole source and no person stands behind it. With
 * sources d1 and d2, taking away d1 leaves the fact with d2; with d1 alone the fact is dropped.
 * The given facts stay untouched, since a shortened one is a copy.
 */
export function withoutDocument(docId: string, facts: readonly Fact[]): readonly Fact[] {
  const isOfDocument = (source: FactSource) => source.docId === docId;
  const kept: Fact[] = [];
  for (const fact of facts) {
    // Where a person's value came from stays known.
    if (isPersons(fact) || !fact.sources.some(isOfDocument)) kept.push(fact);
    else if (fact.sources.length > 1) {
      kept.push({ ...fact, sources: fact.sources.filter((source) => !isOfDocument(source)) });
    }
  }
  return kept;
}

/** The facts with those of a document's newest build in place of its earlier ones; the same value is one fact. */
export function withFactsOf(
  docId: string,
  known: readonly Fact[],
  found: readonly NewFact[],
): { readonly facts: readonly Fact[]; readonly touched: number } {
  // The document's earlier facts go first, so a value that its new content no longer has
  // disappears. One that only this document backed is made anew below, with another id, even if
  // its value is the same.
  const facts = [...withoutDocument(docId, known)];
  const wanted = new Set(found.map(identityOf));
  const places = new Map<string, number>();
  // Only identities that the build has found are looked up later, so only their places are noted;
  // of two known facts with the same identity the later one is used.
  for (const [at, fact] of facts.entries()) if (wanted.has(identityOf(fact))) places.set(identityOf(fact), at);
  const touched = new Set<number>();
  const updatedAt = Date.now();
  for (const { source, ...fact } of found) {
    // A new value goes to the end and its place is noted at once, so finding it again in the same
    // build merges into it. With 3 facts known, a new value gets place 3; its second finding also
    // gets 3, and touched still counts one.
    const at = places.get(identityOf(fact)) ?? facts.length;
    const before = facts[at];
    places.set(identityOf(fact), at);
    touched.add(at);
    // A document adds no second source, so a person's fact that already names it keeps the old
    // evidence. Confidence never falls here. The origin "rule" gives way to that of the new
    // finding, while "llm" and "manual" stay.
    facts[at] = before
      ? {
          ...before,
          sources: before.sources.some((one) => one.docId === docId) ? before.sources : [...before.sources, source],
          confidence: Math.max(before.confidence, fact.confidence),
          origin: before.origin === 'rule' ? fact.origin : before.origin,
          updatedAt,
        }
      : (present({ id: newId('f'), ...fact, confirmed: false, sources: [source], updatedAt }) as Fact);
  }
  // Counts facts, not findings; commitBuild stores it as the document's factCount.
  return { facts, touched: touched.size };
}

/**
 * Keyed by the object, which holds as long as a fact is replaced by a copy and never altered in
 * place. Entries go when their fact does.
 */
const identities = new WeakMap<object, string>();

/** Case and blanks tell no values apart. */
function identityOf(fact: Pick<NewFact, 'field' | 'label' | 'value'>): string {
  const { field, label = '', value } = fact;
  // "Acme Ltd" and "ACME  LTD" both end in "acmeltd". The label counts for memos only, so the same
  // text under two labels makes two memos, while for other fields a different label makes no
  // second fact.
  const identity =
    identities.get(fact) ?? [field, field === MEMO ? label : '', value.toLowerCase().replace(/\s+/g, '')].join('\n');
  identities.set(fact, identity);
  return identity;
}

/** What people call what it says. */
export const factDisplayLabel = ({ field, label }: Pick<Fact, 'field' | 'label'>): string =>
  field === MEMO ? (label ?? t('备注')) : fieldLabel(field);

/** Somebody enters, corrects or confirms a fact. */
export function saveFact(folder: KnowledgeFolder, graphId: string, input: FactInput): Fact {
  // Without an id nothing is found and a new fact is made; an id that isn't in the graph is an
  // error instead.
  const before = folder.facts(graphId).find(({ id }) => id === input.id);
  if (input.id && !before) throw new CodedError('NO_FACT', t('这条记忆不存在'));
  // A value left out keeps the old one, whereas a blank one is refused just below.
  const value = input.value === undefined ? before?.value : input.value.trim();
  if (!value) throw new CodedError('EMPTY', t('内容不能为空'));
  // Also true for a new fact, so whenever it is false there is a fact before. Merely confirming a
  // value keeps its confidence and origin; another value gets confidence 1 and the origin
  // "manual".
  const isEntered = value !== before?.value;
  const fact = present({
    ...(before ?? { id: newId('f'), sources: [] }),
    field: input.field || before?.field || MEMO,
    label: (input.label === undefined ? before?.label : input.label.trim()) || undefined,
    value,
    confidence: isEntered ? 1 : before.confidence,
    origin: isEntered ? 'manual' : before.origin,
    confirmed: input.confirmed ?? before?.confirmed ?? true,
    updatedAt: Date.now(),
  }) as Fact;
  // One value of a field is the company's own.
  const isOusted = (one: Fact) => fact.confirmed && fact.field !== MEMO && one.field === fact.field && one.confirmed;
  // An edited fact keeps its place and a new one goes to the end. The ousted one is not deleted,
  // it only loses its confirmation; if a rule or model had found it, it is then no longer a
  // person's and can go with its document.
  folder.changeFacts(graphId, (facts) => [
    ...facts.map((one) => (one.id === fact.id ? fact : isOusted(one) ? { ...one, confirmed: false } : one)),
    ...(before ? [] : [fact]),
  ]);
  return fact;
}

/**
 * Removes it whoever entered it. Nothing remembers the deletion, so a later build that finds the
 * value adds it again.
 */
export const deleteFact = (folder: KnowledgeFolder, graphId: string, factId: string): void =>
  folder.changeFacts(graphId, (facts) => facts.filter(({ id }) => id !== factId));
