// Plugin bundles, over the skills, connectors and hooks that they bring and are made of.

import { dirname, join } from 'node:path';
import { PluginBundles } from '../../features/plugins/bundles.ts';
import { registerPluginBundles } from '../../features/plugins/register.ts';
import { libraryFolder, onDemandFolder, type SkillLibrary } from '../../features/skills/library/installed.ts';
import { skillCacheFolder } from '../../features/skills/sync/sync.ts';
import type { Connectors } from './connectors.ts';
import type { openHooks } from './hooks.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface PluginNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope' | 'settings'>,
    Pick<Connectors, 'connectors'>,
    ReturnType<typeof openHooks> {
  readonly agentHome: () => string;
  readonly skillLibrary: Pick<SkillLibrary, 'listInstalledSkills'>;
}

export function openPluginBundles(needs: PluginNeeds): void {
  const { agentHome, connectors, desktop, handlers, hooks, scope, settings, skillLibrary } = needs;
  const { governance } = settings;
  const bundles = new PluginBundles({
    ...{ scope, agentHome, governance, hooks, connectors },
    skillRepository: () => skillCacheFolder(scope),
    log: desktop.log,
  });
  registerPluginBundles(handlers, {
    bundles,
    connectors,
    hooks,
    skillRoots: () => [libraryFolder(scope), dirname(onDemandFolder(scope)), join(agentHome(), 'skills')],
    async contents() {
      const skills = await skillLibrary.listInstalledSkills();
      return {
        skills: skills.map(({ category, name, title }) => ({ id: `${category}/${name}`, name: title })),
        connectors: connectors.list().map(({ def }) => ({ id: def.id, name: def.name })),
        hooks: hooks.list().flatMap(({ id, name, source }) => (source === 'managed' ? [] : [{ id, name }])),
      };
    },
  });
}
