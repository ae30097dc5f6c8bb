// How well an employee suits some posts of a process.

import type { ProcessSlot } from '../definition/definition.ts';
import { keywordSet, normalized } from './affinity.ts';
import { deptMatches } from './departments.ts';
import { roleJurisdictions, tokensOf } from './jurisdictions.ts';

/** What is known of an installed employee. */
export interface ProcessRole {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly department?: string;
}

/**
 * The penalty foreign is for a role tied to a region when the process names no country. If it
 * names others, the role is ruled out instead.
 */
const POINTS = { inName: 3, inDescription: 1, inId: 1, department: 2, preferred: 10, region: 8, foreign: -2 } as const;

/** Nothing for one that doesn't qualify. `jurisdiction` holds the countries of the process. */
export function scoreRole(
  role: ProcessRole,
  slots: readonly ProcessSlot[],
  jurisdiction: readonly string[] = [],
): number | undefined {
  if (role.id.startsWith('.') || role.department?.startsWith('.')) return undefined;
  // The set holds each word once, so a keyword shared by two joined posts earns its points a
  // single time. Departments and preferences below count for each post.
  const words = [...keywordSet(slots)].map((word) => pointsFor(word, role));
  const hits = words.filter(({ isHit }) => isHit).length;
  const preferring = slots.filter(({ preferredRoleIds = [] }) => preferredRoleIds.includes(role.id)).length;
  const matching = slots.filter(({ departments = [] }) =>
    departments.some((department) => deptMatches(department, role.department)),
  ).length;
  const region = regionPoints(role, jurisdiction);
  // This comes before the test for suitability, so even a preferred role is refused when it
  // belongs to another country.
  if (region === undefined) return undefined;
  // A preference suffices, and so do two words. A single word needs a matching department or
  // region beside it.
  const isSuited = preferring > 0 || hits >= 2 || (hits === 1 && (matching > 0 || region > 0));
  if (!isSuited) return undefined;
  const said = words.reduce((sum, { points }) => sum + points, 0);
  // One word in the name, one matching post and the right region give 3 + 2 + 8 = 13.
  return said + POINTS.department * matching + POINTS.preferred * preferring + region;
}

/**
 * Only the best place counts: a word in both name and description earns 3, not 4. The word must
 * already be in small letters, as keywordSet makes it.
 */
function pointsFor(word: string, { id, name, description }: ProcessRole): { points: number; isHit: boolean } {
  if (normalized(name).includes(word)) return { points: POINTS.inName, isHit: true };
  if (normalized(description).includes(word)) return { points: POINTS.inDescription, isHit: true };
  // From four letters on, the start of a token is enough: 'fina' finds 'finance', while 'tax' must
  // be a whole token. Such a find adds a point but is no hit, so it can't make a role suitable.
  const isInId = tokensOf(id).some((token) => token === word || (word.length >= 4 && token.startsWith(word)));
  return { points: /^[a-z]{3,}$/.test(word) && isInId ? POINTS.inId : 0, isHit: false };
}

/** Nothing for an employee of another country. */
function regionPoints(role: ProcessRole, jurisdiction: readonly string[]): number | undefined {
  const theirs = roleJurisdictions(role);
  if (theirs.size === 0) return 0;
  if (jurisdiction.length === 0) return POINTS.foreign;
  return jurisdiction.some((country) => theirs.has(country)) ? POINTS.region : undefined;
}
