// One call to a model: sends the request, streams the reply to the listener, and ends in a whole reply or a ModelError.

import { createParser } from 'eventsource-parser';
import { type Loose, record } from '../../src/base/loose.ts';
import { systemFetch } from '../../src/base/systemFetch.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import type { Usage } from '../contract.ts';
import { tokensIn } from '../memory/history.ts';
import * as anthropicMessages from './anthropicMessages.ts';
import * as chatCompletions from './chatCompletions.ts';
import type { Endpoint } from './endpoint.ts';
import { lostConnection, ModelError, refusal, refusalInStream } from './failure.ts';
import { DONE, type Listener, type ModelRequest, type Reply } from './message.ts';
import { learnFrom, quirksOf } from './quirks.ts';
import { keyNow } from './renewedKeys.ts';
import * as responses from './responses.ts';

/** Longest silence of a provider; below the time after which the desktop gives a silent turn up. */
const SILENCE_MS = 150_000;
/** Many times what any model writes; a broken one may go on for ever. */
const MAX_REPLY_CHARS = 4_000_000;
const ENDLESS = i18nKey('模型写个不停，已在这里停下。请换一个模型再试');
const MOVED = i18nKey('模型服务的地址转到了别处，密钥不会跟过去。请到「设置 → AI 模型」把接口地址改成最终的地址');
const NO_MODEL = i18nKey('接口地址那里是网页，不是模型接口。请到「设置 → AI 模型」检查接口地址，它常以 /v1 结尾');
/** Refusals of these kinds may be about a parameter. */
const aboutRequest = new Set([400, 404, 422]);

const formats = { anthropic_messages: anthropicMessages, chat_completions: chatCompletions, responses };

export async function askModel(
  endpoint: Endpoint,
  request: ModelRequest,
  listener: Listener,
  signal: AbortSignal,
): Promise<Reply> {
  const silence = new AbortController();
  const message = 'The model service sent nothing for too long';
  const silent = new ModelError({ kind: 'server_overloaded', message }, 'once');
  let timer: NodeJS.Timeout | undefined;
  const heard = () => {
    clearTimeout(timer);
    timer = setTimeout(() => silence.abort(silent), SILENCE_MS);
  };
  heard();
  let written = '';
  const note = (text: string) => {
    written += text;
    if (written.length > MAX_REPLY_CHARS) throw new ModelError({ kind: 'other', message: ENDLESS });
    return text;
  };
  try {
    const { format, response } = await answerOf(endpoint, request, AbortSignal.any([signal, silence.signal]));
    const reader = format.reader({
      onText: (text) => listener.onText(note(text)),
      onReasoning: (text) => listener.onReasoning?.(note(text)),
      onInput: note,
    });
    let isPage = response.headers.get('content-type')?.includes('text/html');
    for await (const event of eventsOf(response, listener, heard)) {
      isPage = false; // some only call it one
      if (event.error) throw refusalInStream(event.error);
      reader.take(event);
    }
    if (isPage) throw new ModelError({ kind: 'other', message: NO_MODEL });
    const reply = reader.reply();
    if (!reply) throw new Error('The connection ended before the reply did');
    const { input_tokens, output_tokens } = reply.usage;
    if (input_tokens + output_tokens > 0) return reply;
    return { ...reply, usage: guessedUsage(request, written), isUsageGuessed: true };
  } catch (error) {
    // Whoever began to answer wants to be paid for it, and can't tell any more how much that is.
    if (written) listener.onSpent?.(guessedUsage(request, written));
    signal.throwIfAborted();
    throw error instanceof ModelError ? error : lostConnection(error);
  } finally {
    clearTimeout(timer);
  }
}

/** For what nobody counted. */
const guessedUsage = ({ system, messages, tools = [] }: ModelRequest, written: string): Usage => ({
  input_tokens: tokensIn(system + JSON.stringify([messages, tools])),
  output_tokens: tokensIn(written),
});

/** Asks again as long as a refusal tells what the model wants otherwise. */
async function answerOf(endpoint: Endpoint, request: ModelRequest, signal: AbortSignal) {
  const quirks = quirksOf(endpoint);
  for (;;) {
    const format = formats[quirks.wantsResponses ? 'responses' : endpoint.format];
    const body = JSON.stringify(format.body(endpoint, request, quirks), whole);
    const response = await systemFetch(format.address(endpoint.baseUrl), {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...format.headers({ ...endpoint, apiKey: keyNow(endpoint.apiKey) }),
        ...endpoint.headers,
      },
      body,
      // Neither a key nor what was said follows to another server.
      redirect: 'manual',
      signal,
    });
    if (response.ok) return { format, response };
    if (response.status < 400) throw new ModelError({ kind: 'other', message: MOVED });
    const detail = await response.text();
    if (!aboutRequest.has(response.status) || !learnFrom(detail, body, quirks)) {
      throw refusal(response.status, detail, response.headers.get('retry-after'));
    }
  }
}

/** Half a character, left where a text was cut, makes some providers refuse the whole request. */
const whole = (_: string, value: unknown) => (typeof value === 'string' ? value.toWellFormed() : value);

/** `onLife` is called with every piece: a provider under load sends nothing but comments for minutes. */
async function* eventsOf(response: Response, listener: Listener, onLife: () => void): AsyncGenerator<Loose> {
  if (response.headers.get('content-type')?.includes('application/json')) {
    yield record(await response.json());
    return;
  }
  const events: Loose[] = [];
  let hasBegun = false;
  const parser = createParser({
    onEvent({ data }) {
      if (data.trim() === '') return;
      hasBegun = true;
      events.push(data === '[DONE]' ? DONE : record(JSON.parse(data)));
    },
    onComment() {
      if (!hasBegun) listener.onQueued?.();
    },
  });
  const decoder = new TextDecoder();
  for await (const chunk of response.body ?? []) {
    onLife();
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield* events.splice(0);
  }
  // Some streams end without the blank line behind their last event.
  parser.feed('\n\n');
  yield* events;
}
