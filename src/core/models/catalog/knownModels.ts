// What is known of the models themselves: which ones each provider offers, how much they read at once, and how they are
// told to think. The vendor's own list, where it can be fetched, adds to what is offered.

export interface OfferedModel {
  readonly id: string;
  readonly name: string;
}

interface Offer {
  /** Where people get a key. */
  readonly docs: string;
  readonly models: readonly OfferedModel[];
}

const named = (models: Readonly<Record<string, string>>): readonly OfferedModel[] =>
  Object.entries(models).map(([id, name]) => ({ id, name }));

/** By provider id. */
export const OFFERS: Readonly<Record<string, Offer>> = {
  deepseek: {
    docs: 'https://platform.deepseek.com/api_keys',
    models: named({ 'deepseek-chat': 'DeepSeek Chat', 'deepseek-reasoner': 'DeepSeek Reasoner' }),
  },
  anthropic: {
    docs: 'https://console.anthropic.com/settings/keys',
    models: named({
      'claude-sonnet-5-5': 'Claude Sonnet 5.5',
      'claude-opus-4-5': 'Claude Opus 4.5',
      'claude-haiku-4-5': 'Claude Haiku 4.5',
    }),
  },
  openai: {
    docs: 'https://platform.openai.com/api-keys',
    models: named({ 'gpt-5': 'GPT-5', 'gpt-5-mini': 'GPT-5 mini', 'gpt-4.1': 'GPT-4.1' }),
  },
  gemini: {
    docs: 'https://aistudio.google.com/apikey',
    models: named({ 'gemini-2.5-pro': 'Gemini 2.5 Pro', 'gemini-2.5-flash': 'Gemini 2.5 Flash' }),
  },
  xai: {
    docs: 'https://console.x.ai',
    models: named({ 'grok-4': 'Grok 4', 'grok-3-mini': 'Grok 3 mini' }),
  },
  zhipu: {
    docs: 'https://open.bigmodel.cn/usercenter/apikeys',
    models: named({ 'glm-4.6': 'GLM-4.6', 'glm-4.5-air': 'GLM-4.5 Air' }),
  },
  zai: { docs: 'https://z.ai/manage-apikey', models: named({ 'glm-4.6': 'GLM-4.6' }) },
  qianwen: {
    docs: 'https://bailian.console.aliyun.com',
    models: named({ 'qwen3-max': 'Qwen3 Max', 'qwen-plus': 'Qwen Plus', 'qwen-flash': 'Qwen Flash' }),
  },
  siliconflow: {
    docs: 'https://cloud.siliconflow.cn/account/ak',
    models: named({ 'deepseek-ai/DeepSeek-V3.2': 'DeepSeek V3.2', 'Qwen/Qwen3-32B': 'Qwen3 32B' }),
  },
  doubao: {
    docs: 'https://console.volcengine.com/ark',
    models: named({ 'doubao-seed-1-6-250615': 'Doubao Seed 1.6' }),
  },
  yuanbao: {
    docs: 'https://console.cloud.tencent.com/hunyuan',
    models: named({ 'hunyuan-turbos-latest': 'Hunyuan TurboS', 'hunyuan-t1-latest': 'Hunyuan T1' }),
  },
  moonshot: {
    docs: 'https://platform.moonshot.cn/console/api-keys',
    models: named({ 'kimi-k2-0905-preview': 'Kimi K2', 'kimi-k2-thinking': 'Kimi K2 Thinking' }),
  },
  minimax: { docs: 'https://platform.minimaxi.com', models: named({ 'MiniMax-M2': 'MiniMax M2' }) },
  openrouter: { docs: 'https://openrouter.ai/keys', models: [] },
};

/**
 * "effort" takes one of its levels as a word, "switch" thinks or doesn't, where its provider offers the switch, and
 * "always" can't be told.
 */
type Thinking = 'effort' | 'switch' | 'always';

export interface KnownModel {
  readonly contextWindow: number;
  readonly thinking?: Thinking;
  /** For "effort". */
  readonly levels?: readonly string[];
}

const fromLow = ['low', 'medium', 'high'];
const fromOff = ['off', ...fromLow];

/** The first pattern that fits a normalised id holds. */
const known: readonly (readonly [RegExp, KnownModel])[] = [
  [/^claude-(?:3-7|(?:opus|sonnet|haiku)-)/, { contextWindow: 200_000, thinking: 'effort', levels: fromOff }],
  [/^claude-/, { contextWindow: 200_000 }],
  [/^gpt-5(?!.*chat)/, { contextWindow: 400_000, thinking: 'effort', levels: fromLow }],
  [/^o[134](?:-|$)/, { contextWindow: 200_000, thinking: 'effort', levels: fromLow }],
  [/^gpt-4\.1/, { contextWindow: 1_047_576 }],
  [/^gpt-4o/, { contextWindow: 128_000 }],
  [/^gemini-(?:2\.5|[3-9])/, { contextWindow: 1_048_576, thinking: 'effort', levels: fromLow }],
  [/^grok-3-mini/, { contextWindow: 131_072, thinking: 'effort', levels: ['low', 'high'] }],
  [/^grok-4/, { contextWindow: 256_000, thinking: 'always' }],
  [/^(?:deepseek-ai\/)?deepseek-(?:reasoner|r\d)/, { contextWindow: 128_000, thinking: 'always' }],
  [/^(?:deepseek-ai\/)?deepseek-(?:chat|v3\.[1-9]|v[4-9])/, { contextWindow: 128_000, thinking: 'switch' }],
  [/^glm-(?:4\.[5-9]|[5-9])/, { contextWindow: 128_000, thinking: 'switch' }],
  [/^qwen3-max/, { contextWindow: 262_144 }],
  [/^qwen(?:-(?:plus|flash|turbo)|3-\d+b)/, { contextWindow: 131_072, thinking: 'switch' }],
  [/^doubao-seed-/, { contextWindow: 256_000, thinking: 'switch' }],
  [/^kimi-k2-thinking/, { contextWindow: 262_144, thinking: 'always' }],
  [/^kimi-k2/, { contextWindow: 262_144 }],
  [/^minimax-m\d/, { contextWindow: 204_800, thinking: 'always' }],
];

export const knownModel = (normalizedId: string): KnownModel | undefined =>
  known.find(([pattern]) => pattern.test(normalizedId))?.[1];

/** How the providers that offer the switch name it. */
export const THINKING_SWITCHES: Readonly<Record<string, 'thinking' | 'enable_thinking'>> = {
  deepseek: 'thinking',
  zhipu: 'thinking',
  zai: 'thinking',
  doubao: 'thinking',
  qianwen: 'enable_thinking',
  siliconflow: 'enable_thinking',
};
