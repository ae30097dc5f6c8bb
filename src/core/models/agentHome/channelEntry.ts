// One of the user's own channels among the agent's providers. Its key stands in `.env` alone, as all keys do.

import { record } from '../../../base/loose.ts';
import { providerToEnvName } from '../catalog/providers.ts';
import { sectionOf, updateAgentConfig } from './configFile.ts';
import { updateAgentEnv } from './envFile.ts';

/** Without a channel, the entry and the key go. */
export function writeChannelOfAgent(
  home: string,
  id: string,
  channel: { readonly apiKey: string; readonly baseUrl: string } | undefined,
): void {
  const key_env = providerToEnvName(id);
  updateAgentEnv(home, channel?.apiKey ? { set: { [key_env]: channel.apiKey } } : { remove: [key_env] });
  updateAgentConfig(home, (settings) => {
    if (channel) sectionOf(settings, 'providers')[id] = { base_url: channel.baseUrl, key_env };
    else if (id in record(settings.providers)) delete sectionOf(settings, 'providers')[id];
  });
}
