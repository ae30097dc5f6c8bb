// The models that people can choose at a provider or at an endpoint of their own.

import { t } from '../../../src/base/texts/translate.ts';
import type { ModelCatalog } from '../../../src/bridge/requests/modelCatalog.ts';
import type { ModelOfProvider } from '../../../src/bridge/requests/models.ts';
import { type ProviderConfig, type ProviderSettings, quorvane } from '../../bridge.ts';

export const isOwnChannel = (provider: string): boolean => provider.startsWith('custom:');

/** "custom:" and 8 hexadecimal digits. */
export const newChannelId = (): string =>
  `custom:${Array.from(crypto.getRandomValues(new Uint8Array(4)), (byte) => byte.toString(16).padStart(2, '0')).join('')}`;

type Providers = ProviderConfig['providers'];

/** "custom" stands for the default one among the user's own channels, which has its own row. */
export const usableProviders = (providers: Providers) =>
  Object.entries(providers).filter(([id, { configured }]) => configured && id !== 'custom');

export function usualModelAt(providers: Providers, provider: string): ModelOfProvider {
  const { model, models = [] } = providers[provider] ?? {};
  return { provider, model: model || (models[0] ?? '') };
}

/** One that `chosen` doesn't have yet, of another provider if there is one. */
export function nextModel(providers: Providers, chosen: readonly ModelOfProvider[]): ModelOfProvider {
  const usable = usableProviders(providers);
  const usual = usable.map(([id]) => usualModelAt(providers, id));
  const known = usable.flatMap(([provider, { models }]) => models.map((model) => ({ provider, model })));
  const isNew = ({ provider, model }: ModelOfProvider) =>
    chosen.every((one) => one.provider !== provider || one.model !== model);
  // Of some providers nobody knows the models: there a person has to write the name.
  const named = usual.filter(({ model }) => model !== '');
  return (
    named.find(({ provider }) => chosen.every((one) => one.provider !== provider)) ??
    [...named, ...known, ...usual].find(isNew) ??
    usual[0] ?? { provider: '', model: '' }
  );
}

/** A model that is named as "provider/model", for people. */
export function nameOfModel(providers: Providers, named: string): string {
  const [provider = ''] = named.split('/', 1);
  const model = named.slice(provider.length + 1);
  const { name } = providers[provider] ?? {};
  if (name) return `${model} · ${name}`;
  return isOwnChannel(provider) ? t('{model}（通道已删除）', { model }) : named;
}

let catalog: Promise<ModelCatalog | null> | undefined;

/** What the vendor recommends there, then the endpoint's own list. Blank fields are taken from what is stored. */
export async function modelsAt(endpoint: Omit<ProviderSettings, 'model'>): Promise<readonly string[]> {
  catalog ??= quorvane.modelCatalogGet().catch(() => null);
  const [recommended, offered] = await Promise.all([
    catalog,
    quorvane.modelsFetchRemote(endpoint).catch((): readonly string[] => []),
  ]);
  const ofProvider = recommended?.providers[endpoint.provider]?.models ?? [];
  const ids = ofProvider.filter(({ kinds }) => kinds.includes('chat')).map(({ id }) => id);
  return [...new Set([...ids, ...offered])];
}
