// The model that the agent itself talks with, in the `model` section of its settings. Only the application's own entries
// change there; what the user adds stays.

import { number, record, text } from '../../../base/loose.ts';
import {
  detectEol,
  isSettings,
  patchAgentConfigText,
  type Settings,
  yamlProblem,
} from '../../../base/settingsText/yamlText.ts';
import { isSameEndpoint } from '../catalog/addresses.ts';
import { type ApiMode, providerToEnvName } from '../catalog/providers.ts';
import { CUSTOM_CHANNEL_USER_AGENT, capabilitiesOf, reasoningDeclaration } from '../catalog/registry.ts';
import type { RuntimeModel } from '../settings/brain.ts';
import { readQuorvaneConfigDocument, sectionOf, updateAgentConfig, updateAgentConfigText } from './configFile.ts';

export interface AgentModel {
  readonly defaultName: string;
  readonly provider: string;
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly apiMode?: ApiMode;
  /** In tokens; without it, what is known of the model. */
  readonly contextLength?: number;
  readonly extraHeaders?: Readonly<Record<string, string>>;
  /** Further models that are used at this address. */
  readonly otherModels?: readonly string[];
}

/** True when it wrote. The model that sums up long conversations follows, unless the user chose another one for it. */
export const upsertQuorvaneConfigModelDict = (home: string, model: AgentModel): boolean =>
  updateAgentConfigText(home, (text) =>
    patchAgentConfigText(withModelSection(text), (settings) => {
      // Some people write only the model's name.
      const section = isSettings(settings.model) ? settings.model : {};
      settings.model = { ...section, ...entriesFor(model, section) };
      followAuxCompression(settings, model.defaultName);
    }),
  );

/** A new section stands on top, where people look for it, unless the file is written in a way that has no lines for it. */
function withModelSection(text: string): string {
  const [head = ''] = /^\uFEFF?(?:(?:[\s\S]*\n)?---[^\n]*\n)?/.exec(text) ?? [];
  const withSection = `${head}model:${detectEol(text)}${text.slice(head.length)}`;
  return yamlProblem(withSection) ? text : withSection;
}

function entriesFor(model: AgentModel, present: Settings): Settings {
  const { defaultName, provider, baseUrl, apiKey, apiMode = 'chat_completions' } = model;
  // What was added for this address still holds.
  const kept = isSameEndpoint(text(present.base_url), baseUrl) ? present : {};
  const keptLength = kept.default === defaultName ? kept.context_length : undefined;
  const declarations = apiMode === 'chat_completions' ? reasoningOf(model) : {};
  return {
    default: defaultName,
    provider,
    base_url: baseUrl,
    api_key: apiKey,
    api_mode: apiMode,
    context_length: resolveConfigContextLength(model) ?? keptLength,
    extra_headers: filledOnly({ ...headersWorthKeeping(kept.extra_headers), ...model.extraHeaders }),
    models: filledOnly({ ...record(kept.models), ...declarations }),
  };
}

const filledOnly = (entries: Settings) => (Object.keys(entries).length > 0 ? entries : undefined);

export function resolveConfigContextLength(model: AgentModel): number | undefined {
  const given = Math.floor(number(model.contextLength));
  if (given > 0) return given;
  const { contextWindow, source } = capabilitiesOf(model.defaultName, model.provider);
  return source === 'catalog' && contextWindow > 0 ? contextWindow : undefined;
}

/** How each model is told to think, of those that can be told. */
function reasoningOf({ defaultName, baseUrl, otherModels = [] }: AgentModel): Settings {
  const ids = new Map<string, string>();
  for (const id of [defaultName, ...otherModels].map((name) => name.trim()).filter(Boolean)) {
    if (!ids.has(id.toLowerCase())) ids.set(id.toLowerCase(), id);
  }
  const declared = [...ids.values()].map((id) => [id, reasoningDeclaration(id, baseUrl)] as const);
  return Object.fromEntries(declared.filter(([, declaration]) => declaration));
}

/** Without the header that the application adds where a channel needs it. */
function headersWorthKeeping(headers: unknown): Settings {
  const entries = Object.entries(record(headers)).filter(
    ([name, value]) =>
      name && value !== CUSTOM_CHANNEL_USER_AGENT && ['string', 'number', 'boolean'].includes(typeof value),
  );
  return Object.fromEntries(entries);
}

function followAuxCompression({ auxiliary }: Settings, mainModel: string): void {
  if (!isSettings(auxiliary)) return;
  const { compression } = auxiliary;
  if (compression === undefined || compression === null) auxiliary.compression = { provider: 'main', model: mainModel };
  else if (isSettings(compression) && text(compression.provider).trim() === 'main') compression.model = mainModel;
}

/** Also where there was none yet, the model that sums up long conversations becomes the main one. */
export const upsertQuorvaneConfigAuxiliaryDict = (
  home: string,
  { compressionModel }: { readonly compressionModel: string },
): boolean =>
  updateAgentConfig(home, (settings) => {
    sectionOf(settings, 'auxiliary');
    followAuxCompression(settings, compressionModel);
  });

export interface AgentModelBlock extends RuntimeModel {
  readonly apiMode?: string;
}

/** Nothing while the agent has no model, or when its settings can't be read. */
export function readQuorvaneModelConfig(home: string): AgentModelBlock | undefined {
  const { model } = readQuorvaneConfigDocument(home) ?? {};
  if (model === undefined) return undefined;
  const stored = record(model);
  const entry = (name: string) => text(stored[name]) || undefined;
  return {
    default: entry('default'),
    provider: entry('provider'),
    baseUrl: entry('base_url'),
    apiKey: entry('api_key'),
    apiMode: entry('api_mode'),
  };
}

/** True when there was a whole model whose key is gone now. */
export const clearQuorvaneModelApiKey = (home: string): boolean =>
  updateAgentConfig(home, ({ model }) => {
    if (!isSettings(model)) return;
    if (['default', 'provider', 'base_url', 'api_key'].every((name) => text(model[name]))) model.api_key = '';
  });

/** Removes the provider's key wherever the user wrote it into the list of providers. */
export const clearQuorvaneProviderApiKey = (home: string, provider: string): boolean =>
  updateAgentConfig(home, ({ providers }) => {
    const variable = providerToEnvName(provider);
    for (const [id, entry] of Object.entries(record(providers))) {
      if (isSettings(entry) && (providerToEnvName(id) === variable || entry.key_env === variable)) delete entry.api_key;
    }
  });
