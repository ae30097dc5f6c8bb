// One answer straight from a provider's endpoint, with the user's own key: no service and no agent in between.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { jsonIn, type Loose, list, record, text } from '../../../base/loose.ts';
import { isReasoningOnly, thinksByItself } from '../../../base/modelHabits.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { chatAddress } from '../catalog/addresses.ts';
import { withMaskedSecret } from '../catalog/maskedSecret.ts';
import { brainWire } from '../catalog/wire.ts';
import type { ProviderCredential } from '../settings/credentials.ts';
import { type OnUsage, reportUsage } from './usage.ts';

export interface Message {
  readonly role: 'system' | 'user' | 'assistant';
  readonly content: string;
}

/**
 * Serves both wire formats. `directCompletion` picks the format from the credential, not from
 * anything in here.
 */
export interface CompletionRequest {
  readonly model: string;
  readonly messages: readonly Message[];
  readonly temperature?: number;
  readonly maxTokens?: number;
  /**
   * Has an effect only in `openAiBody`; the Anthropic body has no such field.
   */
  readonly jsonObject?: boolean;
  /**
   * Covers the whole exchange, including the reading of the body.
   */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal;
  readonly onUsage?: OnUsage;
}

/**
 * For Anthropic, whose API requires `max_tokens`. A limit of 0 gets this too, while `openAiBody`
 * then sends no limit.
 */
const DEFAULT_MAX_TOKENS = 4096;
const MAX_BODY_IN_DETAIL = 300;
const MAX_BODY_IN_MESSAGE = 200;

export class DirectCompletionError extends Error {
  /** 0 for a response that isn't JSON. */
  readonly status: number;
  /** What the provider says about it. */
  readonly detail: string;

  constructor(message: string, status: number, detail: string) {
    super(message);
    this.name = 'DirectCompletionError';
    this.status = status;
    this.detail = detail;
  }
}

/** Fails with an "AbortError" when the time is up or the caller's signal fires. The text may be empty. */
export async function directCompletion(
  credential: Pick<ProviderCredential, 'provider' | 'baseUrl' | 'apiKey'>,
  request: CompletionRequest,
): Promise<string> {
  // Header style and body format come from the same check, so they can't disagree. The reply is
  // read by the same flag further down.
  const { isAnthropic, headers } = brainWire(credential);
  const { status, body } = await post(
    chatAddress(credential.baseUrl, credential.provider),
    headers,
    isAnthropic ? anthropicBody(request) : openAiBody(request),
    request,
  );
  // Masked before it is parsed or shortened, since the detail and the excerpt in the message both
  // come from this text. A key cut in half by a slice would no longer be found.
  const raw = status >= 400 ? withMaskedSecret(body, credential.apiKey) : body;
  const response = jsonIn(raw);
  // Prefers the message inside the JSON. Without one, the start of the raw body has to do.
  const detail = messageOf(response) || raw.slice(0, MAX_BODY_IN_DETAIL);
  // A redirect passes this check, since `post` returns it as it came. If its body isn't JSON, the
  // next check stops it.
  if (status >= 400) {
    throw new DirectCompletionError(`HTTP ${status}: ${raw.slice(0, MAX_BODY_IN_MESSAGE)}`, status, detail);
  }
  if (response === undefined) throw new DirectCompletionError(`HTTP ${status}: not JSON`, 0, detail);
  // Comes before the reply is read, so an empty answer is reported as well: its tokens were used
  // all the same.
  reportUsage(request.onUsage, response);
  return isAnthropic ? anthropicReply(response) : openAiReply(response);
}

async function post(
  url: string,
  headers: Readonly<Record<string, string>>,
  body: Loose,
  { timeoutMs, signal }: CompletionRequest,
): Promise<{ readonly status: number; readonly body: string }> {
  // A controller of its own lets the time limit and the caller's signal end the same request,
  // whichever comes first.
  const timeUp = new AbortController();
  const timer = setTimeout(() => timeUp.abort(), timeoutMs);
  try {
    const answer = await systemFetch(url, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
      // A key must not follow to another address.
      redirect: 'manual',
      signal: signal ? AbortSignal.any([signal, timeUp.signal]) : timeUp.signal,
    });
    // The body is awaited inside the `try`. Returned unawaited, it would be read after `finally`
    // had cleared the timer, and a provider that stalls halfway could hold the call for good.
    return { status: answer.status, body: await answer.text() };
  } finally {
    clearTimeout(timer);
  }
}

/** System texts have a place of their own here; among the messages they are refused. */
function anthropicBody({ model, messages, temperature, maxTokens }: CompletionRequest): Loose {
  // Several system texts become one, in their order, with a blank line between them.
  const system = messages.filter(({ role }) => role === 'system').map(({ content }) => content);
  return {
    model,
    ...(!thinksByItself(model) && { temperature }),
    max_tokens: maxTokens || DEFAULT_MAX_TOKENS,
    ...(system.length > 0 && { system: system.join('\n\n') }),
    messages: messages.filter(({ role }) => role !== 'system'),
  };
}

/**
 * Models that only reason get no `temperature`, and their limit goes by the name
 * `max_completion_tokens`. An undefined `temperature` vanishes in `JSON.stringify`, so other
 * models then use the provider's default.
 */
function openAiBody({ model, messages, temperature, maxTokens, jsonObject }: CompletionRequest): Loose {
  const isPicky = isReasoningOnly(model);
  return {
    model,
    ...(!isPicky && { temperature }),
    ...(maxTokens && { [isPicky ? 'max_completion_tokens' : 'max_tokens']: maxTokens }),
    ...(jsonObject && { response_format: { type: 'json_object' } }),
    stream: false,
    messages,
  };
}

/**
 * An answer can come in several parts. They are joined with nothing between them, as they are
 * pieces of one text.
 */
const anthropicReply = (response: unknown): string =>
  list(record(response).content)
    .map((part) => text(record(part).text))
    .join('');

/** A model that only thought aloud has that as its answer. */
export function openAiReply(response: unknown): string {
  // Only the first choice counts. Its message content comes first, then the thoughts, then `text`,
  // where the older completions format puts the answer.
  const choice = record(list(record(response).choices)[0]);
  const { content, reasoning_content: thought } = record(choice.message);
  return text(content, text(thought, text(choice.text)));
}
