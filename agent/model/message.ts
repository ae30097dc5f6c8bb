// A conversation as the agent keeps it, whichever provider answers: messages, tool calls and what a reply carries.

import { sha256Hex } from '../../src/base/digest.ts';
import { jsonIn, type Loose, record } from '../../src/base/loose.ts';
import type { Usage } from '../contract.ts';

export interface ToolCall {
  readonly id: string;
  readonly name: string;
  /** JSON as the model wrote it, possibly broken. */
  readonly input: string;
  /** What the provider wants back with the call while the turn runs. Never stored. */
  readonly signature?: Loose;
}

const ID_LENGTH = 9;
const MAX_NAME = 64;

/** The name under which a tool is offered, and called: no provider takes a longer one or other characters. */
export function offeredName(name: string): string {
  const plain = name.replace(/[^\w-]/g, '_') || 'unknown';
  return plain.length <= MAX_NAME ? plain : `${plain.slice(0, MAX_NAME - 9)}_${sha256Hex(name).slice(0, 8)}`;
}

/**
 * Every provider takes such a call back, whichever made it. The id is our own: some give the same ones again in every
 * reply, others refuse all but nine letters and digits.
 */
export const newCall = (name: string, input: string): ToolCall => ({
  id: Array.from(crypto.getRandomValues(new Uint8Array(ID_LENGTH)), (byte) => (byte % 36).toString(36)).join(''),
  name: offeredName(name),
  input,
});

/** Empty when the model's JSON is broken. */
export const inputOf = ({ input }: ToolCall): Loose => record(jsonIn(input));

export interface UserMessage {
  readonly role: 'user';
  readonly content: string;
  /** The turn that it begins. */
  readonly turn?: string;
  /** Added while the turn ran: it begins no turn of its own. */
  readonly steer?: true;
}

export interface Thoughts {
  /** How they came, and go back: the name of a field, or "tags" for those within the reply's own text. */
  readonly as: string;
  readonly text: string;
}

export interface AssistantMessage {
  readonly role: 'assistant';
  readonly content: string;
  readonly calls?: readonly ToolCall[];
  /** The person stopped the turn here, or the model fell silent. */
  readonly isCutOff?: true;
  /** Some providers refuse their own tool calls without them, for as long as the conversation lasts. */
  readonly thoughts?: Thoughts;
  /**
   * The reply's parts in the provider's own form and order, signed thoughts among them. They count only behind the very
   * messages that they answered: they go back while the turn runs, and are never stored.
   */
  readonly original?: readonly Loose[];
  /** Who said it. */
  readonly model?: string;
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
  readonly thoughts?: Thoughts;
  readonly original?: readonly Loose[];
  /** "length": the provider's output limit cut the reply; "full": nothing more fits into the model's window. */
  readonly ending: 'whole' | 'length' | 'full' | 'filtered';
  readonly usage: Usage;
  /** The provider doesn't count. */
  readonly isUsageGuessed?: true;
}

/** Hears a reply while it arrives. */
export interface Listener {
  onText(text: string): void;
  onReasoning?(text: string): void;
  /** A piece of what a tool is called with. */
  onInput?(text: string): void;
  /** The provider has the request, and hasn't begun with it. */
  onQueued?(): void;
  /** What further requests took before the one whose usage stands in the reply. */
  onSpent?(usage: Usage): void;
}

/** Stands for the "[DONE]" with which some streams end. */
export const DONE: Loose = { type: 'done' };

/** Turns the events of one stream into a reply. */
export interface ReplyReader {
  take(event: Loose): void;
  /** Nothing when the stream ended before the reply did. */
  reply(): Reply | undefined;
}
