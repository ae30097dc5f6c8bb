// The model providers, in one table: their ids, the prefixes that name them in model ids, where their key is kept, their
// public address, how it is spoken to, and their name for people.

import { t } from '../../../base/texts/translate.ts';
import { resolveRelayBaseUrl } from '../../accounts/cloudAddresses.ts';

export type ApiMode = 'chat_completions' | 'anthropic_messages';

export interface Provider {
  /** Lower case. */
  readonly id: string;
  /** Further ids under which settings may know it: they share its key variable and its address. */
  readonly otherIds?: readonly string[];
  /** What may stand before the "/" of a model id; without it, the id alone. */
  readonly prefixes?: readonly string[];
  /** The variable that holds its key; without it, the id in capitals and "_API_KEY". */
  readonly keyVariable?: string;
  /** None: the user gives it. */
  readonly baseUrl?: string;
  /** Without it, "chat_completions". */
  readonly apiMode?: ApiMode;
  readonly label: string;
}

/** The vendor's own channel, which runs on the account's credits. */
export const PLATFORM_CHANNEL_PROVIDER = 'quorvane';

export const PROVIDERS: readonly Provider[] = [
  {
    id: PLATFORM_CHANNEL_PROVIDER,
    prefixes: [PLATFORM_CHANNEL_PROVIDER, 'nuvexta'],
    get baseUrl() {
      return resolveRelayBaseUrl();
    },
    get label() {
      return t('Velmaro');
    },
  },
  {
    id: 'deepseek',
    baseUrl: 'https://api.deepseek.com/v1',
    get label() {
      return t('DeepSeek 官方');
    },
  },
  {
    id: 'anthropic',
    baseUrl: 'https://api.anthropic.com',
    apiMode: 'anthropic_messages',
    label: 'Anthropic Claude',
  },
  { id: 'openai', baseUrl: 'https://api.openai.com/v1', label: 'OpenAI GPT' },
  {
    id: 'gemini',
    otherIds: ['google'],
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
    label: 'Google Gemini',
  },
  { id: 'xai', baseUrl: 'https://api.x.ai/v1', label: 'xAI Grok' },
  {
    id: 'zhipu',
    otherIds: ['zhipuai', 'glm'],
    keyVariable: 'ZHIPUAI_API_KEY',
    baseUrl: 'https://open.bigmodel.cn/api/paas/v4',
    get label() {
      return t('智谱 GLM');
    },
  },
  { id: 'zai', baseUrl: 'https://api.z.ai/api/paas/v4', label: 'Z.ai' },
  {
    id: 'qianwen',
    otherIds: ['qwen', 'dashscope'],
    prefixes: ['qianwen', 'dashscope'],
    keyVariable: 'DASHSCOPE_API_KEY',
    baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    get label() {
      return t('通义千问');
    },
  },
  {
    id: 'siliconflow',
    baseUrl: 'https://api.siliconflow.cn/v1',
    get label() {
      return t('硅基流动');
    },
  },
  {
    id: 'doubao',
    otherIds: ['volcengine'],
    keyVariable: 'VOLCENGINE_API_KEY',
    baseUrl: 'https://ark.cn-beijing.volces.com/api/v3',
    get label() {
      return t('豆包 / 火山方舟');
    },
  },
  {
    id: 'yuanbao',
    otherIds: ['hunyuan'],
    prefixes: ['yuanbao', 'hunyuan'],
    keyVariable: 'HUNYUAN_API_KEY',
    baseUrl: 'https://tokenhub.tencentmaas.com/v1',
    get label() {
      return t('腾讯混元');
    },
  },
  { id: 'moonshot', otherIds: ['kimi'], baseUrl: 'https://api.moonshot.cn/v1', label: 'Moonshot Kimi' },
  { id: 'minimax', baseUrl: 'https://api.minimaxi.com/v1', label: 'MiniMax' },
  { id: 'openrouter', baseUrl: 'https://openrouter.ai/api/v1', label: 'OpenRouter' },
  {
    id: 'custom',
    get label() {
      return t('自定义通道');
    },
  },
  { id: 'ollama', label: 'Ollama' },
  {
    id: 'lan',
    get label() {
      return t('局域网模型');
    },
  },
];

/** What names a provider in settings, files and commands; a channel of the user's own has an id of the other form. */
export const PROVIDER_ID_RE = /^[a-z0-9][a-z0-9_-]{0,63}$/;
export const CUSTOM_LLM_ID_RE = /^custom:[0-9a-f]{8}$/;

export const isCustomLlmId = (id: unknown): id is string => typeof id === 'string' && CUSTOM_LLM_ID_RE.test(id);

const byId = new Map(
  PROVIDERS.flatMap((provider) => [provider.id, ...(provider.otherIds ?? [])].map((id) => [id, provider])),
);

/** Whether a text may name a provider or a custom channel, in any letter case. */
export const isProviderRef = (id: string): boolean =>
  PROVIDER_ID_RE.test(id.toLowerCase()) || CUSTOM_LLM_ID_RE.test(id.toLowerCase());

/** In any letter case, also by one of its other ids. */
export const providerOf = (id: string): Provider | undefined => byId.get(id.toLowerCase());

/** The environment variable that holds the provider's key. */
export function providerToEnvName(id: string): string {
  const { keyVariable, id: known = id } = providerOf(id) ?? {};
  return keyVariable ?? `${known.toUpperCase().replace(/[^A-Z0-9]+/g, '_')}_API_KEY`;
}

/** The provider's public address. */
export const inferDefaultBaseUrl = (id: string): string | undefined => providerOf(id)?.baseUrl;

export const defaultApiMode = (id: string): ApiMode => providerOf(id)?.apiMode ?? 'chat_completions';
