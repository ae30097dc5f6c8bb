// Gives each post of a process an employee. With fewer seats than posts, those that have most in common are joined.

import { t } from '../../../base/texts/translate.ts';
import type { ProcessDefinition, ProcessSelection, ProcessSlot } from '../definition/definition.ts';
import { usedSlots } from '../definition/instanceSteps.ts';
import { affinity } from './affinity.ts';
import { type ProcessRole, scoreRole } from './roleScore.ts';

export interface BindingOptions {
  /** How many employees may work on one run. */
  readonly seatCap: number;
  readonly fallbackRoleId: string;
}

/**
 * Test available first: only a binding that is available has roles and groups, only the other has
 * a reason.
 */
export type ProcessBinding =
  | { readonly available: false; readonly minSeats: number; readonly seatCap: number; readonly reason: string }
  | {
      readonly available: true;
      /** Role id by slot id. */
      readonly slotRoles: Readonly<Record<string, string>>;
      /** Slot ids; each group has one employee. */
      readonly groups: readonly (readonly string[])[];
      readonly merged: boolean;
      /** Each employee once. */
      readonly headcount: readonly string[];
      readonly warnings: readonly string[];
    };

type Group = readonly ProcessSlot[];

/**
 * Picks the posts in use, joins them until they fit the seats, then looks for the best role for
 * each group. A post never stays without a role id: the process's default role or the fallback
 * steps in, with a warning.
 */
export function bindProcessRoles(
  definition: ProcessDefinition,
  selection: ProcessSelection,
  roles: readonly ProcessRole[],
  { seatCap: wanted, fallbackRoleId }: BindingOptions,
): ProcessBinding {
  // There is at least one seat, and parts of a seat don't count: 2.9 gives 2, while 0, -1 and NaN
  // give 1. groupsFor relies on this.
  const seatCap = Number.isFinite(wanted) ? Math.max(1, Math.floor(wanted)) : 1;
  const { title, minSeats = 1, slots, jurisdiction = [] } = definition;
  if (minSeats > seatCap) {
    const values = { p0: title, p1: minSeats, p2: seatCap };
    const reason = t('「{p0}」至少需要 {p1} 种角色协作，当前版本名额只有 {p2} 个', values);
    return { available: false, minSeats, seatCap, reason };
  }
  const used = new Set(usedSlots(definition, selection));
  // Filtering the definition's slots keeps their order, which later decides the order of groups.
  // Slots that the selection doesn't use take no seat.
  const posts = slots.filter(({ id }) => used.has(id));
  const groups = groupsFor(posts, seatCap);
  // Sorting by id makes the result independent of the order in which roles are passed, because
  // bestRole keeps the first of equals. Roles with an empty id are left out.
  const candidates = roles.filter(({ id }) => id).toSorted((one, other) => (one.id < other.id ? -1 : 1));
  const stand = candidates.find(({ id }) => id === definition.defaultRoleId);
  // Country codes are compared as they stand with codes such as 'AE'. In small letters 'ae' would
  // match nothing and rule out the very roles made for that country.
  const countries = jurisdiction.map((country) => country.toUpperCase());
  const warnings: string[] = [];
  const roleOf = new Map<string, string>();
  for (const group of groups) {
    // A role isn't used up by a group, so one employee may get several groups. That is why
    // headcount can be shorter than groups.
    const best = bestRole(candidates, group, countries);
    if (!best) warnings.push(nobodyFor(group, stand));
    for (const { id } of group) roleOf.set(id, (best ?? stand)?.id ?? fallbackRoleId);
  }
  const merged = groups.length < posts.length;
  if (merged) {
    const values = { p0: seatCap, p1: posts.length, p2: groups.length };
    warnings.push(t('名额只有 {p0} 个，{p1} 个岗位合并成了 {p2} 个', values));
  }
  return {
    available: true,
    slotRoles: Object.fromEntries(roleOf),
    groups: groups.map((group) => group.map(({ id }) => id)),
    merged,
    headcount: [...new Set(posts.flatMap(({ id }) => roleOf.get(id) ?? []))],
    warnings,
  };
}

/**
 * Starts with one group for each post and joins two at a time, so every pass frees one seat.
 * Closeness is measured anew each time, for a joined group brings the keywords and departments of
 * all its posts.
 */
function groupsFor(posts: Group, seatCap: number): Group[] {
  const places = new Map(posts.map((post, at) => [post.id, at]));
  const byPlace = (one: ProcessSlot | undefined, other: ProcessSlot | undefined) =>
    (places.get(one?.id ?? '') ?? 0) - (places.get(other?.id ?? '') ?? 0);
  let groups: Group[] = posts.map((post) => [post]);
  while (groups.length > seatCap) {
    const [one = [], other = []] = closestPair(groups);
    const joined = [...one, ...other].toSorted(byPlace);
    // Members are sorted already, so the first of a group is its earliest post, and comparing
    // first members puts the groups in the definition's order.
    groups = [...groups.filter((group) => group !== one && group !== other), joined].toSorted(([a], [b]) =>
      byPlace(a, b),
    );
  }
  return groups;
}

/** The first of those that have equally much in common. */
function closestPair(groups: readonly Group[]): readonly Group[] {
  // Looking only at later groups yields each pair once: three groups give three pairs.
  const pairs = groups.flatMap((one, at) =>
    groups.slice(at + 1).map((other) => ({ pair: [one, other], closeness: affinity(one, other) })),
  );
  // Without a start value reduce throws on an empty list, so at least two groups are needed. The
  // strict comparison keeps the earliest pair on a tie, even when all share nothing.
  return pairs.reduce((best, next) => (next.closeness > best.closeness ? next : best)).pair;
}

/** The first of those that suit equally well. */
function bestRole(candidates: readonly ProcessRole[], group: Group, countries: readonly string[]) {
  let best: { readonly role: ProcessRole; readonly score: number } | undefined;
  for (const role of candidates) {
    const score = scoreRole(role, group, countries) ?? 0;
    if (score > (best?.score ?? 0)) best = { role, score };
  }
  return best?.role;
}

function nobodyFor(group: Group, stand: ProcessRole | undefined): string {
  const p0 = group.map(({ capability }) => capability).join(' + ');
  return stand
    ? t('没有找到符合「{p0}」的角色，暂由流程指定的默认角色「{p1}」承担；安装对口角色后重新生成会自动换上', {
        p0,
        p1: stand.name,
      })
    : t('没有找到符合「{p0}」的角色，暂由通用助手承担；安装对口角色后重新生成会自动换上', { p0 });
}
