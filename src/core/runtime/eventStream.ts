// Reads what the service streams: each message as soon as it is complete. Whoever stops reading ends the request.

import type { IncomingMessage } from 'node:http';
import { record } from '../../base/loose.ts';
import { camelToSnake } from './keyCase.ts';
import { connectionError, safeParseJson } from './serviceError.ts';
import { requestService } from './serviceRequest.ts';

export interface SseMessage {
  readonly event?: string;
  /** The parsed JSON; null when it is none. */
  readonly data: unknown;
  readonly raw: string;
}

export interface StreamHandshake {
  readonly negotiatedVersion?: string;
  readonly features: readonly string[];
  /** A turn that runs on without the connection can be stopped by this id before its first message. */
  readonly streamRunId?: string;
}

export interface StreamOptions {
  readonly baseUrl: string;
  readonly getBearerToken: () => string;
  readonly body?: unknown;
  /** The body names its fields as the service does. */
  readonly isConverted?: boolean;
  readonly extraHeaders?: unknown;
  readonly protocolVersion?: string;
  readonly totalTimeoutMs?: number;
  readonly signal?: AbortSignal;
  readonly onHandshake?: (handshake: StreamHandshake) => void;
  /** Whenever anything arrives, also signs of life without a message. */
  readonly onActivity?: () => void;
}

const PROTOCOL_HEADER = 'X-Quorvane-Protocol';
const MAX_HEADER_CHARS = 512;

/** Never taken from a caller's extra headers. */
const RESERVED_SSE_HEADERS: readonly string[] = [
  'accept',
  'authorization',
  'connection',
  'content-length',
  'content-type',
  'host',
  'transfer-encoding',
  PROTOCOL_HEADER.toLowerCase(),
];

/** An abort ends it with the abort's own error, anything else with a `YelvoApiError`. */
export async function* streamSse(
  path: string,
  options: StreamOptions,
): AsyncGenerator<SseMessage, Pick<StreamHandshake, 'negotiatedVersion'>> {
  const { totalTimeoutMs, onHandshake, onActivity } = options;
  const signals = [options.signal, totalTimeoutMs === undefined ? undefined : AbortSignal.timeout(totalTimeoutMs)];
  const signal = AbortSignal.any(signals.filter((one) => one !== undefined));
  try {
    signal.throwIfAborted();
    const response = await requestService({
      baseUrl: options.baseUrl,
      token: options.getBearerToken(),
      method: 'POST',
      path,
      body: options.isConverted ? options.body : camelToSnake(options.body ?? {}),
      headers: headersFor(options),
      signal,
    });
    const handshake = handshakeOf(response);
    quietly(() => onHandshake?.(handshake));
    const decoder = new TextDecoder();
    // A long message comes in many pieces: each is looked at once.
    let begun: string[] = [];
    let lineEnd = '';
    for await (const chunk of response) {
      quietly(onActivity);
      const given = lineEnd + decoder.decode(chunk, { stream: true });
      // It may be half of the empty line between two messages.
      lineEnd = /(?<!\n)\n$/.test(given) ? '\n' : '';
      const [first = '', ...blocks] = given.slice(0, given.length - lineEnd.length).split('\n\n');
      begun.push(first);
      for (const block of blocks) {
        yield* parseSseBlock(begun.join(''));
        begun = [block];
      }
    }
    yield* parseSseBlock(begun.join('') + decoder.decode());
    return handshake;
  } catch (error) {
    signal.throwIfAborted();
    throw connectionError(error);
  }
}

/** The message in a block, if there is one: comments only keep the connection alive. */
export function parseSseBlock(block: string): SseMessage[] {
  const lines = block.split('\n');
  const data = lines.filter((line) => line.startsWith('data:')).map((line) => line.replace(/^data: ?/, ''));
  if (data.length === 0) return [];
  const raw = data.join('\n');
  const event = lines.findLast((line) => line.startsWith('event: '))?.slice('event: '.length);
  return [{ ...(event !== undefined && { event }), data: safeParseJson(raw), raw }];
}

const headersFor = ({ extraHeaders, protocolVersion }: StreamOptions): Record<string, string> => ({
  Accept: 'text/event-stream',
  ...sanitizeExtraHeaders(extraHeaders),
  ...(protocolVersion && { [PROTOCOL_HEADER]: protocolVersion }),
});

/** Only headers that can be sent and don't change what the stream is. */
export function sanitizeExtraHeaders(extra: unknown): Record<string, string> {
  const entries = Object.entries(record(extra)).flatMap(([name, value]) => {
    if (!/^[A-Za-z\d-]{1,64}$/.test(name) || RESERVED_SSE_HEADERS.includes(name.toLowerCase())) return [];
    const kept =
      typeof value === 'string'
        ? value
            .replaceAll(/[\r\n\0]/g, '')
            .trim()
            .slice(0, MAX_HEADER_CHARS)
        : '';
    return kept === '' ? [] : [[name, kept]];
  });
  return Object.fromEntries(entries);
}

function handshakeOf({ headers }: IncomingMessage): StreamHandshake {
  const header = (name: string) => headers[name.toLowerCase()]?.toString();
  const negotiatedVersion = header(PROTOCOL_HEADER) ?? header(`${PROTOCOL_HEADER}-Negotiated`);
  const features = header(`${PROTOCOL_HEADER}-Features`) ?? '';
  const streamRunId = header('X-Quorvane-Stream-Run');
  return {
    ...(negotiatedVersion !== undefined && { negotiatedVersion }),
    features: features
      .split(',')
      .map((word) => word.trim())
      .filter(Boolean),
    ...(streamRunId && { streamRunId }),
  };
}

/** Whoever only listens can't end the stream. */
function quietly(listener: (() => void) | undefined): void {
  try {
    listener?.();
  } catch {}
}
