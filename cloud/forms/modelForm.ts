// A model call apart from the form in which it travels: the request, the pieces of a streamed reply, the whole reply.
// Each form reads and writes all of them, so that any caller can speak with any endpoint.

import type { EventSourceMessage } from 'eventsource-parser';
import { type Loose, record, text } from '../../src/base/loose.ts';

export type Part =
  | { readonly kind: 'text'; readonly text: string }
  /** A web address or a `data:` address. */
  | { readonly kind: 'image'; readonly address: string }
  | { readonly kind: 'toolCall'; readonly id: string; readonly name: string; readonly input: Loose }
  | { readonly kind: 'toolResult'; readonly callId: string; readonly text: string };

export interface Message {
  readonly role: 'user' | 'assistant';
  readonly parts: readonly Part[];
}

export interface Tool {
  readonly name: string;
  readonly description: string;
  readonly schema: Loose;
}

export interface ModelRequest {
  readonly model: string;
  readonly system: string;
  readonly messages: readonly Message[];
  readonly tools: readonly Tool[];
  readonly toolChoice: 'auto' | 'none' | 'required' | { readonly name: string };
  readonly maxTokens?: number;
  readonly temperature?: number;
  readonly stream: boolean;
}

/** What the last message says. */
export const lastText = ({ messages }: ModelRequest): string =>
  (messages.at(-1)?.parts ?? []).map((part) => (part.kind === 'text' ? part.text : '')).join('');

export interface Usage {
  /** All of it, what came from the cache too. */
  readonly input: number;
  readonly output: number;
  readonly cached: number;
}

export type EndReason = 'finished' | 'toolCalls' | 'tooLong' | 'refused';

/** `words`: how a form writes them. */
export const readReason = (words: Readonly<Record<EndReason, string>>, written: unknown): EndReason =>
  (Object.keys(words) as EndReason[]).find((reason) => words[reason] === written) ?? 'finished';

export type Piece =
  | { readonly kind: 'text' | 'thinking'; readonly text: string }
  /** Followed by its input as pieces of JSON. */
  | { readonly kind: 'toolCall'; readonly id: string; readonly name: string }
  | { readonly kind: 'toolInput'; readonly json: string }
  | { readonly kind: 'end'; readonly reason: EndReason; readonly usage: Usage };

export interface Reply {
  readonly text: string;
  readonly thinking: string;
  readonly toolCalls: readonly { readonly id: string; readonly name: string; readonly json: string }[];
  readonly reason: EndReason;
  readonly usage: Usage;
}

/** What it takes to ask an endpoint. */
export interface EndpointForm {
  /** Below the version path of an endpoint. */
  readonly path: string;
  keyHeaders(key: string): Record<string, string>;
  writeRequest(request: ModelRequest): Loose;
  /** Throws an `EndpointError` when the endpoint reports one, any other when the stream ends before the reply does. */
  readStream(events: AsyncIterable<EventSourceMessage>): AsyncIterable<Piece>;
}

/** A form in which callers ask, too. */
export interface ModelForm extends EndpointForm {
  readRequest(body: Loose): ModelRequest;
  writeStream(pieces: AsyncIterable<Piece>, model: string): AsyncIterable<string>;
  /** The last line of a stream that had begun well. */
  writeFailure(error: Loose): string;
  writeReply(reply: Reply, model: string): Loose;
}

/** What an endpoint reports in the middle of a stream. */
export class EndpointError extends Error {
  readonly reported: Loose;

  constructor(reported: unknown) {
    super(text(record(reported).message, 'the endpoint broke off'));
    this.reported = record(reported);
  }
}

export async function wholeReply(pieces: AsyncIterable<Piece>): Promise<Reply> {
  const texts = { text: '', thinking: '' };
  const toolCalls: { id: string; name: string; json: string }[] = [];
  for await (const piece of pieces) {
    if (piece.kind === 'end') return { ...texts, toolCalls, reason: piece.reason, usage: piece.usage };
    if (piece.kind === 'toolCall') toolCalls.push({ id: piece.id, name: piece.name, json: '' });
    else if (piece.kind === 'toolInput') {
      const last = toolCalls.at(-1);
      if (last) last.json += piece.json;
    } else texts[piece.kind] += piece.text;
  }
  throw new Error('the reply has no end');
}

/** Neighbours of one role become one message: results of several tools belong together. Empty messages go. */
export function joinNeighbours(messages: readonly Message[]): Message[] {
  const joined: Message[] = [];
  for (const message of messages.filter(({ parts }) => parts.length > 0)) {
    const last = joined.at(-1);
    if (last?.role === message.role) joined[joined.length - 1] = { ...last, parts: [...last.parts, ...message.parts] };
    else joined.push(message);
  }
  return joined;
}

export const parsedInput = (json: string): Loose => {
  try {
    return record(JSON.parse(json));
  } catch {
    // A model may write broken JSON; what follows sees a call without input and complains about that.
    return {};
  }
};

/** Those that are numbers. */
export function optionalNumbers<Name extends string>(values: Record<Name, unknown>): Partial<Record<Name, number>> {
  const given = Object.entries(values).filter(([, value]) => typeof value === 'number');
  return Object.fromEntries(given) as Partial<Record<Name, number>>;
}
