// How much two posts have in common: with few seats, the closest go to one employee.

import type { ProcessSlot } from '../definition/definition.ts';
import { jaccard } from '../similarity.ts';

const SAME_DEPARTMENT = 0.5;

export const normalized = (text: string | undefined): string => text?.toLowerCase() ?? '';

/** What an employee for these posts should know, in small letters. */
export const keywordSet = (slots: readonly ProcessSlot[]): ReadonlySet<string> =>
  new Set(slots.flatMap(({ keywords = [] }) => keywords.map((word) => normalized(word).trim()).filter(Boolean)));

const departmentsOf = (slots: readonly ProcessSlot[]): ReadonlySet<string> =>
  new Set(slots.flatMap(({ departments = [] }) => departments.map(normalized)));

/** From 0 to 1.5. */
export const affinity = (one: readonly ProcessSlot[], other: readonly ProcessSlot[]): number =>
  jaccard(keywordSet(one), keywordSet(other)) +
  (departmentsOf(one).isDisjointFrom(departmentsOf(other)) ? 0 : SAME_DEPARTMENT);
