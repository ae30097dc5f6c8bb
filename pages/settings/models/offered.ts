// The models that people can choose at a provider or at an endpoint of their own.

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
  return (
    usual.find(({ provider }) => chosen.every((one) => one.provider !== provider)) ??
    [...usual, ...known].find(isNew) ??
    usual[0] ?? { provider: '', model: '' }
  );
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
