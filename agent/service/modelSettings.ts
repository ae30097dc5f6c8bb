// Keys and addresses of providers, and the model in use, as the desktop sets them while the service runs.

import { type Loose, record, text } from '../../src/base/loose.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { editSettings, editVariables, partOf } from '../home/editHome.ts';
import { Refusal } from './refusal.ts';

const providerId = /^[a-z\d][\w:-]{0,63}$/i;

function keyVariableOf(home: string, provider: string): string {
  if (!providerId.test(provider)) throw new Refusal(400, 'provider_unknown', `"${provider}" names no provider`);
  const { key_env } = record(record(readAgentHome(home).config.providers)[provider]);
  return text(key_env) || `${provider.toUpperCase().replaceAll(/[^A-Z\d]+/g, '_')}_API_KEY`;
}

function credentialsOf(home: string, provider: string): Loose {
  const { config, variables } = readAgentHome(home);
  const { api_key, base_url } = record(record(config.providers)[provider]);
  const api_key_set = Boolean(variables[keyVariableOf(home, provider)] || api_key);
  return { id: provider, api_key_set, base_url: text(base_url) };
}

/** What isn't given stays. An empty key takes the key away. */
export function setCredentials(home: string, provider: string, { api_key, base_url }: Loose): Loose {
  const key_env = keyVariableOf(home, provider);
  if (typeof api_key === 'string') {
    editVariables(home, api_key ? { set: { [key_env]: api_key } } : { remove: [key_env] });
  }
  editSettings(home, (settings) => {
    const address = typeof base_url === 'string' && base_url.trim() ? { base_url: base_url.trim() } : {};
    const entry = partOf(settings, 'providers', provider);
    // Some people write it there. Only one counts.
    if (typeof api_key === 'string') delete entry.api_key;
    Object.assign(entry, { key_env, ...address });
  });
  return credentialsOf(home, provider);
}

export function deleteCredentials(home: string, provider: string): Loose {
  editVariables(home, { remove: [keyVariableOf(home, provider)] });
  editSettings(home, (settings) => {
    // Some people write it there.
    if (provider in record(settings.providers)) delete partOf(settings, 'providers', provider).api_key;
  });
  return credentialsOf(home, provider);
}

/** What is said of an address holds for no other one. */
const ABOUT_ADDRESS = ['api_key', 'key_env', 'api_mode', 'extra_headers', 'models'];

/** A key never goes with another provider or address than its own. */
export function setActiveModel(home: string, { base_url, name, provider }: Loose): Loose {
  if (!text(name).trim()) throw new Refusal(400, 'model_missing', 'The name of the model is missing');
  editSettings(home, (settings) => {
    const model = partOf(settings, 'model');
    const wanted = text(provider).trim() || text(model.provider);
    const saved = record(record(settings.providers)[wanted]);
    const kept = wanted === model.provider ? text(model.base_url) : '';
    const address = text(base_url).trim() || kept || text(saved.base_url);
    const isElsewhere = wanted !== model.provider || address !== model.base_url;
    if (isElsewhere) for (const entry of ABOUT_ADDRESS) delete model[entry];
    if (isElsewhere || text(name).trim() !== model.default) delete model.context_length;
    Object.assign(model, { default: text(name).trim(), provider: wanted, base_url: address });
  });
  const { default: model, provider: active, base_url: address } = record(readAgentHome(home).config.model);
  return { name: model, provider: active, base_url: address };
}
