// The history as a model gets it: every tool call has its result, every message its reply, and all of it fits into the
// model's window.

import { INTERRUPTED_TOOL_RESULT_TEXT } from '../contract.ts';
import type { AssistantMessage, Message, ToolMessage } from '../model/message.ts';
import type { Session } from './session.ts';

/** Chinese takes three bytes a character, English about four a token: one rule that errs on the safe side for both. */
const BYTES_PER_TOKEN = 3.5;
const CUT_OFF_NOTE = '[This reply was cut off here.]';
const UNANSWERED_NOTE = '[This turn was interrupted before a reply.]';
/** Share of the window that stays as it was said when the rest is summarised. */
const KEPT_SHARE = 0.3;
const MAX_REQUEST_CHARS = 4000;
const MAX_EXCERPT_CHARS = 2000;

export const SUMMARY_INSTRUCTIONS = `You keep the memory of an agent at work. Summarise the conversation below so that the agent can go on without having read it: what the user wants, decisions and preferences, what was done and with which result, names of files and commands that matter, and what is still open. Write in the language of the conversation, at most 800 words, and nothing but the summary.`;

export const tokensIn = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);

const sizes = new WeakMap<Message, number>();

function tokensOf(message: Message): number {
  const known = sizes.get(message);
  if (known !== undefined) return known;
  const calls = message.role === 'assistant' ? (message.calls ?? []) : [];
  const size = 8 + tokensIn(message.content) + calls.reduce((sum, { name, input }) => sum + tokensIn(name + input), 0);
  sizes.set(message, size);
  return size;
}

const totalOf = (messages: readonly Message[]) => messages.reduce((sum, message) => sum + tokensOf(message), 0);

export function historyFor(session: Session): Message[] {
  const { summary, messages } = session.recent;
  const remembered = `[Summary of the conversation so far]\n${summary}`;
  return [...(summary ? [{ role: 'user' as const, content: remembered }] : []), ...repaired(messages)];
}

/** Gives interrupted calls a result, drops results without a call, and says where a turn or a reply was cut off. */
export function repaired(messages: readonly Message[]): Message[] {
  const results = new Map(
    messages.flatMap((message) => (message.role === 'tool' ? [[message.callId, message] as const] : [])),
  );
  const whole: Message[] = [];
  for (const message of messages) {
    if (message.role === 'assistant') whole.push(spoken(message), ...resultsOf(message, results));
    if (message.role !== 'user') continue;
    const isAnswered = (whole.at(-1)?.role ?? 'assistant') === 'assistant';
    if (!isAnswered && !message.steer) whole.push({ role: 'assistant', content: UNANSWERED_NOTE });
    whole.push(message);
  }
  return whole;
}

const spoken = (message: AssistantMessage): AssistantMessage =>
  message.isCutOff ? { ...message, content: `${message.content}\n${CUT_OFF_NOTE}` } : message;

const resultsOf = ({ calls = [] }: AssistantMessage, results: ReadonlyMap<string, ToolMessage>): ToolMessage[] =>
  calls.map(({ id }) => results.get(id) ?? { role: 'tool', callId: id, content: INTERRUPTED_TOOL_RESULT_TEXT });

export interface Window {
  readonly tokens: number;
  /** Instructions and tools, which every call carries. */
  readonly overhead: number;
  /** Share of the window at which older messages are summarised. */
  readonly threshold: number;
}

export interface Compaction {
  readonly before_tokens: number;
  readonly after_tokens: number;
  readonly dropped_messages: number;
}

/**
 * Makes room when the history outgrows the window, or in any case when the provider refused it: the older part becomes
 * a summary, made by `summarise`. Nothing when everything stays as it is.
 */
export async function makeRoom(
  session: Session,
  window: Window,
  isRefused: boolean,
  summarise: (conversation: string) => Promise<string>,
): Promise<Compaction | undefined> {
  const { summary, messages } = session.recent;
  const before = window.overhead + totalOf(messages) + tokensIn(summary);
  if (!isRefused && before <= window.tokens * window.threshold) return undefined;
  const count = oldestToDrop(messages, Math.min(window.tokens, before) * KEPT_SHARE);
  if (count <= 0) return undefined;

  const older = messages.slice(0, count);
  const conversation = [summary, ...older.map(excerptOf)].filter(Boolean).join('\n\n').slice(-window.tokens);
  const request = older.findLast((message) => message.role === 'user')?.content.slice(-MAX_REQUEST_CHARS);
  const lastWords = request ? `\n\nThe user's last message before this point, word for word:\n${request}` : '';
  session.summarise(`${await summarise(conversation)}${lastWords}`, count);
  const after = window.overhead + totalOf(historyFor(session));
  return { before_tokens: before, after_tokens: after, dropped_messages: count };
}

/** How many messages go so that the rest fits, without parting a tool call from its results. */
function oldestToDrop(messages: readonly Message[], allowed: number): number {
  let kept = 0;
  let count = messages.length;
  while (count > 0) {
    kept += tokensOf(messages[count - 1] as Message);
    if (kept > allowed) break;
    count--;
  }
  while (messages[count]?.role === 'tool') count++;
  // The newest message is what the model has to answer.
  return Math.min(
    count,
    messages.findLastIndex((message) => message.role !== 'tool'),
  );
}

function excerptOf(message: Message): string {
  const calls = message.role === 'assistant' ? (message.calls ?? []).map(({ name, input }) => `${name} ${input}`) : [];
  return [message.content, ...calls].map((part) => `${message.role}: ${part.slice(0, MAX_EXCERPT_CHARS)}`).join('\n');
}
