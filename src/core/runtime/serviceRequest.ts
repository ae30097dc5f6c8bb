// One HTTP request to the service. Only the caller ends it early, by its signal: an answer may take half an hour, and a
// stream may be silent for minutes.

import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { text as textOf } from 'node:stream/consumers';
import { httpError } from './serviceError.ts';

export interface ServiceRequest {
  readonly baseUrl: string;
  readonly token: string;
  readonly method: string;
  readonly path: string;
  /** Sent as JSON. */
  readonly body?: unknown;
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal | undefined;
}

/** Gives the answer as soon as it begins. One that tells of a failure is thrown. */
export async function requestService({ body, signal, ...request }: ServiceRequest): Promise<IncomingMessage> {
  const url = new URL(request.baseUrl + request.path);
  const content = body === undefined ? undefined : JSON.stringify(body);
  const headers = {
    Authorization: `Bearer ${request.token}`,
    ...(content !== undefined && { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(content) }),
    ...request.headers,
  };
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const { request: open } = url.protocol === 'https:' ? https : http;
    // A connection of its own: a kept one may belong to a service that ended since.
    const options = { method: request.method, headers, agent: false, ...(signal && { signal }) } as const;
    open(url, options, resolve).on('error', reject).end(content);
  });
  const { statusCode = 0, headers: answered } = response;
  if (statusCode >= 200 && statusCode < 300) return response;
  throw httpError(statusCode, answered['retry-after'], await textOf(response));
}
