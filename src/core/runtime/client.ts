// Calls to the runtime service. Made for one use: cheap, and asking for the token at each request, since a restart of the
// service changes it. Every failure is a `YelvoApiError`.

import type { IncomingMessage } from 'node:http';
import { buffer as bytesOf, text as textOf } from 'node:stream/consumers';
import { withRetry } from '../../base/retry.ts';
import { extractBodyDepError, withHeal } from './heal.ts';
import { camelToSnake, DEFAULT_SKIP_KEYS, snakeToCamel } from './keyCase.ts';
import { connectionError, safeParseJson, YelvoApiError } from './serviceError.ts';
import { requestService } from './serviceRequest.ts';

export interface YelvoApiClientOptions {
  readonly baseUrl: string;
  readonly getBearerToken: () => string;
  /** For calls that name no time limit. */
  readonly defaultTimeoutMs?: number;
  /** Repeats reads: the wait before each attempt. */
  readonly retry?: { readonly delaysMs: readonly number[] };
}

export interface BinaryReply {
  readonly buffer: Buffer;
  readonly contentType: string;
}

/** `json` or `buffer`, by the content type. */
export interface RawReply {
  readonly status: number;
  readonly contentType: string;
  readonly json?: unknown;
  readonly buffer?: Buffer;
}

interface Call {
  readonly method: string;
  readonly path: string;
  readonly body?: unknown;
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
}

const READ_TIMEOUT_MS = 30_000;
const WORK_TIMEOUT_MS = 120_000;

const isJson = (contentType: string) => /json/i.test(contentType);

/** Keys are converted both ways, except by the calls named "raw". */
export class YelvoApiClient {
  readonly #options: YelvoApiClientOptions;

  constructor(options: YelvoApiClientOptions) {
    this.#options = options;
  }

  async get(path: string, timeoutMs?: number): Promise<unknown> {
    return snakeToCamel(await this.getRaw(path, timeoutMs));
  }

  getRaw(path: string, timeoutMs = this.#timeout(READ_TIMEOUT_MS)): Promise<unknown> {
    const read = () => withHeal(() => this.#json({ method: 'GET', path, timeoutMs }));
    const { retry } = this.#options;
    return retry ? withRetry(read, retry) : read();
  }

  async delete(path: string, timeoutMs?: number): Promise<unknown> {
    return snakeToCamel(await this.deleteRaw(path, timeoutMs));
  }

  deleteRaw(path: string, timeoutMs = this.#timeout(READ_TIMEOUT_MS)): Promise<unknown> {
    return this.#json({ method: 'DELETE', path, timeoutMs });
  }

  /** `skipKeys` names further fields whose keys are data. */
  async post(
    path: string,
    body: unknown,
    timeoutMs?: number,
    skipKeys?: Iterable<string>,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const conversion = skipping(skipKeys);
    return snakeToCamel(await this.postRaw(path, camelToSnake(body, conversion), timeoutMs, signal), conversion);
  }

  async put(path: string, body: unknown, timeoutMs?: number, skipKeys?: Iterable<string>): Promise<unknown> {
    const conversion = skipping(skipKeys);
    const call = { method: 'PUT', path, body: camelToSnake(body, conversion) };
    const limit = timeoutMs ?? this.#timeout(READ_TIMEOUT_MS);
    return snakeToCamel(await withHeal(() => this.#json({ ...call, timeoutMs: limit })), conversion);
  }

  postRaw(
    path: string,
    body: unknown,
    timeoutMs = this.#timeout(WORK_TIMEOUT_MS),
    signal?: AbortSignal,
  ): Promise<unknown> {
    return withHeal(() => this.#json({ method: 'POST', path, body, timeoutMs, signal }));
  }

  /** For work of minutes to half an hour, whose limit only the caller knows. */
  postRawLong(path: string, body: unknown, timeoutMs: number, signal?: AbortSignal): Promise<unknown> {
    return this.postRaw(path, body, timeoutMs, signal);
  }

  /** Passes a request on as it is. */
  requestRaw(
    method: string,
    path: string,
    body?: unknown,
    timeoutMs = this.#timeout(WORK_TIMEOUT_MS),
  ): Promise<RawReply> {
    const sent = ['GET', 'DELETE'].includes(method.toUpperCase()) ? undefined : body;
    return this.#send({ method, path, body: sent, timeoutMs }, async (response) => {
      const { statusCode: status = 0, headers } = response;
      const contentType = headers['content-type'] ?? 'application/json';
      if (!isJson(contentType)) return { status, contentType, buffer: await bytesOf(response) };
      return { status, contentType, json: safeParseJson(await textOf(response)) };
    });
  }

  postBinary(path: string, body: unknown, timeoutMs = this.#timeout(WORK_TIMEOUT_MS)): Promise<BinaryReply> {
    const call = { method: 'POST', path, body: camelToSnake(body), timeoutMs };
    return withHeal(() =>
      this.#send(call, async (response) => {
        const contentType = response.headers['content-type'] ?? 'application/octet-stream';
        const buffer = await bytesOf(response);
        const missing = isJson(contentType) ? extractBodyDepError(safeParseJson(buffer.toString())) : undefined;
        if (missing) throw new YelvoApiError(0, missing);
        return { buffer, contentType };
      }),
    );
  }

  #timeout(usual: number): number {
    return this.#options.defaultTimeoutMs ?? usual;
  }

  /** The parsed answer; null when it is empty or no JSON. */
  #json(call: Call): Promise<unknown> {
    return this.#send(call, async (response) => safeParseJson(await textOf(response)));
  }

  async #send<T>({ timeoutMs, signal, ...call }: Call, read: (response: IncomingMessage) => Promise<T>): Promise<T> {
    const { baseUrl, getBearerToken } = this.#options;
    const limit = AbortSignal.timeout(timeoutMs);
    const ended = signal ? AbortSignal.any([signal, limit]) : limit;
    try {
      return await read(await requestService({ ...call, baseUrl, token: getBearerToken(), signal: ended }));
    } catch (error) {
      // Whoever ended the call says more than the broken connection.
      throw connectionError(ended.aborted ? ended.reason : error);
    }
  }
}

const skipping = (more: Iterable<string> = []) => ({ skipKeys: new Set([...DEFAULT_SKIP_KEYS, ...more]) });
