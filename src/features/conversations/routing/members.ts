// Which employees suit a sentence, and how a group is put together: its members complement each other.

import { contentTokens } from '../../../base/textAnalysis/words.ts';
import { GENERAL_ASSISTANT } from '../conversation.ts';
import { inUiLanguage, type LoadedRole } from '../roles/catalogue.ts';
import { isPmRoleId } from '../roles/projectManager.ts';
import { HAN } from './rules/matchWords.ts';

export const MAX_MEMBERS = 5;
const MIN_MEMBERS = 2;
const PICKED_MEMBERS = 3;
const NAME_HIT = 3;
const MIN_SCORE = 3;
const SHORTEST_WORD = 3;

export interface RankedRole {
  readonly role: LoadedRole;
  readonly score: number;
}

const colleaguesIn = (roles: readonly LoadedRole[]) => roles.filter(({ id }) => !isPmRoleId(id));

/** Each two Chinese characters beside each other, and the words of other languages that say something. */
function piecesOf(text: string): readonly string[] {
  const lower = text.toLowerCase();
  const han = [...lower.replace(/\s+/g, '').matchAll(/(?=([\u4e00-\u9fff]{2}))/g)].map(([, pair = '']) => pair);
  const words = contentTokens(lower).filter((word) => word.length >= SHORTEST_WORD && !HAN.test(word));
  return [...new Set([...han, ...words])];
}

/** Those whose name or field the text touches, the best first. */
export function rankRolesByRelevance(
  roles: readonly LoadedRole[],
  text: string,
  least = MIN_SCORE,
): readonly RankedRole[] {
  const pieces = piecesOf(text);
  return roles
    .map((role) => {
      const shown = inUiLanguage(role);
      const name = `${role.name} ${shown.name}`.toLowerCase();
      const field = [role, shown]
        .map((one) => `${one.department} ${one.description}`)
        .join(' ')
        .toLowerCase();
      const worth = (piece: string) => (name.includes(piece) ? NAME_HIT : Number(field.includes(piece)));
      return { role, score: pieces.reduce((sum, piece) => sum + worth(piece), 0) };
    })
    .filter(({ score }) => score >= least)
    .sort((one, other) => other.score - one.score);
}

/** The general assistant when nobody does that for a living. */
export const bestRoleFor = (roles: readonly LoadedRole[], text: string): string =>
  rankRolesByRelevance(colleaguesIn(roles), text)[0]?.role.id ?? GENERAL_ASSISTANT;

/** The best of each department. When hardly anybody suits, a single word in common is better than none. */
export function pickTaskMembers(input: string, roles: readonly LoadedRole[]): readonly string[] {
  const bestFrom = (least: number) => {
    const ranked = rankRolesByRelevance(colleaguesIn(roles), input, least).map(({ role }) => role);
    return [...Map.groupBy(ranked, ({ department }) => department).values()].flatMap(([first]) => first?.id ?? []);
  };
  const best = bestFrom(MIN_SCORE);
  const picked = best.length >= MIN_MEMBERS ? best.slice(0, PICKED_MEMBERS) : bestFrom(1).slice(0, MIN_MEMBERS);
  return ensureComplementaryMembers(picked, roles);
}

/** A group has at least two, from different departments if there are any. */
export function ensureComplementaryMembers(picked: readonly string[], roles: readonly LoadedRole[]): readonly string[] {
  if (picked.length >= MIN_MEMBERS) return picked.slice(0, MAX_MEMBERS);
  const colleagues = colleaguesIn(roles);
  const present = new Set(colleagues.filter(({ id }) => picked.includes(id)).map(({ department }) => department));
  const others = colleagues.filter(({ id }) => !picked.includes(id));
  const fromElsewhere = others.filter(({ department }) => !present.has(department) && present.add(department));
  const added = new Set([...fromElsewhere, ...others].map(({ id }) => id));
  return [...picked, ...added].slice(0, MIN_MEMBERS);
}

/** An employee by id, or the best of a department; the general assistant when there is none. */
export function singleTarget(target: string | undefined, input: string, roles: readonly LoadedRole[]): string {
  if (!target) return GENERAL_ASSISTANT;
  if (roles.some(({ id }) => id === target)) return target;
  const there = colleaguesIn(roles).filter(
    ({ id, department }) => department === target || id.startsWith(`${target}-`),
  );
  return rankRolesByRelevance(there, input)[0]?.role.id ?? there[0]?.id ?? GENERAL_ASSISTANT;
}
