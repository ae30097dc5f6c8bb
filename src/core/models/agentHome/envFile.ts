// The agent's `.env`: one variable a line, where it finds its keys. Lines that nobody changes stay as they are.

import { join } from 'node:path';
import { readText } from '../../../base/files/sharedFile.ts';
import { type EnvPatch, patchEnvText } from '../../../base/settingsText/envText.ts';
import { providerToEnvName } from '../catalog/providers.ts';
import { type TextEdit, updateAgentConfigText, updateAgentHomeFileText } from './configFile.ts';

export type { EnvPatch };

const envPath = (home: string) => join(home, '.env');

/** Every variable with its value, without the quotes around it. Of several lines the first counts. */
export const readAgentEnv = (home: string): Record<string, string> =>
  Object.fromEntries(entriesOf(home).map(([name, value]) => [name.replace(/^export\s+/, ''), value]));

/** The key as the agent finds it: a line with "export" is none to it. */
export function readAgentEnvApiKey(home: string, provider: string): string | undefined {
  const wanted = providerToEnvName(provider);
  return entriesOf(home).findLast(([name]) => name === wanted)?.[1] || undefined;
}

/** Last line first, so that the first one wins in a record. */
function entriesOf(home: string): [name: string, value: string][] {
  const lines = readText(envPath(home)).split(/\r?\n/);
  const variables = lines.map((line) => line.trim()).filter((line) => !line.startsWith('#') && line.includes('='));
  return variables.toReversed().map((line) => {
    const [name = ''] = line.split('=', 1);
    const value = line.slice(name.length + 1).trim();
    return [name.trim(), value.replace(/^["']/, '').replace(/["']$/, '')];
  });
}

/** True when it wrote, like its siblings. */
export const updateAgentEnvText = (home: string, edit: TextEdit): boolean =>
  updateAgentHomeFileText(envPath(home), edit);

export const updateAgentEnv = (home: string, patch: EnvPatch): boolean =>
  updateAgentEnvText(home, (text) => patchEnvText(text, patch));

export const upsertEnv = (home: string, values: NonNullable<EnvPatch['set']>): boolean =>
  updateAgentEnv(home, { set: values });

/** What is handed to those who change the agent's files. */
export const agentHomeFiles = { updateConfigText: updateAgentConfigText, updateEnv: updateAgentEnv };
export type AgentHomeFiles = typeof agentHomeFiles;
