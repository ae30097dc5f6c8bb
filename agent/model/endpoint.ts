// Where a session's model answers and how to speak to it, from the command line, the agent's settings and the
// environment. A key is only ever used for the address that it was saved for.

import { type Loose, list, number, record, text } from '../../src/base/loose.ts';
import type { ThinkingFormat } from '../contract.ts';
import type { AgentHome } from '../home/agentHome.ts';

const DEFAULT_CONTEXT_TOKENS = 128_000;

export interface Endpoint {
  readonly provider: string;
  readonly model: string;
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly format: 'chat_completions' | 'anthropic_messages' | 'responses';
  readonly headers: Readonly<Record<string, string>>;
  readonly contextTokens: number;
  /** Efforts that the model declares; none: it takes no thinking parameters. */
  readonly efforts: readonly string[];
  readonly thinkingFormat?: ThinkingFormat;
}

export interface WantedModel {
  readonly provider?: string | undefined;
  readonly model?: string | undefined;
  readonly baseUrl?: string | undefined;
  /** Name of the variable that holds the key. */
  readonly keyVariable?: string | undefined;
  /** Entries with headers and declarations for single addresses. */
  readonly customProviders?: readonly unknown[];
}

/** Nothing when no address or no model is known. */
export function endpointFor(wanted: WantedModel, home: AgentHome): Endpoint | undefined {
  const main = record(home.config.model);
  const provider = wanted.provider || text(main.provider);
  const saved = record(record(home.config.providers)[provider]);
  const isMain = !wanted.provider || wanted.provider === main.provider;
  const baseUrl = trimmed(wanted.baseUrl || (isMain && text(main.base_url)) || text(saved.base_url));
  const model = wanted.model || (isMain ? text(main.default) : '');
  if (!baseUrl || !model) return undefined;

  const settings = [...(wanted.customProviders ?? []), main, saved]
    .map(record)
    .filter((entry) => sameAddress(text(entry.base_url), baseUrl));
  const declarations = settings.map((entry) => record(record(entry.models)[model]));
  const declared = declarations.find((entry) => entry.reasoning_efforts);
  const thinkingFormat = text(record(declared?.compat).thinking_format);
  const isMainModel = sameAddress(text(main.base_url), baseUrl) && text(main.default) === model;
  const windows = [isMainModel && main.context_length, ...declarations.map((entry) => entry.context_length)];
  return {
    provider,
    model,
    baseUrl,
    apiKey: keyFor(wanted, settings, home),
    format: formatOf(provider, baseUrl, settings),
    headers: Object.assign({}, ...settings.toReversed().map((entry) => headersOf(entry.extra_headers))),
    contextTokens: windows.map((tokens) => number(tokens)).find((tokens) => tokens > 0) ?? DEFAULT_CONTEXT_TOKENS,
    efforts: list(declared?.reasoning_efforts).map((effort) => text(effort)),
    ...(thinkingFormat && { thinkingFormat: thinkingFormat as ThinkingFormat }),
  };
}

const trimmed = (address: string) => address.trim().replace(/\/+$/, '');
const sameAddress = (one: string, other: string) => trimmed(one).toLowerCase() === trimmed(other).toLowerCase();

function keyFor(wanted: WantedModel, settings: readonly Loose[], home: AgentHome): string {
  const variables = [wanted.keyVariable, ...settings.map((entry) => text(entry.key_env))];
  const fromVariables = variables.map((name) => (name && home.variables[name]) || '');
  return [...fromVariables, ...settings.map((entry) => text(entry.api_key))].find(Boolean) ?? '';
}

function formatOf(provider: string, baseUrl: string, settings: readonly Loose[]): Endpoint['format'] {
  const saved = settings.map((entry) => text(entry.api_mode)).find(Boolean);
  const speaksMessages = provider === 'anthropic' || /\/anthropic(\/v\d+)?$/.test(baseUrl);
  if (saved ? saved === 'anthropic_messages' : speaksMessages) return 'anthropic_messages';
  // OpenAI's newest models take tools in no other form, and all of its models know it.
  return saved === 'responses' || URL.parse(baseUrl)?.host === 'api.openai.com' ? 'responses' : 'chat_completions';
}

const headersOf = (headers: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(record(headers)).map(([name, value]) => [name, String(value)]));
