// Makes one numbered checklist of what was read in many pieces: what means the same becomes one item, what contradicts is
// marked, and what people added later overrides what they said before. Without a usable answer of a model the items stay
// as they are; none is ever lost to one.

import { list, text } from '../../../base/loose.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import type { AskModel, RequirementWork } from './askModel.ts';
import { MERGE_GROUP_THRESHOLD } from './limits.ts';
import { mergePrompt } from './mergePrompt.ts';
import { absorb, dedupeItems, firstLine, mergeCrossKind, type OpenItem } from './sameItems.ts';

/** Items that a model compares at once in the second round, when most are merged. */
const SECOND_LEVEL_GROUP = 3 * MERGE_GROUP_THRESHOLD;

export interface LineRange {
  /** Counted from 1; both included. */
  readonly from: number;
  readonly to: number;
}

export interface MergeOptions extends RequirementWork {
  /** Where people's later additions stand. */
  readonly later?: LineRange | undefined;
}

/** An item while it is merged; `tid` names it to the model. */
export interface MergingItem extends OpenItem {
  readonly tid: string;
  /** Those that it contradicts. */
  readonly conflicts: Set<string>;
}

/** Which item took another one in, by their `tid`s. */
type Folded = Map<string, string>;

export interface MergeReply {
  readonly groups: readonly (readonly string[])[];
  readonly order: readonly string[];
  readonly conflicts: readonly (readonly [string, string])[];
}

export async function mergeRequirementItems(
  drafts: readonly OpenItem[],
  { llm, onProgress, signal, later }: MergeOptions = {},
): Promise<RequirementItem[]> {
  let work = mergeCrossKind(dedupeItems(drafts)).map(
    (item, at): MergingItem => ({ ...item, tid: `t${at + 1}`, conflicts: new Set() }),
  );
  const folded: Folded = new Map();
  if (llm && work.length > 1) {
    onProgress?.({ stage: 'merge' });
    work = await mergeByMeaning(work, llm, folded, signal);
  }
  if (later) work = dropSuperseded(work, later, folded);
  return numbered(work, folded);
}

async function mergeByMeaning(work: MergingItem[], llm: AskModel, folded: Folded, signal: AbortSignal | undefined) {
  /** What is left when somebody cancels stays as it is. */
  const inGroups = async (groups: readonly MergingItem[][], useOrder: boolean) => {
    const merged: MergingItem[] = [];
    for (const group of groups) {
      merged.push(...(signal?.aborted ? group : await modelMerge(group, llm, useOrder, folded)));
    }
    return merged;
  };
  const first = await inGroups(slices(work, MERGE_GROUP_THRESHOLD), true);
  if (work.length <= MERGE_GROUP_THRESHOLD) return first;
  const isSmall = first.length <= SECOND_LEVEL_GROUP;
  const ofOneKind = [...Map.groupBy(first, ({ kind }) => kind).values()];
  const groups = isSmall ? [first] : ofOneKind.flatMap((items) => slices(items, SECOND_LEVEL_GROUP));
  const survivors = new Set(await inGroups(groups, false));
  return first.filter((item) => survivors.has(item));
}

const slices = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size));

/** One question to the model. It changes the items that it keeps and notes in `folded` where the others went. */
export async function modelMerge(
  batch: readonly MergingItem[],
  llm: AskModel,
  useOrder: boolean,
  folded: Folded,
): Promise<MergingItem[]> {
  if (batch.length < 2) return [...batch];
  const items = new Map(batch.map((item) => [item.tid, item]));
  // A model that doesn't answer costs duplicates, not the checklist.
  const reply = parseMergeReply(await llm(mergePrompt(batch)).catch(() => ''), new Set(items.keys()));
  if (!reply) return [...batch];
  for (const [one, other] of reply.conflicts) {
    items.get(one)?.conflicts.add(other);
    items.get(other)?.conflicts.add(one);
  }
  for (const group of reply.groups) {
    const [kept, ...others] = [...new Set(group)].flatMap((tid) => items.get(tid) ?? []);
    for (const other of others) {
      if (!kept || contradict(kept, other, folded)) continue;
      absorb(kept, other);
      for (const tid of other.conflicts) kept.conflicts.add(tid);
      folded.set(other.tid, kept.tid);
      items.delete(other.tid);
    }
  }
  const survivors = batch.filter(({ tid }) => items.has(tid));
  return useOrder && reply.order.length > 0 ? inOrder(survivors, reply.order) : survivors;
}

/** Also when one of them took in an item that the other one contradicts. */
function contradict(one: MergingItem, other: MergingItem, folded: Folded): boolean {
  const names = (item: MergingItem, tid: string) => [...item.conflicts].some((named) => heirOf(named, folded) === tid);
  return names(one, other.tid) || names(other, one.tid);
}

/** What the model left out stands behind whatever stood before it. */
function inOrder(survivors: readonly MergingItem[], order: readonly string[]): MergingItem[] {
  const byId = new Map(survivors.map((item) => [item.tid, item]));
  const ordered = [...new Set(order)].flatMap((tid) => byId.get(tid) ?? []);
  const placed = new Set(ordered);
  for (const [at, item] of survivors.entries()) {
    if (placed.has(item)) continue;
    // All before it have their places by now.
    const before = survivors[at - 1];
    ordered.splice(before ? ordered.indexOf(before) + 1 : 0, 0, item);
    placed.add(item);
  }
  return ordered;
}

/** Only items that the model was asked about count. */
export function parseMergeReply(reply: string, ids: ReadonlySet<string>): MergeReply | undefined {
  const found = objectInReply(reply);
  if (!found) return undefined;
  const known = (value: unknown) =>
    list(value)
      .map((id) => text(id))
      .filter((id) => ids.has(id));
  return {
    groups: list(found.groups)
      .map(known)
      .filter(({ length }) => length >= 2),
    order: known(found.order),
    conflicts: list(found.conflicts).flatMap((pair) => {
      const [one, other, ...more] = known(pair);
      return one && other && one !== other && more.length === 0 ? [[one, other] as const] : [];
    }),
  };
}

/** Without the items that a later addition contradicts. */
export function dropSuperseded(work: readonly MergingItem[], later: LineRange, folded: Folded): MergingItem[] {
  const alive = new Map(work.map((item) => [item.tid, item]));
  return work.filter((item) => {
    const line = firstLine(item);
    return ![...item.conflicts].some((tid) => {
      const other = alive.get(heirOf(tid, folded));
      const said = other && other !== item ? firstLine(other) : 0;
      return said > line && said >= later.from && said <= later.to;
    });
  });
}

/** What took this one in, or took in whatever did. Itself when nothing has. */
export function heirOf(id: string, folded: ReadonlyMap<string, string>): string {
  let heir = id;
  for (let next = folded.get(heir); next !== undefined; next = folded.get(heir)) heir = next;
  return heir;
}

const idAt = (index: number) => `R${String(index + 1).padStart(3, '0')}`;

function numbered(work: readonly MergingItem[], folded: Folded): RequirementItem[] {
  const ids = new Map(work.map(({ tid }, index) => [tid, idAt(index)]));
  return work.map(({ tid, conflicts, ...item }, index) => {
    const id = idAt(index);
    const others = [...new Set([...conflicts].flatMap((one) => ids.get(heirOf(one, folded)) ?? []))];
    const conflictsWith = others.filter((other) => other !== id);
    return { id, ...item, nodeIds: [...(item.nodeIds ?? [])], ...(conflictsWith.length > 0 && { conflictsWith }) };
  });
}
