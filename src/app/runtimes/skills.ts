// The account's skill library: filled with what ships with the application, and known to the agent.

import { messageOf } from '../../base/errors/messageOf.ts';
import { shellResource } from '../../base/places/resources.ts';
import { ensureQuorvaneSkillsExternalDir } from '../../core/models/agentHome/skillFolders.ts';
import { libraryFolder, SkillLibrary } from '../../features/skills/library/installed.ts';
import { placeShippedSkills } from '../../features/skills/library/shippedSkills.ts';
import { registerSkills } from '../../features/skills/register.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface SkillNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope'> {
  readonly agentHome: () => string;
}

export function openSkills({ agentHome, desktop, handlers, scope }: SkillNeeds): SkillLibrary {
  const library = new SkillLibrary(scope);
  registerSkills(handlers, { library, agentHome });
  const fill = async () => {
    // Until somebody signs in there is no account to have a library.
    if (!scope.getActiveAccountKey()) return;
    const folder = libraryFolder(scope);
    try {
      const shipped = shellResource(desktop.installation, 'bundled-skills');
      if (await placeShippedSkills(shipped, folder, desktop.log)) library.invalidateListCache();
      const { unparseable } = ensureQuorvaneSkillsExternalDir(agentHome(), folder);
      if (unparseable)
        desktop.log.warn('skills', 'config.yaml 无法解析且无法自动修复，未登记 skill-library', { folder });
    } catch (error) {
      desktop.log.warn('skills', 'the shipped skills are not in the library', { error: messageOf(error) });
    }
  };
  void fill();
  scope.onAccountKeyChange(() => void fill());
  return library;
}
