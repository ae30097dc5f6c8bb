// Model ids as people and files write them, "provider/model" or the bare id, taken apart and brought into one form.

import { list, record } from '../../../base/loose.ts';
import { PROVIDERS } from './providers.ts';

/** By provider id: what names the provider before the "/" of a model id. */
export const PROVIDER_PREFIX_ALIASES: ReadonlyMap<string, readonly string[]> = new Map(
  PROVIDERS.map(({ id, prefixes = [id] }) => [id, prefixes]),
);

export const PREFIX_TO_PROVIDER: ReadonlyMap<string, string> = new Map(
  [...PROVIDER_PREFIX_ALIASES].flatMap(([provider, prefixes]) => prefixes.map((prefix) => [prefix, provider])),
);

export interface ModelSelection {
  readonly provider: string;
  readonly model: string;
}

/** Those of a list from outside that name both their provider and their model. */
export const modelsNamedIn = (value: unknown): readonly ModelSelection[] =>
  list(value)
    .map(record)
    .map(({ provider, model }) => ({ provider: trimmed(provider), model: trimmed(model) }))
    .filter(({ provider, model }) => provider !== '' && model !== '');

/** A prefix is only split off when it names the given provider or, without one, any known provider. */
export function resolveModelSelection(
  rawModel: unknown,
  explicitProvider?: unknown,
  fallbackProvider?: unknown,
): ModelSelection {
  const model = trimmed(rawModel);
  const explicit = trimmed(explicitProvider).toLowerCase();
  const fallback = trimmed(fallbackProvider).toLowerCase();
  const { prefix, rest } = split(model);
  const inferred = PREFIX_TO_PROVIDER.get(prefix);
  const isPrefix = explicit ? prefixesOf(explicit).includes(prefix) : inferred !== undefined;
  return isPrefix
    ? { provider: explicit || inferred || fallback, model: rest }
    : { provider: explicit || fallback, model };
}

/** The bare id under which settings keep and compare a provider's model. */
export function canonicalModelId(model: unknown, provider: unknown): string {
  const id = trimmed(model);
  const { prefix, rest } = split(id);
  return prefixesOf(trimmed(provider).toLowerCase()).includes(prefix) ? rest : id;
}

const vendorSegments: ReadonlySet<string> = new Set([
  'openai',
  'anthropic',
  'google',
  'deepseek',
  'zhipu',
  'qwen',
  'moonshotai',
  'x-ai',
  'minimax',
]);

/** The id by which what is known of a model is looked up: lower case, without provider and vendor. */
export function normalizeModelId(model: string, provider: string): string {
  const id = model.trim().toLowerCase();
  const own = split(id);
  const bare = own.prefix !== '' && own.prefix === provider.trim().toLowerCase() ? own.rest : id;
  const vendor = split(bare);
  return vendorSegments.has(vendor.prefix) ? vendor.rest : bare;
}

/** For people, to whom the id of a channel of their own says nothing. */
export const withoutChannel = (model: string): string => model.replace(/^custom:[^/]*\//, '');

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

const prefixesOf = (provider: string): readonly string[] =>
  PROVIDER_PREFIX_ALIASES.get(provider) ?? (provider ? [provider] : []);

/** Around the first "/"; an id that has none, or begins with it, has no prefix. */
function split(id: string): { readonly prefix: string; readonly rest: string } {
  const slash = id.indexOf('/');
  if (slash <= 0) return { prefix: '', rest: id };
  return { prefix: id.slice(0, slash).trim().toLowerCase(), rest: id.slice(slash + 1).trim() };
}
