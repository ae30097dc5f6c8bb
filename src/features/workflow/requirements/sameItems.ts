// Folds items together that plainly say the same: in the same words, or about the same lines in similar ones.

import { dice, lettersOf } from '../../../base/textSimilarity.ts';
import type { RequirementItem, RequirementKind, RequirementSource } from '../../../bridge/requests/taskRequirements.ts';
import type { ExtractedRequirement } from './extract.ts';

/** An item that others are still folded into. */
export type OpenItem = {
  -readonly [Field in keyof ExtractedRequirement]: ExtractedRequirement[Field];
} & { phase?: string; readonly nodeIds?: readonly string[] };

/** The lower one names an item that is said in two kinds. */
const KIND_RANK: Readonly<Record<RequirementKind, number>> = {
  need: 0,
  deliverable: 1,
  constraint: 2,
  acceptance: 3,
  step: 4,
};
const CROSS_KIND_SIMILAR = 0.45;

/** Items that no line says come last. */
export const firstLine = ({ source }: Pick<RequirementItem, 'source'>): number =>
  Math.min(Number.MAX_SAFE_INTEGER, ...source.flatMap(({ lineFrom }) => lineFrom ?? []));

const sourceKey = ({ doc, file, section, lineFrom, lineTo, paragraph }: RequirementSource) =>
  [doc, file, section, lineFrom, lineTo, paragraph].join('|');

/** Both were said in the same lines, at least in part. */
export const sameSource = (one: Pick<RequirementItem, 'source'>, other: Pick<RequirementItem, 'source'>): boolean =>
  one.source.some((here) => other.source.some((there) => overlap(here, there)));

function overlap(one: RequirementSource, other: RequirementSource): boolean {
  if (one.doc !== other.doc || (one.file ?? '') !== (other.file ?? '')) return false;
  if (one.lineFrom === undefined || other.lineFrom === undefined) return false;
  return one.lineFrom <= (other.lineTo ?? other.lineFrom) && other.lineFrom <= (one.lineTo ?? one.lineFrom);
}

/** The first one keeps its kind and words. */
export function absorb(into: OpenItem, from: OpenItem): void {
  const known = new Set(into.source.map(sourceKey));
  into.source = [...into.source, ...from.source.filter((source) => !known.has(sourceKey(source)))];
  if (from.priority === 'must') into.priority = 'must';
  if (!from.presumed) delete into.presumed;
  if (from.phase && !into.phase) into.phase = from.phase;
}

/** In the order of the text; what was said several times stands where it was said first. */
export function dedupeItems(items: readonly OpenItem[]): OpenItem[] {
  const kept = new Map<string, OpenItem>();
  for (const item of items.toSorted((one, other) => firstLine(one) - firstLine(other))) {
    const key = `${item.kind}|${lettersOf(item.text)}`;
    const same = kept.get(key);
    if (same) absorb(same, item);
    else kept.set(key, { ...item, source: [...item.source] });
  }
  return [...kept.values()];
}

/** Changes the items that it keeps. */
export function mergeCrossKind(items: readonly OpenItem[]): OpenItem[] {
  const kept: OpenItem[] = [];
  for (const item of items) {
    const same = kept.find(
      (one) => one.kind !== item.kind && sameSource(one, item) && dice(one.text, item.text) >= CROSS_KIND_SIMILAR,
    );
    if (!same) {
      kept.push(item);
      continue;
    }
    if (KIND_RANK[item.kind] < KIND_RANK[same.kind]) [same.kind, same.text] = [item.kind, item.text];
    absorb(same, item);
  }
  return kept;
}
