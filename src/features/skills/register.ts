// Answers what pages ask about the skills that are there.

import { text } from '../../base/loose.ts';
import { getLocale } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { InstalledSkill } from '../../bridge/requests/skills.ts';
import { readDisabledSkills, switchSkill } from '../../core/models/agentHome/disabledSkills.ts';
import { collapseLibraryDuplicates } from './library/duplicates.ts';
import type { LibrarySkill, SkillLibrary } from './library/installed.ts';
import type { SummaryI18n } from './library/summaryTranslations.ts';

export interface SkillCommandNeeds {
  readonly library: SkillLibrary;
  readonly agentHome: () => string;
}

export function registerSkills({ handle }: Registrar, { library, agentHome }: SkillCommandNeeds): void {
  const list = async (): Promise<readonly InstalledSkill[]> => {
    const skills = collapseLibraryDuplicates(await library.listInstalledSkills());
    const disabled = new Set(readDisabledSkills(agentHome()));
    return skills.map((skill) => ({ ...inUiLanguage(skill), enabled: !disabled.has(skill.name) }));
  };
  handle('SKILL_LIST_INSTALLED', list);
  handle('SKILL_READ_CONTENT', async (path) => (await library.readSkillContent(text(path))) ?? null);
  handle('SETTINGS_SKILL_SWITCH', ({ name, enabled }) => {
    switchSkill(agentHome(), text(name), enabled === true);
    return list();
  });
}

function inUiLanguage({ titleI18n, summaryI18n, ...skill }: LibrarySkill) {
  const locale = getLocale();
  const own = (texts: SummaryI18n | undefined) => texts?.[locale === 'en-US' ? 'en' : locale];
  return { ...skill, title: own(titleI18n) ?? skill.title, summary: own(summaryI18n) ?? skill.summary };
}
