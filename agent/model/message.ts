// A conversation as the agent keeps it, whichever provider answers: messages, tool calls and what a reply carries.

import { type Loose, record } from '../../src/base/loose.ts';
import type { Usage } from '../contract.ts';

export interface ToolCall {
  readonly id: string;
  readonly name: string;
  /** JSON as the model wrote it, possibly broken. */
  readonly input: string;
  /** What the provider wants back with the call while the turn runs. Never stored. */
  readonly thoughts?: Loose;
}

const ID_LENGTH = 9;
const MAX_NAME = 64;

/**
 * Every provider takes such a call back, whichever made it. The id is our own: some give the same ones again in every
 * reply, others refuse all but nine letters and digits.
 */
export const newCall = (name: string, input: string): ToolCall => ({
  id: Array.from(crypto.getRandomValues(new Uint8Array(ID_LENGTH)), (byte) => (byte % 36).toString(36)).join(''),
  name: name.replace(/[^\w-]/g, '_').slice(0, MAX_NAME) || 'unknown',
  input,
});

/** Empty when the model's JSON is broken. */
export function inputOf({ input }: ToolCall): Loose {
  try {
    return record(JSON.parse(input));
  } catch {
    return {};
  }
}

export interface UserMessage {
  readonly role: 'user';
  readonly content: string;
  /** Added while the turn ran: it begins no turn of its own. */
  readonly steer?: true;
}

export interface AssistantMessage {
  readonly role: 'assistant';
  readonly content: string;
  readonly calls?: readonly ToolCall[];
  /** The person stopped the turn here, or the model fell silent. */
  readonly isCutOff?: true;
  /** Thoughts in the provider's own form: some want them back while the turn runs. Never stored. */
  readonly thoughts?: string | readonly Loose[];
}

export interface ToolMessage {
  readonly role: 'tool';
  readonly callId: string;
  readonly content: string;
  readonly isError?: true;
}

export type Message = UserMessage | AssistantMessage | ToolMessage;

export interface ToolDescription {
  readonly name: string;
  readonly description: string;
  /** JSON schema of the input. */
  readonly parameters: Loose;
}

export interface ModelRequest {
  readonly system: string;
  readonly messages: readonly Message[];
  readonly tools?: readonly ToolDescription[];
  readonly effort?: string | undefined;
  readonly temperature?: number | undefined;
  /** Thoughts included. A reply that is longer ends there. */
  readonly maxTokens?: number | undefined;
  /** Ask for one JSON object. */
  readonly json?: boolean;
}

export interface Reply {
  readonly content: string;
  readonly calls: readonly ToolCall[];
  readonly thoughts?: AssistantMessage['thoughts'];
  /** "length": the provider's output limit cut the reply. */
  readonly ending: 'whole' | 'length' | 'filtered';
  readonly usage: Usage;
}

/** Hears a reply while it arrives. */
export interface Listener {
  onText(text: string): void;
  onReasoning?(text: string): void;
  /** A piece of what a tool is called with. */
  onInput?(text: string): void;
}

/** Turns the events of one stream into a reply. */
export interface ReplyReader {
  take(event: Loose): void;
  /** Nothing when the stream ended before the reply did. */
  reply(): Reply | undefined;
}
