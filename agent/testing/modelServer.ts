// A model service that answers from a script: each request takes the next answer. It speaks the OpenAI-compatible and the
// Anthropic form, as the request's path says.

import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { oneRequestEach } from '../../src/base/loopbackServer.ts';
import { type Loose, record } from '../../src/base/loose.ts';

/**
 * A plain string or an object, told apart by which key it has. The form with `status` goes out
 * exactly as given. The others become a `Spoken` first and are then written as events in the form
 * the request asks for.
 */
export type Answer =
  /** Streamed piece by piece. */
  | string
  | { readonly say?: string; readonly call: string; readonly input: Loose | string }
  | { readonly status: number; readonly body: unknown; readonly headers?: Record<string, string> }
  /** Says this much, then the connection breaks. */
  | { readonly breakAfter: string }
  /** Says this much, then nothing more. */
  | { readonly hangAfter: string }
  /** The output limit cuts the reply here. */
  | { readonly cutAfter: string };

/**
 * A function gets the body of the request it answers, so a test can look at it or let the answer
 * depend on it.
 */
type Answering = Answer | ((request: Loose) => Answer);

/** These events, word for word, as a provider may send them. */
export const streamed = (...events: readonly (Loose | string)[]): Answer => ({
  status: 200,
  headers: { 'content-type': 'text/event-stream' },
  body: events.map((event) => (typeof event === 'string' ? event : `data: ${JSON.stringify(event)}\n\n`)).join(''),
});

/** A piece of a reply in the OpenAI-compatible form. */
export const piece = (delta: Loose, finish_reason: string | null = null): Loose => ({
  choices: [{ index: 0, delta, finish_reason }],
});

export interface ModelServer extends AsyncDisposable {
  readonly address: string;
  /** Bodies of the requests so far. */
  readonly requests: readonly Loose[];
  readonly headers: readonly IncomingHttpHeaders[];
  /** When the latest answer's first byte went out. */
  readonly spokeAt: number;
}

export async function startModelServer(answers: readonly Answering[]): Promise<ModelServer> {
  // Copied because each POST shifts one answer off, which would otherwise empty the caller's
  // array. A GET returns earlier and uses up none.
  const script = [...answers];
  const requests: Loose[] = [];
  const headers: IncomingHttpHeaders[] = [];
  let spokeAt = 0;
  const server = createServer(oneRequestEach, async (request, response) => {
    // It has no list of its models.
    if (request.method === 'GET') return void response.writeHead(404).end();
    // From here to `play` nothing is awaited. So the same index in `requests` and `headers` means
    // the same request, and `requests.at(-1)` below is the body that just came in, even when
    // requests overlap.
    requests.push(record(await json(request)));
    headers.push(request.headers);
    // A request beyond the script gets a 500 and doesn't hang, so a test sees one call too many as
    // an error.
    const next = script.shift() ?? { status: 500, body: 'The script has ended' };
    const answer = typeof next === 'function' ? next(requests.at(-1) ?? {}) : next;
    const write = request.url?.endsWith('/messages') ? anthropicEvents : openAiEvents;
    spokeAt = performance.now();
    play(answer, response, write);
  });
  // Port 0 lets the system pick a free one, so servers can run side by side. The port is known
  // only once the server listens, hence the wait before the address is built.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    headers,
    // A getter, as the value changes with each answer: a plain property would stay at 0. The time
    // is from `performance.now()`, so compare it with that clock only.
    get spokeAt() {
      return spokeAt;
    },
    async [Symbol.asyncDispose]() {
      // An answer with `hangAfter` leaves its connection open, and `close` calls back only when
      // all connections have ended. Without this line disposing could wait forever.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/**
 * What is said, free of either provider's form: `spokenOf` makes it, and the two event writers
 * turn it into text.
 */
interface Spoken {
  readonly pieces: readonly string[];
  readonly call?: { readonly name: string; readonly input: string };
  /** Absent: the reply doesn't end. */
  readonly ending?: 'whole' | 'cut';
}

function play(answer: Answer, response: ServerResponse, write: (spoken: Spoken) => string): void {
  if (typeof answer === 'object' && 'status' in answer) {
    // The answer's own headers come last and win: that is how `streamed` replaces the JSON type
    // with `text/event-stream`.
    response.writeHead(answer.status, { 'content-type': 'application/json', ...answer.headers });
    response.end(typeof answer.body === 'string' ? answer.body : JSON.stringify(answer.body));
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const spoken = spokenOf(answer);
  // The connection is ended or destroyed only in the callback, once the text has been handed on:
  // destroying it at once could lose what was to be said before the break. For `hangAfter` neither
  // branch applies and the response stays open.
  response.write(write(spoken), () => {
    if (spoken.ending) response.end();
    else if (typeof answer === 'object' && 'breakAfter' in answer) response.destroy();
  });
}

function spokenOf(answer: Exclude<Answer, { status: number }>): Spoken {
  if (typeof answer === 'string') return { pieces: piecesOf(answer), ending: 'whole' };
  if ('breakAfter' in answer) return { pieces: piecesOf(answer.breakAfter) };
  if ('hangAfter' in answer) return { pieces: piecesOf(answer.hangAfter) };
  if ('cutAfter' in answer) return { pieces: piecesOf(answer.cutAfter), ending: 'cut' };
  // A string is passed on unparsed, so a script can also send arguments that aren't valid JSON.
  const input = typeof answer.input === 'string' ? answer.input : JSON.stringify(answer.input);
  return { pieces: piecesOf(answer.say ?? ''), call: { name: answer.call, input }, ending: 'whole' };
}

/**
 * Each piece is a word with the blanks after it: "a b" gives "a " and "b". Blanks at the very
 * start are dropped, and an empty text gives no pieces.
 */
const piecesOf = (text: string) => text.match(/\S+\s*/g) ?? [];

function openAiEvents({ pieces, call, ending }: Spoken): string {
  // The arguments come in two parts, so a client has to join them. `{"a":1}` has 7 characters:
  // half is 4, and the parts are `{"a"` and `:1}`.
  const half = Math.ceil((call?.input.length ?? 0) / 2);
  const deltas: Loose[] = pieces.map((content) => ({ content }));
  if (call) {
    const begun = { name: call.name, arguments: call.input.slice(0, half) };
    deltas.push({ tool_calls: [{ index: 0, id: 'call_0', type: 'function', function: begun }] });
    deltas.push({ tool_calls: [{ index: 0, function: { arguments: call.input.slice(half) } }] });
  }
  const finish = { cut: 'length', whole: call ? 'tool_calls' : 'stop' };
  const events: Loose[] = deltas.map((delta) => ({ choices: [{ index: 0, delta, finish_reason: null }] }));
  // Without an ending there is no finish reason, no usage and no `[DONE]`, so the client can tell
  // a broken reply from a whole one.
  if (ending) {
    events.push({ choices: [{ index: 0, delta: {}, finish_reason: finish[ending] }] });
    events.push({ choices: [], usage: { prompt_tokens: 10, completion_tokens: 5 } });
  }
  const lines = events.map((event) => `data: ${JSON.stringify(event)}\n\n`);
  return `${lines.join('')}${ending ? 'data: [DONE]\n\n' : ''}`;
}

function anthropicEvents({ pieces, call, ending }: Spoken): string {
  const finish = { cut: 'max_tokens', whole: call ? 'tool_use' : 'end_turn' };
  const events: Loose[] = [{ type: 'message_start', message: { usage: { input_tokens: 10, output_tokens: 1 } } }];
  if (pieces.length > 0) {
    events.push({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
    events.push(
      ...pieces.map((text) => ({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } })),
    );
  }
  if (call) {
    // The block opens with an empty input. The arguments follow as text in `partial_json`, here in
    // one delta.
    const block = { type: 'tool_use', id: 'toolu_0', name: call.name, input: {} };
    const delta = { type: 'input_json_delta', partial_json: call.input };
    events.push({ type: 'content_block_start', index: 1, content_block: block });
    events.push({ type: 'content_block_delta', index: 1, delta });
  }
  if (ending) {
    events.push({ type: 'message_delta', delta: { stop_reason: finish[ending] }, usage: { output_tokens: 5 } });
    events.push({ type: 'message_stop' });
  }
  return events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join('');
}
