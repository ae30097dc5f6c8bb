// Sources hold some skills twice, in different categories. People see them once.

import { isPlausibleSkillCategory } from './categories.ts';

export interface ListedSkill {
  readonly name: string;
  readonly category: string;
  readonly title: string;
  readonly summary: string;
  /** Of its folder. */
  readonly absPath: string;
}

/** What people have installed one by one lies apart from the library. */
export const isOnDemandPath = (path: string): boolean => /(?:^|[\\/])skill-library[\\/]on-demand(?:[\\/]|$)/.test(path);

/** The one in the fitting category stays, at the place of the first. */
export function collapseLibraryDuplicates<Skill extends ListedSkill>(skills: readonly Skill[]): Skill[] {
  const kept = new Map<string, Skill>();
  for (const skill of skills) {
    const key = isOnDemandPath(skill.absPath) ? skill.absPath : keyOf(skill);
    const known = kept.get(key);
    if (!known || (!isPlausible(known) && isPlausible(skill))) kept.set(key, skill);
  }
  return [...kept.values()];
}

const keyOf = ({ name, title, summary }: ListedSkill) =>
  [name.toLowerCase(), title.trim().toLowerCase(), summary.replace(/\s+/g, '')].join('\n');

const isPlausible = ({ category, title, summary }: ListedSkill) => isPlausibleSkillCategory(category, title, summary);
