// Single answers of the runtime service. When the agent's own model is a custom channel that the service doesn't reach,
// the question goes straight to that channel.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { readQuorvaneModelConfig } from '../agentHome/modelBlock.ts';
import { directCompletion, type Message, openAiReply } from '../calls/directCompletion.ts';
import { type OnUsage, reportUsage, usageFromCompletion } from '../calls/usage.ts';
import { failure, type RuntimeConnection } from './connection.ts';
import type { RuntimeProviders } from './providers.ts';

export interface TextCompletion {
  readonly messages: readonly Message[];
  /** Without one, or as "default", the agent's own. */
  readonly provider?: string;
  readonly model?: string;
  readonly temperature?: number;
  readonly jsonObject?: boolean;
  /**
   * Zero or nothing sends no limit to the service; a fraction is rounded down.
   */
  readonly maxTokens?: number;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
  /**
   * Called as well when the custom channel answers directly, then with the model's name from the
   * options or the settings.
   */
  readonly onUsage?: OnUsage;
}

/**
 * Has no provider to choose: a picture goes to the agent's own.
 */
export interface VisionCompletion {
  readonly imageDataUrl: string;
  readonly prompt: string;
  readonly maxTokens?: number;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
}

/**
 * Both counts are 0 when the service reports no usage.
 */
export interface VisionReply {
  readonly text: string;
  readonly tokensIn: number;
  readonly tokensOut: number;
  /** Empty when the service doesn't name it. */
  readonly model: string;
}

export interface CompletionNeeds {
  readonly connection: RuntimeConnection;
  readonly providers: RuntimeProviders;
  readonly agentHome: () => string;
  readonly log: Log;
}

const PATH = '/v1/chat/completions';
const DEFAULT_TIMEOUT_MS = 60_000;
const LOG_SOURCE = 'yelvo-api:custom-direct';
/** The service couldn't reach the model. */
const unreachable: readonly unknown[] = [404, 502, 503];

/**
 * Asks the service, with the custom channel as the other way. If the service would confuse that
 * channel with another, the channel is asked first and its silence is final; otherwise it is asked
 * after the service failed to reach the model. Without a usable channel the service's answer or
 * error stands.
 */
export async function completeText(needs: CompletionNeeds, options: TextCompletion): Promise<string> {
  // Comes first so that a service that isn't ready fails the call before anything is looked up or
  // sent, the direct way included.
  const client = needs.connection.client();
  const explicit = options.provider === 'default' ? undefined : options.provider;
  const provider = explicit || (await needs.providers.activeId());
  if (!explicit && (await needs.providers.active()).isShadowed) {
    const channel = customChannel(needs);
    if (channel) {
      const reply = await askChannel(needs, channel, options);
      if (reply) return reply;
      // askChannel turns an abort into "no answer" too. A caller who aborted should get the abort,
      // not a 502.
      options.signal?.throwIfAborted();
      throw failure('502', 'default model endpoint did not answer', 502);
    }
  }
  const { messages, model, temperature, jsonObject, maxTokens = 0, signal, onUsage } = options;
  // Spreading false, an empty string or undefined adds no key, so unset options don't appear in
  // the body. temperature stays as a key even when undefined.
  const body = {
    provider,
    messages,
    stream: false,
    ...(model && { model }),
    temperature,
    ...(jsonObject && { response_format: { type: 'json_object' } }),
    ...(maxTokens > 0 && { max_tokens: Math.floor(maxTokens) }),
  };
  try {
    const response = await client.post(PATH, body, options.timeoutMs || DEFAULT_TIMEOUT_MS, undefined, signal);
    reportUsage(onUsage, response);
    return openAiReply(response);
  } catch (error) {
    // A provider named by the caller, other than "custom", must not be replaced by the agent's
    // channel. For the rest, the status decides: 503 leads on to the channel, 400 doesn't.
    const mayHelp = (!explicit || explicit === 'custom') && unreachable.includes(record(error).status);
    const channel = mayHelp && !signal?.aborted ? customChannel(needs) : undefined;
    const reply = channel && (await askChannel(needs, channel, options));
    if (reply) return reply;
    // The service's error is kept even when the channel was tried in vain; that second failure is
    // in the log.
    throw error;
  }
}

interface CustomChannel {
  readonly provider: 'custom';
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
}

/** The agent's own model, when it is a custom channel that can be asked directly. */
function customChannel({ agentHome, log }: CompletionNeeds): CustomChannel | undefined {
  // The home and its settings are read at each call, so a changed channel counts from the next
  // question on. An empty home means no channel.
  const home = agentHome();
  const model = home ? readQuorvaneModelConfig(home) : undefined;
  if (model?.provider !== 'custom') return undefined;
  // A missing mode counts as chat_completions, the one kind that is asked directly. A missing
  // model name doesn't rule the channel out, as the options may name one.
  const { baseUrl, apiKey, apiMode = 'chat_completions', default: name = '' } = model;
  if (baseUrl && apiKey && apiMode === 'chat_completions') return { provider: 'custom', baseUrl, apiKey, model: name };
  // Logs whether address and key are there, not what they are.
  log.warn(LOG_SOURCE, '自定义通道不能直连', { hasAddress: Boolean(baseUrl), hasKey: Boolean(apiKey), apiMode });
  return undefined;
}

/** Nothing when the channel doesn't answer; the log says why. */
async function askChannel(
  { log }: CompletionNeeds,
  channel: CustomChannel,
  options: TextCompletion,
): Promise<string | undefined> {
  const model = options.model || channel.model;
  const { jsonObject = false, timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  // Its price goes by the name in the settings.
  const onUsage: OnUsage = (usage) => options.onUsage?.({ ...usage, model });
  try {
    // The later keys win over those in options: the chosen model, a timeout even if none was
    // given, and the callback that puts the model's name into the usage.
    const reply = await directCompletion(channel, { ...options, model, timeoutMs, onUsage });
    log.info(LOG_SOURCE, '自定义通道直连成功', { model, jsonObject, length: reply.length });
    return reply;
  } catch (error) {
    log.warn(LOG_SOURCE, '自定义通道直连失败', { address: channel.baseUrl, model, message: messageOf(error) });
    return undefined;
  }
}

/**
 * Goes through the service alone. Its errors reach the caller as they are, without a try at the
 * custom channel.
 */
export async function completeVision(needs: CompletionNeeds, options: VisionCompletion): Promise<VisionReply> {
  const { imageDataUrl, prompt, maxTokens = 0, timeoutMs, signal } = options;
  const client = needs.connection.client();
  const content = [
    { type: 'text', text: prompt },
    { type: 'image_url', image_url: { url: imageDataUrl } },
  ];
  const body = {
    provider: await needs.providers.activeId(),
    messages: [{ role: 'user', content }],
    stream: false,
    ...(maxTokens > 0 && { max_tokens: Math.floor(maxTokens) }),
  };
  // The undefined fills the place of skipKeys, so that the signal lands in the fifth.
  const response = await client.post(PATH, body, timeoutMs || DEFAULT_TIMEOUT_MS, undefined, signal);
  const { promptTokens = 0, completionTokens = 0, model = '' } = usageFromCompletion(response) ?? {};
  return { text: openAiReply(response), tokensIn: promptTokens, tokensOut: completionTokens, model };
}
