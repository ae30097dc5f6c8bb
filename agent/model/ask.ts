// One call to a model: sends the request, streams the reply to the listener, and ends in a whole reply or a ModelError.

import { createParser } from 'eventsource-parser';
import { type Loose, record } from '../../src/base/loose.ts';
import { systemFetch } from '../../src/base/systemFetch.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import * as anthropicMessages from './anthropicMessages.ts';
import * as chatCompletions from './chatCompletions.ts';
import type { Endpoint } from './endpoint.ts';
import { lostConnection, ModelError, refusal, refusalInStream } from './failure.ts';
import type { Listener, ModelRequest, Reply } from './message.ts';

/** Longest silence of a provider; below the time after which the desktop gives a silent turn up. */
const SILENCE_MS = 150_000;
/** Many times what any model writes; a broken one may go on for ever. */
const MAX_REPLY_CHARS = 4_000_000;
const ENDLESS = i18nKey('模型写个不停，已在这里停下。请换一个模型再试');

const formats = { anthropic_messages: anthropicMessages, chat_completions: chatCompletions };

export async function askModel(
  endpoint: Endpoint,
  request: ModelRequest,
  listener: Listener,
  signal: AbortSignal,
): Promise<Reply> {
  const format = formats[endpoint.format];
  const silence = new AbortController();
  const message = 'The model service sent nothing for too long';
  const silent = new ModelError({ kind: 'server_overloaded', message }, 'once');
  const timer = setTimeout(() => silence.abort(silent), SILENCE_MS);
  try {
    const response = await systemFetch(format.address(endpoint.baseUrl), {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...format.headers(endpoint), ...endpoint.headers },
      body: JSON.stringify(format.body(endpoint, request), whole),
      signal: AbortSignal.any([signal, silence.signal]),
    });
    if (!response.ok) throw refusal(response.status, await response.text(), response.headers.get('retry-after'));
    const reader = format.reader(withinLimit(listener));
    for await (const event of eventsOf(response)) {
      timer.refresh();
      if (event.error) throw refusalInStream(event.error);
      reader.take(event);
    }
    const reply = reader.reply();
    if (!reply) throw new Error('The connection ended before the reply did');
    return reply;
  } catch (error) {
    signal.throwIfAborted();
    throw error instanceof ModelError ? error : lostConnection(error);
  } finally {
    clearTimeout(timer);
  }
}

function withinLimit(listener: Listener): Listener {
  let length = 0;
  const count = (text: string) => {
    length += text.length;
    if (length > MAX_REPLY_CHARS) throw new ModelError({ kind: 'other', message: ENDLESS });
    return text;
  };
  return {
    onText: (text) => listener.onText(count(text)),
    onReasoning: (text) => listener.onReasoning?.(count(text)),
    onInput: count,
  };
}

/** Half a character, left where a text was cut, makes some providers refuse the whole request. */
const whole = (_: string, value: unknown) => (typeof value === 'string' ? value.toWellFormed() : value);

async function* eventsOf(response: Response): AsyncGenerator<Loose> {
  if (response.headers.get('content-type')?.includes('application/json')) {
    yield record(await response.json());
    return;
  }
  const events: Loose[] = [];
  const parser = createParser({
    onEvent({ data }) {
      if (data !== '[DONE]') events.push(record(JSON.parse(data)));
    },
  });
  const decoder = new TextDecoder();
  for await (const chunk of response.body ?? []) {
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield* events.splice(0);
  }
}
