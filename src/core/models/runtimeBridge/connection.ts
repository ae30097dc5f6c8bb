// The way to the runtime service, as long as it is ready. Nothing here ever starts it.

import { setTimeout as wait } from 'node:timers/promises';
import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';

/** The process that runs the service. */
export interface RuntimeService {
  getStatus(): string;
  getBaseUrl(): string;
  /** Another one after every restart. */
  getBearerToken(): string;
}

export interface RuntimeClient {
  get(path: string, timeoutMs?: number): Promise<unknown>;
  /** Keys stay as the service writes them. */
  getRaw(path: string, timeoutMs?: number): Promise<unknown>;
  post(path: string, body: unknown, timeoutMs?: number, skipKeys?: undefined, signal?: AbortSignal): Promise<unknown>;
  put(path: string, body: unknown, timeoutMs?: number): Promise<unknown>;
  delete(path: string, timeoutMs?: number): Promise<unknown>;
}

export interface ClientOptions {
  readonly baseUrl: string;
  readonly getBearerToken: () => string;
  readonly defaultTimeoutMs: number;
}

export interface ConnectionNeeds {
  /** Nothing before the runtimes are set up. */
  readonly service: () => RuntimeService | undefined | null;
  readonly connect: (options: ClientOptions) => RuntimeClient;
}

const DEFAULT_TIMEOUT_MS = 120_000;
const POLL_MS = 500;

export class RuntimeConnection {
  readonly #needs: ConnectionNeeds;

  constructor(needs: ConnectionNeeds) {
    this.#needs = needs;
  }

  isReady(): boolean {
    return this.#needs.service()?.getStatus() === 'ready';
  }

  client(): RuntimeClient {
    const service = this.#needs.service();
    if (!service) throw failure('NOT_INITIALIZED', t('AI 工具箱服务暂未启用'));
    if (!this.isReady()) throw failure(service.getStatus().toUpperCase());
    return this.#needs.connect({
      baseUrl: service.getBaseUrl(),
      getBearerToken: () => service.getBearerToken(),
      defaultTimeoutMs: DEFAULT_TIMEOUT_MS,
    });
  }

  clientIfReady(): RuntimeClient | undefined {
    return this.isReady() ? this.client() : undefined;
  }

  async waitReady(timeoutMs: number): Promise<boolean> {
    const deadline = performance.now() + timeoutMs;
    while (!this.isReady() && performance.now() < deadline) {
      const status = this.#needs.service()?.getStatus() ?? 'unavailable';
      if (status === 'unavailable') return false;
      await wait(Math.min(POLL_MS, deadline - performance.now()));
    }
    return this.isReady();
  }
}

/** Pages know these codes in a message and word them for people. */
export function failure(reason: string, text = '', status?: number): CodedError {
  const code = `YELVO_API_${reason}`;
  const error = new CodedError(code, `[${code}] ${text}`.trim(), { detail: text });
  return status === undefined ? error : Object.assign(error, { status });
}
