// A request that plainly asks for a certain skill needs no search: the skill is named at once.

import { type OwnSkills, type UserSkill, userSkillHint } from './ownSkills.ts';
import type { BundledSkill, ShippedSkills } from './shippedSkills.ts';

export interface DirectHintNeeds {
  readonly ownSkills: Pick<OwnSkills, 'matchUserSkill'>;
  readonly shippedSkills: Pick<ShippedSkills, 'matchBundledSkill' | 'hintFor'>;
}

export type DirectHint =
  | { readonly source: 'bundled'; readonly skill: BundledSkill; readonly hint: string }
  | { readonly source: 'user'; readonly skill: UserSkill; readonly hint: string };

/** `blocked` are names of skills that nobody wants. Never fails. */
export async function findDirectHint(
  { ownSkills, shippedSkills }: DirectHintNeeds,
  request: string,
  blocked: ReadonlySet<string>,
): Promise<DirectHint | undefined> {
  try {
    const bundled = await shippedSkills.matchBundledSkill(request);
    const hint = bundled && !blocked.has(bundled.name) ? await shippedSkills.hintFor(bundled) : '';
    if (bundled && hint) return { source: 'bundled', skill: bundled, hint };
    const own = await ownSkills.matchUserSkill(request);
    return own && !blocked.has(own.name) ? { source: 'user', skill: own, hint: userSkillHint(own) } : undefined;
  } catch {
    // The search finds them as well.
    return undefined;
  }
}
