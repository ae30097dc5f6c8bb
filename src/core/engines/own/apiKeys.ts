// The keys of the model providers that the agent's processes get, by the reference under which each is stored: a provider,
// a channel, a profile.

import type { Environment } from '../../../base/processes/environment.ts';
import { providerToEnvName } from '../../models/catalog/providers.ts';
import type { BrainConfigPatch } from '../../models/settings/patch.ts';

export type ApiKeys = ReadonlyMap<string, string>;

const DEFAULT_REF = 'default';
const GLOBAL_REF = '__global__';

/** Where users keep keys of their own. */
const KEY_VARIABLES = [
  'VARNIX_API_KEY',
  'QUORVANE_API_KEY',
  'ANTHROPIC_API_KEY',
  'OPENAI_API_KEY',
  'DEEPSEEK_API_KEY',
  'ZHIPUAI_API_KEY',
  'ZHIPU_API_KEY',
  'DASHSCOPE_API_KEY',
  'HUNYUAN_API_KEY',
  'VOLCENGINE_API_KEY',
  'ARK_API_KEY',
  'SILICONFLOW_API_KEY',
];

/** Of the settings as they are now: a key that isn't there any more goes. */
export function keysIn({ brain, globalApiKey, workerApiKeys = {} }: BrainConfigPatch): ApiKeys {
  const keys = new Map<string, string>();
  if (typeof brain?.apiKey === 'string') {
    keys.set(brain.profileId || DEFAULT_REF, brain.apiKey);
    if (typeof brain.provider === 'string' && brain.provider) keys.set(brain.provider, brain.apiKey);
  }
  if (globalApiKey !== undefined) keys.set(GLOBAL_REF, globalApiKey);
  for (const [reference, key] of Object.entries(workerApiKeys)) {
    if (typeof key === 'string') keys.set(reference, key);
  }
  return keys;
}

export const hasAnyKey = (keys: ApiKeys, userEnv: Readonly<Environment>): boolean =>
  [...keys.values()].some(Boolean) || KEY_VARIABLES.some((name) => userEnv[name]);

export const hasKeyFor = (provider: string, keys: ApiKeys, userEnv: Readonly<Environment>): boolean =>
  Boolean(keys.get(provider) || userEnv[providerToEnvName(provider)]);

/** The variables in which the agent looks for them: by provider, under which the default profile's key stands as well. */
export const keyVariables = (keys: ApiKeys): Record<string, string> =>
  Object.fromEntries(
    [...keys]
      .filter(([reference, key]) => key !== '' && reference !== DEFAULT_REF && !reference.startsWith('__'))
      .map(([reference, key]) => [providerToEnvName(reference), key]),
  );
