// Brings what another home of the agent knows beyond this one into it, such as connectors and variables. What is there stays.

import { readText } from '../../../base/files/sharedFile.ts';
import { record } from '../../../base/loose.ts';
import { isSettings, parseSettings } from '../../../base/settingsText/yamlText.ts';
import { agentConfigPath, updateAgentConfig } from './configFile.ts';
import { readAgentEnv, upsertEnv } from './envFile.ts';

/** Fails when either can't be read; then nothing of it is written. */
export function joinAgentHomes(from: string, to: string): void {
  // Whose model it is shows in the account's own settings.
  const { model, ...incoming } = parseSettings(readText(agentConfigPath(from)), { uniqueKeys: false });
  updateAgentConfig(to, (settings) => {
    for (const [name, more] of Object.entries(incoming)) {
      const own = settings[name] ?? more;
      settings[name] = isSettings(own) && isSettings(more) ? { ...more, ...own } : own;
    }
  });
  const known = record(readAgentEnv(to));
  const missing = Object.entries(readAgentEnv(from)).filter(([name]) => !Object.hasOwn(known, name));
  upsertEnv(to, Object.fromEntries(missing));
}
