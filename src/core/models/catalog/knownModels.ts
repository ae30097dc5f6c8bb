// What is known of the models themselves: which ones each provider offers, how much they read at once, and how they are
// told to think. The vendor's own list, where it can be fetched, adds to what is offered.

export interface OfferedModel {
  /**
   * Spelled as the provider spells it, capitals included: "MiniMax-M2.7" has to be normalised
   * before knownModel can find it. An offered id needn't be known there; "hy4" fits no pattern.
   */
  readonly id: string;
  /**
   * A label for people; lookups go by the id.
   */
  readonly name: string;
}

interface Offer {
  /** Where people get a key. */
  readonly docs: string;
  /**
   * May be empty, as for siliconflow and openrouter, so code that takes a first model from here
   * must allow for none.
   */
  readonly models: readonly OfferedModel[];
}

/**
 * Turns { hy4: 'Hunyuan 4' } into [{ id: 'hy4', name: 'Hunyuan 4' }]. The models keep the order in
 * which they are written, because none of the ids is a plain whole number; JavaScript would move
 * such keys to the front.
 */
const named = (models: Readonly<Record<string, string>>): readonly OfferedModel[] =>
  Object.entries(models).map(([id, name]) => ({ id, name }));

/** By provider id. */
export const OFFERS: Readonly<Record<string, Offer>> = {
  deepseek: {
    docs: 'https://platform.deepseek.com/api_keys',
    models: named({ 'deepseek-flash': 'DeepSeek Flash', 'deepseek-v4-pro': 'DeepSeek V4 Pro' }),
  },
  anthropic: {
    docs: 'https://console.anthropic.com/settings/keys',
    models: named({
      'claude-sonnet-5-6': 'Claude Sonnet 5.6',
      'claude-opus-5-6': 'Claude Opus 5.6',
      'claude-haiku-5-5': 'Claude Haiku 5.5',
    }),
  },
  openai: {
    docs: 'https://platform.openai.com/api-keys',
    models: named({ 'gpt-6.2-sol': 'GPT-6.2 Sol', 'gpt-6.1-terra': 'GPT-6.1 Terra', 'gpt-6-luna': 'GPT-6 Luna' }),
  },
  gemini: {
    docs: 'https://aistudio.google.com/apikey',
    models: named({ 'gemini-3.8-flash': 'Gemini 3.8 Flash', 'gemini-3.5-flash-lite': 'Gemini 3.5 Flash-Lite' }),
  },
  xai: { docs: 'https://console.x.ai', models: named({ 'grok-4.5': 'Grok 4.5' }) },
  zhipu: {
    docs: 'https://open.bigmodel.cn/usercenter/apikeys',
    models: named({ 'glm-5.4': 'GLM-5.4', 'glm-5.3-flash': 'GLM-5.3 Flash' }),
  },
  zai: {
    docs: 'https://z.ai/manage-apikey',
    models: named({ 'glm-5.4': 'GLM-5.4', 'glm-5.3-flash': 'GLM-5.3 Flash' }),
  },
  qianwen: {
    docs: 'https://bailian.console.aliyun.com',
    models: named({ 'qwen3.8-max': 'Qwen3.8 Max', 'qwen3.7-max': 'Qwen3.7 Max' }),
  },
  siliconflow: { docs: 'https://cloud.siliconflow.cn/account/ak', models: [] },
  doubao: {
    docs: 'https://console.volcengine.com/ark',
    models: named({
      'doubao-seed-2-1-pro-260628': 'Doubao Seed 2.1 Pro',
      'doubao-seed-2-1-turbo-260628': 'Doubao Seed 2.1 Turbo',
    }),
  },
  yuanbao: {
    docs: 'https://console.cloud.tencent.com/hunyuan',
    models: named({ hy4: 'Hunyuan 4', 'hy4-flash': 'Hunyuan 4 Flash' }),
  },
  moonshot: {
    docs: 'https://platform.moonshot.cn/console/api-keys',
    models: named({ 'kimi-k3.1-pro': 'Kimi K3.1 Pro', 'kimi-k3': 'Kimi K3' }),
  },
  minimax: { docs: 'https://platform.minimaxi.com', models: named({ 'MiniMax-M2.7': 'MiniMax M2.7' }) },
  openrouter: { docs: 'https://openrouter.ai/keys', models: [] },
};

/**
 * "effort" takes one of its levels as a word, "switch" thinks or doesn't, where its provider offers the switch, and
 * "always" can't be told.
 */
type Thinking = 'effort' | 'switch' | 'always';

/**
 * What one row of the table below says of all the models that its pattern fits. A row is shared by
 * every lookup that ends at it, so the object must not be changed by whoever receives it.
 */
export interface KnownModel {
  /**
   * In tokens, and the one fact that each row must give.
   */
  readonly contextWindow: number;
  /**
   * Left out where the table says nothing about thinking, as for gpt-4o, which differs from
   * "always". For a "switch" the provider matters as well: THINKING_SWITCHES has a field name for
   * qianwen but none for openrouter, though both may serve the same model.
   */
  readonly thinking?: Thinking;
  /** Of "effort", and of a "switch" that also takes an effort. */
  readonly levels?: readonly string[];
}

/**
 * From weakest to strongest, without "off", for models whose thinking can be lowered but not
 * turned off by a level. Several rows hold this same array, so a change to it reaches the GPT,
 * o-series, Gemini and Grok rows at once.
 */
const fromLow = ['low', 'medium', 'high'];
/**
 * A new array with "off" in front, used by the Claude rows; a level added to fromLow turns up here
 * too. DeepSeek's row has its own list because it lacks "medium".
 */
const fromOff = ['off', ...fromLow];

/** The first pattern that fits a normalised id holds. */
const known: readonly (readonly [RegExp, KnownModel])[] = [
  [/^claude-[a-z]+-(?:4[-.][7-9]|[5-9])/, { contextWindow: 1_000_000, thinking: 'effort', levels: fromOff }],
  [/^claude-(?:3-7|(?:opus|sonnet|haiku)-)/, { contextWindow: 200_000, thinking: 'effort', levels: fromOff }],
  [/^claude-/, { contextWindow: 200_000 }],
  [/^gpt-[6-9]/, { contextWindow: 922_000, thinking: 'effort', levels: fromLow }],
  [/^gpt-5(?!.*chat)/, { contextWindow: 400_000, thinking: 'effort', levels: fromLow }],
  [/^o[134](?:-|$)/, { contextWindow: 200_000, thinking: 'effort', levels: fromLow }],
  [/^gpt-4\.1/, { contextWindow: 1_047_576 }],
  [/^gpt-4o/, { contextWindow: 128_000 }],
  [/^gemini-(?:2\.5|[3-9])/, { contextWindow: 1_048_576, thinking: 'effort', levels: fromLow }],
  [/^grok-(?:4\.[5-9]|[5-9])/, { contextWindow: 500_000, thinking: 'effort', levels: fromLow }],
  [/^grok-4/, { contextWindow: 256_000, thinking: 'always' }],
  [
    /^(?:deepseek-ai\/)?deepseek-(?:flash|v[4-9])/,
    { contextWindow: 1_000_000, thinking: 'switch', levels: ['off', 'low', 'high'] },
  ],
  [/^(?:deepseek-ai\/)?deepseek-(?:reasoner|r\d)/, { contextWindow: 128_000, thinking: 'always' }],
  [/^(?:deepseek-ai\/)?deepseek-(?:chat|v3\.[1-9])/, { contextWindow: 128_000, thinking: 'switch' }],
  [/^glm-5\.[2-9]/, { contextWindow: 1_000_000, thinking: 'switch' }],
  [/^glm-(?:4\.[5-9]|[5-9])/, { contextWindow: 128_000, thinking: 'switch' }],
  [/^qwen3\.[8-9]-max/, { contextWindow: 1_000_000, thinking: 'switch' }],
  [/^qwen3(?:\.\d)?-max/, { contextWindow: 262_144 }],
  [/^qwen(?:-(?:plus|flash|turbo)|3-\d+b)/, { contextWindow: 131_072, thinking: 'switch' }],
  [/^doubao-seed-/, { contextWindow: 256_000, thinking: 'switch' }],
  [/^kimi-k[3-9]/, { contextWindow: 1_000_000, thinking: 'always' }],
  [/^kimi-k2-thinking/, { contextWindow: 262_144, thinking: 'always' }],
  [/^kimi-k2/, { contextWindow: 262_144 }],
  [/^minimax-m\d/, { contextWindow: 204_800, thinking: 'always' }],
];

/**
 * Expects the result of normalizeModelId, as the patterns are lower case and anchored at the
 * start. Narrow rows must stand before wide ones: grok-4.5 gets 500,000 from its own row, but
 * would get 256,000 if /^grok-4/ came first. Likewise claude-opus-5-6 ends at the first row with
 * 1,000,000, while claude-opus-4-1 falls through to the second with 200,000. An id that fits
 * nothing, such as gpt-5-chat, gives undefined. The patterns must stay without the g flag, with
 * which test() would remember its position between calls.
 */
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
