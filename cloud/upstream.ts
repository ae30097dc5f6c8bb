// The developer's own model endpoint behind the relay. A caller of the same form gets its stream unchanged; for others
// the call is translated both ways. The key is always the developer's.

import type { IncomingHttpHeaders } from 'node:http';
import { EventSourceParserStream } from 'eventsource-parser/stream';
import { jsonIn, type Loose, record, text } from '../src/base/loose.ts';
import { systemFetch } from '../src/base/systemFetch.ts';
import { anthropicForm } from './forms/anthropic.ts';
import type { EndpointError, EndpointForm, ModelRequest, Piece } from './forms/modelForm.ts';
import { openAiForm } from './forms/openAi.ts';
import { responsesForm } from './forms/responses.ts';
import { Refusal } from './http.ts';

export interface Upstream {
  /** With its version path, such as `https://api.example.com/v1`. */
  readonly url: string;
  readonly key: string;
  readonly model: string;
  readonly form: EndpointForm;
}

/** From QUORVANE_UPSTREAM_URL, _KEY, _MODEL (none: the caller's) and _FORM ("openai", "responses" or "anthropic"). */
export function upstreamOf(environment: NodeJS.ProcessEnv): Upstream | undefined {
  const setting = (name: string) => environment[`QUORVANE_UPSTREAM_${name}`]?.trim() ?? '';
  const url = setting('URL').replace(/\/+$/, '');
  if (url === '') return undefined;
  const form = forms[setting('FORM').toLowerCase()] ?? (isOpenAi(url) ? responsesForm : openAiForm);
  return { url, key: setting('KEY'), model: setting('MODEL'), form };
}

const forms: Readonly<Record<string, EndpointForm>> = {
  anthropic: anthropicForm,
  openai: openAiForm,
  responses: responsesForm,
};
/** Its own endpoint knows the newer form for all models, and wants it for the latest. */
const isOpenAi = (url: string) => URL.parse(url)?.host === 'api.openai.com';

/** What an endpoint refuses because of its key or its account. */
const KEY_STATUSES: ReadonlySet<number> = new Set([401, 402, 403]);
const EMPTY_ACCOUNT = /insufficient_quota|insufficient balance|credit balance|billing|余额不足|欠费/i;
/** No status of our own services: their clients would ask people to sign in again, or to top up here. */
const REFUSED_STATUS = 424;

const keyRefused = (why: string) =>
  new Refusal(REFUSED_STATUS, 'UPSTREAM_REFUSED', `Your model endpoint refuses the key: “${why}”`);

/** What callers are told of a failure in the middle of a stream. */
export function failureInStream({ message, reported }: EndpointError): Loose {
  if (!EMPTY_ACCOUNT.test(message)) return reported;
  const { status, code, message: explained } = keyRefused(message);
  return { status, code, message: explained };
}

/** The endpoint's own answer, failures included, but for those that only its owner can mend: these are refusals. */
export async function forward(
  { url, key, model, form }: Upstream,
  body: Loose,
  signal: AbortSignal,
  callersHeaders: IncomingHttpHeaders = {},
): Promise<Response> {
  // They say which features the body uses.
  const features = Object.entries(callersHeaders).filter(([name]) => name.startsWith('anthropic-'));
  const answer = await systemFetch(`${url}${form.path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...form.keyHeaders(key), ...Object.fromEntries(features) },
    body: JSON.stringify({ ...body, ...(model && { model }) }),
    signal,
  }).catch((error: Error) => {
    const cause = text(record(error.cause).message, error.message);
    throw new Refusal(502, 'UPSTREAM_UNREACHABLE', `The model endpoint ${url} can't be reached: ${cause}`);
  });
  const said = answer.ok ? undefined : await answer.text();
  if (said !== undefined && (KEY_STATUSES.has(answer.status) || EMPTY_ACCOUNT.test(said))) {
    throw keyRefused(refusalOf(answer, said).message);
  }
  // The body arrives unpacked, so its headers on length and packing are no longer true.
  const headers = ['content-type', 'retry-after'].flatMap((name): [string, string][] => {
    const value = answer.headers.get(name);
    return value === null ? [] : [[name, value]];
  });
  return new Response(said ?? answer.body, { status: answer.status, headers });
}

/** Always streams, whatever the caller wants: one way to read replies is enough. */
export async function ask(
  upstream: Upstream,
  request: ModelRequest,
  signal: AbortSignal,
): Promise<AsyncIterable<Piece>> {
  const model = upstream.model || request.model;
  const body = upstream.form.writeRequest({ ...request, model, stream: true });
  const answer = await forward(upstream, body, signal);
  if (!answer.ok || !answer.body) throw refusalOf(answer, await answer.text());
  const events = answer.body.pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream());
  return upstream.form.readStream(events);
}

function refusalOf(answer: Response, said: string): Refusal {
  const error = record(record(jsonIn(said)).error);
  const retryAfter = answer.headers.get('retry-after');
  return new Refusal(
    answer.status,
    text(error.code) || text(error.type) || 'upstream_error',
    text(error.message) || said.slice(0, 300),
    retryAfter === null ? {} : { 'retry-after': retryAfter },
  );
}
