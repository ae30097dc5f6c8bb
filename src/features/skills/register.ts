// Answers what pages ask about the skills that are there, and where they come from.

import { pickFiles } from '../../base/dialogs/dialogParent.ts';
import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { InstalledSkill } from '../../bridge/requests/skills.ts';
import { readDisabledSkills, switchSkill } from '../../core/models/agentHome/disabledSkills.ts';
import { collapseLibraryDuplicates } from './library/duplicates.ts';
import type { LibrarySkill, SkillLibrary } from './library/installed.ts';
import { inUiLanguage } from './library/summaryTranslations.ts';
import { type ChosenSource, isSourceError } from './source/source.ts';
import type { MarketStatistics } from './sync/marketStatistics.ts';
import type { SkillSync } from './sync/sync.ts';

/**
 * The home is a function and is asked anew for each request, so a changed folder counts from the
 * next one on.
 */
export interface SkillCommandNeeds {
  readonly library: SkillLibrary;
  readonly agentHome: () => string;
  readonly source: ChosenSource;
  readonly skillSync: Pick<SkillSync, 'getStatus' | 'sync'>;
  readonly marketStatistics: MarketStatistics;
}

export function registerSkills({ handle }: Registrar, needs: SkillCommandNeeds): void {
  const { agentHome, library, marketStatistics, skillSync, source } = needs;
  // Gives nothing for a skill without `clawhub` or without known figures; spreading that leaves
  // `marketStats` out altogether.
  const statsOf = ({ clawhub }: LibrarySkill) => {
    const marketStats = clawhub && marketStatistics.of(clawhub);
    return marketStats && { marketStats };
  };
  const list = async (): Promise<readonly InstalledSkill[]> => {
    const skills = collapseLibraryDuplicates(await library.listInstalledSkills());
    const disabled = new Set(readDisabledSkills(agentHome()));
    // Nothing waits for this: the list goes out with the figures at hand, and newer ones show in a
    // later listing.
    if (skills.some(({ clawhub }) => clawhub)) marketStatistics.refresh();
    return skills.map((skill) => ({
      ...translated(skill),
      ...statsOf(skill),
      enabled: !disabled.has(skill.name),
    }));
  };
  handle('SKILL_LIST_INSTALLED', list);
  handle('SKILL_READ_CONTENT', async (path) => (await library.readSkillContent(text(path))) ?? null);
  handle('SETTINGS_SKILL_SWITCH', ({ name, enabled }) => {
    // Only a literal `true` switches on; a missing value or the text "true" switches off. The list
    // is made after the switch, so the answer shows its effect.
    switchSkill(agentHome(), text(name), enabled === true);
    return list();
  });
  handle('SKILL_SYNC_GET_STATUS', () => skillSync.getStatus());
  handle('SKILL_SYNC_TRIGGER', () => {
    // The answer tells that a sync was started, not how it ended; for that there is the status
    // request.
    void skillSync.sync({ force: true });
    return { ok: true };
  });
  handle('SETTINGS_SKILL_SOURCE_GET', () => source.typed());
  handle('SETTINGS_SKILL_SOURCE_PICK', async (_nothing, parent) => {
    // Without a chosen folder the page gets an empty text.
    const [folder] = await pickFiles({ kind: 'folder', title: t('选择放技能的文件夹'), parent });
    return folder ?? '';
  });
  handle('SETTINGS_SKILL_SOURCE_SET', ({ raw, branch }) => {
    const chosen = source.choose({ raw: text(raw), branch: text(branch) });
    // A refused source goes back to the page as it is, and no sync starts for it.
    if (isSourceError(chosen)) return chosen;
    void skillSync.sync();
    return { ok: true };
  });
}

/**
 * Takes the translations and `userNamedOnly` out of what pages get. Without a translation for the
 * language of the interface, the skill's own title or summary stays.
 */
function translated({ titleI18n, summaryI18n, userNamedOnly: _, ...skill }: LibrarySkill) {
  const [title, summary] = [titleI18n, summaryI18n].map(inUiLanguage);
  return { ...skill, title: title ?? skill.title, summary: summary ?? skill.summary };
}
