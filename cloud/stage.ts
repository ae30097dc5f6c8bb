// What tests play on the cloud: failures that its callers must get over, answers of their own, and a look at what the
// callers sent.

import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { type Loose, number, text } from '../src/base/loose.ts';
import { type Call, type Intercept, Refusal, streamed } from './http.ts';

type Play = (call: Call, answer: () => Promise<Response>, cleared: Promise<void>) => Promise<Response>;

interface Scene {
  /** End of the paths on which it plays. */
  readonly path?: string;
  /** Stands in the requests on which it plays. */
  readonly asked: string;
  readonly play: Play;
  timesLeft: number;
}

const MODEL_CALLS = /\/(?:chat\/completions|messages)$/;
const KEPT_REQUESTS = 200;
/** Enough for a few words. */
const CHUNKS_BEFORE_CUT = 8;

const refuse =
  (...refusal: ConstructorParameters<typeof Refusal>): Play =>
  () =>
    Promise.reject(new Refusal(...refusal));

const plays: Readonly<Record<string, Play>> = {
  'signed-out': refuse(401, 'AUTH_TOKEN_INVALID', '登录已失效，请重新登录'),
  'invalid-key': refuse(401, 'invalid_api_key', 'Incorrect API key provided'),
  'expired-key': refuse(401, 'BILLING_TOKEN_EXPIRED', 'BILLING_TOKEN_EXPIRED: the key has expired'),
  'balance-used-up': refuse(402, 'BILLING_INSUFFICIENT_BALANCE', 'BILLING_INSUFFICIENT_BALANCE: Orvel 余额不足'),
  'bonus-used-up': refuse(402, 'BILLING_INSUFFICIENT_BONUS', 'BILLING_INSUFFICIENT_BONUS: 赠送 Orvel 已用完'),
  'contract-ended': refuse(403, 'CONTRACT_ENDED', '服务合同已到期'),
  'model-not-found': refuse(404, 'model_not_found', 'The model does not exist or you do not have access to it'),
  'rate-limit': refuse(429, 'rate_limit_exceeded', 'Rate limit reached, try again later', { 'retry-after': '1' }),
  'server-error': refuse(500, 'server_error', 'The server had an error while processing your request'),
  overloaded: refuse(503, 'server_overloaded', 'The server is overloaded, try again later'),
  /** Until the scenarios are cleared. */
  'held-back': (_call, answer, cleared) => cleared.then(answer),
  'stalled-stream': async ({ signal }, answer) => cut(await answer(), () => once(signal, 'abort')),
  'broken-stream': async (_call, answer) =>
    cut(await answer(), () => {
      throw new Error('broken on purpose');
    }),
};

export class Stage {
  readonly requests: Pick<Call, 'method' | 'url' | 'body'>[] = [];
  #scenes: Scene[] = [];
  #cleared = Promise.withResolvers<void>();

  /**
   * `name` picks a failure; without it `reply` is answered, with `status`. It plays on model calls unless `path` names
   * the end of another path, only on requests in which `asked` stands, and until it is cleared unless `times` limits it.
   */
  add({ name, path, asked, times, status, reply }: Loose): void {
    const ownReply = () => Promise.resolve(Response.json(reply ?? {}, { status: number(status, 200) }));
    const play = name === undefined ? ownReply : plays[text(name)];
    if (!play) throw new Refusal(400, 'UNKNOWN_SCENARIO', `Scenarios: ${Object.keys(plays).join(', ')}`);
    const where = { asked: text(asked), ...(text(path) && { path: text(path) }) };
    this.#scenes.push({ play, timesLeft: number(times, Infinity), ...where });
  }

  clear(): void {
    this.#scenes = [];
    this.#cleared.resolve();
    this.#cleared = Promise.withResolvers();
  }

  readonly intercept: Intercept = (call, answer) => {
    const { path: pathname } = call;
    if (pathname.startsWith('/_cloud/')) return answer();
    this.requests.push({ method: call.method, url: call.url, body: call.body });
    if (this.requests.length > KEPT_REQUESTS) this.requests.shift();
    const scene = this.#scenes.find(
      ({ path, asked, timesLeft }) =>
        timesLeft > 0 &&
        (path ? pathname.endsWith(path) : MODEL_CALLS.test(pathname)) &&
        (!asked || JSON.stringify(call.body).includes(asked)),
    );
    if (!scene) return answer();
    scene.timesLeft--;
    return scene.play(call, answer, this.#cleared.promise);
  };
}

/** The beginning of the answer, then whatever `happens` in place of the rest. */
function cut(answer: Response, happens: () => unknown): Response {
  async function* beginning() {
    let chunks = 0;
    for await (const chunk of answer.body ?? []) {
      yield chunk;
      if (++chunks === CHUNKS_BEFORE_CUT) break;
    }
    // The words leave before the connection breaks.
    await setImmediate();
    await happens();
  }
  return streamed(beginning(), answer);
}
