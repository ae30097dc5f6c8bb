// The course of one request, told to whoever traces it: people who wait for a code by SMS want to know where it hangs.

import { record, text } from '../../../base/loose.ts';

export interface RequestLogEntry {
  readonly traceId: string;
  readonly method: string;
  readonly path: string;
  readonly outcome: 'start' | 'response' | 'error';
  readonly status?: number;
  readonly code?: string;
  readonly timeoutMs?: number;
  readonly elapsedMs: number;
  /** Until the status arrived. */
  readonly headersMs?: number;
}

type Request = Pick<RequestLogEntry, 'traceId' | 'method' | 'path' | 'timeoutMs'>;

export class RequestLog {
  readonly #request: Request;
  readonly #tell: (entry: RequestLogEntry) => void;
  readonly #startedAt = performance.now();
  #arrival: Pick<RequestLogEntry, 'status' | 'headersMs'> = {};

  constructor(request: Request, tell: (entry: RequestLogEntry) => void = writeToConsole) {
    this.#request = request;
    this.#tell = tell;
  }

  arrived(status: number): void {
    this.#arrival = { status, headersMs: this.#elapsed() };
  }

  note(outcome: RequestLogEntry['outcome'], failure?: unknown): void {
    const { code, name } = record(failure);
    const failureCode = text(code) || text(name);
    const entry = { ...this.#request, outcome, ...this.#arrival, elapsedMs: this.#elapsed() };
    try {
      this.#tell(failureCode ? { ...entry, code: failureCode } : entry);
    } catch {
      // The request matters, not its log.
    }
  }

  #elapsed(): number {
    return Math.round(performance.now() - this.#startedAt);
  }
}

const writeToConsole = (entry: RequestLogEntry) => console.info('[auth-service] sms-request', JSON.stringify(entry));
