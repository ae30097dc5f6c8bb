// One streamed call of the Anthropic Messages API, for engines that speak with the model without a program in between.

import { createParser } from 'eventsource-parser';
import { CodedError } from '../../../base/codedError.ts';
import { classifyError } from '../../../base/errors/classify.ts';
import { jsonIn, number, present, record, text } from '../../../base/loose.ts';
import { thinksByItself } from '../../../base/modelHabits.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';
import { usageFromCompletion } from '../../models/calls/usage.ts';
import { chatAddress } from '../../models/catalog/addresses.ts';
import { inferDefaultBaseUrl } from '../../models/catalog/providers.ts';
import { type BrainWire, brainWire } from '../../models/catalog/wire.ts';
import type { ResolvedBrain } from '../../models/settings/brain.ts';
import { humanizeStreamError } from '../errorTexts.ts';

/**
 * Stands in when the brain sets no limit, or a limit of 0.
 */
const MAX_TOKENS = 8192;

export interface MessagesCall {
  readonly brain: Partial<ResolvedBrain>;
  readonly system?: string | undefined;
  /**
   * The service keeps nothing between calls, so the caller passes the earlier messages again each
   * time.
   */
  readonly messages: readonly { readonly role: 'user' | 'assistant'; readonly content: string }[];
  readonly signal: AbortSignal;
}

export interface TokenCounts {
  readonly tokensIn?: number;
  readonly tokensOut?: number;
  readonly cacheReadTokens?: number;
}

/** What a `usage` block counts: its input leaves out what was read from and written to the provider's cache. */
export function tokenCounts(usage: unknown): TokenCounts {
  const { promptTokens, completionTokens, cachedTokens } = usageFromCompletion({ usage }) ?? {};
  return present({ tokensIn: promptTokens, tokensOut: completionTokens, cacheReadTokens: cachedTokens });
}

/**
 * Called while the stream is being read, in the order of its events, so text already told stays
 * told when the call fails later.
 */
export interface MessagesListener {
  onText(text: string): void;
  onTokens(counts: TokenCounts): void;
}

/** Resolves when the model has said everything. Its errors are sentences for people. */
export async function streamMessages(call: MessagesCall, listener: MessagesListener): Promise<void> {
  const response = await ask(call);
  // Two marks, because a reply can be whole before the stream is over: a stop_reason makes it
  // whole, while message_stop also ends the reading. A connection that closes between the two is
  // no failure.
  let isWhole = false;
  let isOver = false;
  let failure: Error | undefined;
  const parser = createParser({
    onEvent({ data }) {
      const event = record(jsonIn(data));
      // Kept instead of thrown, as this runs inside the parser; the loop throws it once the chunk
      // is fed. The first error wins.
      if (event.type === 'error') failure ??= new CodedError('MODEL_ERROR', errorIn(event));
      isOver ||= event.type === 'message_stop';
      isWhole ||= isOver || Boolean(record(event.delta).stop_reason);
      tell(event, listener);
    },
  });
  const decoder = new TextDecoder();
  try {
    for await (const chunk of response.body ?? []) {
      parser.feed(decoder.decode(chunk, { stream: true }));
      if (failure) throw failure;
      // Some services leave the connection open.
      if (isOver) return;
    }
  } catch (error) {
    // The failure thrown in the loop passes through this catch too and must keep its own code;
    // anything else, a stop included, becomes MODEL_UNREACHABLE.
    throw failure ?? unreachable(error);
  }
  // A stream can end quietly in the middle of a reply. Without this check the part that came would
  // pass for the whole.
  if (!isWhole) throw unreachable(new Error('terminated'));
}

function tell(event: Readonly<Record<string, unknown>>, listener: MessagesListener): void {
  const { type, delta, message, usage } = event;
  if (type === 'content_block_delta') {
    const { type: kind, text: said } = record(delta);
    // Other kinds of delta, such as thinking or the input of a tool, are not part of the reply.
    if (kind === 'text_delta' && text(said)) listener.onText(text(said));
  }
  if (type === 'message_start') {
    const { tokensIn, cacheReadTokens } = tokenCounts(record(message).usage);
    // The output count is left out here, since at the start it says little; message_delta brings
    // it.
    if (tokensIn !== undefined) listener.onTokens({ tokensIn, ...(cacheReadTokens && { cacheReadTokens }) });
  }
  if (type === 'message_delta') {
    // This is a running total, not an increase: a listener has to replace its earlier count, not
    // add to it.
    const { output_tokens: tokensOut } = record(usage);
    if (tokensOut !== undefined) listener.onTokens({ tokensOut: number(tokensOut) });
  }
}

/**
 * An event with an empty `error` and no `message` still gives a sentence, the general one.
 */
const errorIn = ({ error, message }: Readonly<Record<string, unknown>>): string =>
  text(record(error).message) || text(message) || t('Claude 流式响应返回错误');

/** Fails for a brain that can't be spoken to in this form, whoever does it. */
export function requireAnthropic({ provider = 'anthropic', apiKey = '' }: Partial<ResolvedBrain>): BrainWire {
  // The provider is checked before the key, so that nobody is asked for a key to a model that this
  // engine can't use anyway.
  const wire = brainWire({ provider, apiKey });
  if (!wire.isAnthropic) {
    const message = t(
      '这个引擎只能用 Anthropic 的模型。请在「设置 → AI 模型」换一个模型，或在「设置 → 引擎」换一个引擎',
    );
    throw new CodedError('MODEL_UNSUITABLE', message);
  }
  // A key of nothing but spaces counts as none.
  if (!apiKey.trim()) {
    throw new CodedError('NO_API_KEY', t('还没有 Anthropic 的 API Key，请在「设置 → AI 模型」里填写'));
  }
  return wire;
}

async function ask({ brain, system, messages, signal }: MessagesCall): Promise<Response> {
  const { provider = 'anthropic', model = '', maxTokens, temperature, extraHeaders } = brain;
  // Stands outside the catch below, so its errors keep their codes, and an unfit brain fails
  // before any request is made.
  const wire = requireAnthropic(brain);
  // The brain's extra headers come last and replace those of the same name. A temperature of 0 is
  // sent, because just undefined counts as absent; models that think by themselves get none.
  const response = await systemFetch(chatAddress(brain.baseUrl || inferDefaultBaseUrl(provider) || '', provider), {
    method: 'POST',
    headers: { ...wire.headers, ...extraHeaders },
    body: JSON.stringify({
      model,
      max_tokens: maxTokens || MAX_TOKENS,
      stream: true,
      ...(system && { system }),
      ...(temperature !== undefined && !thinksByItself(model) && { temperature }),
      messages,
    }),
    // A key must not follow to another address.
    redirect: 'manual',
    signal,
  }).catch((error) => {
    throw unreachable(error);
  });
  if (response.ok) return response;
  // If the body can't be read, the status alone still makes a useful message, so this failure is
  // dropped.
  const body = await response.text().catch(() => '');
  // A 401 whose record says 'invalid x-api-key' becomes 'HTTP 401: invalid x-api-key'. A body
  // without such a message, like the page of a proxy, is cut to 300 characters.
  const detail = text(record(record(jsonIn(body)).error).message) || body.slice(0, 300);
  throw new CodedError('MODEL_REFUSED', humanizeStreamError(`HTTP ${response.status}: ${detail}`));
}

const unreachable = (error: unknown) =>
  new CodedError('MODEL_UNREACHABLE', humanizeClaudeFetchError(error), { cause: error });

/** What people read when a model service could not be reached; never the failure itself. */
export const humanizeClaudeFetchError = (error: unknown): string =>
  classifyError(error).kind === 'network'
    ? t('连接模型服务失败，请检查网络连接或代理设置后重试')
    : t('连接模型服务失败，请稍后重试');
