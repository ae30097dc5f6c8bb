// The history as a model gets it: every tool call has its result, every message its reply, and all of it fits into the
// model's window. What the person asked for first, and last, always stays word for word.

import { UNKNOWN_TOOL_RESULT_TEXT } from '../contract.ts';
import type { AssistantMessage, Message, ToolMessage } from '../model/message.ts';
import type { Session } from './session.ts';
import { shorten } from './shorten.ts';

/** Chinese takes three bytes a character, English about four a token. What the provider counts corrects the guess. */
const BYTES_PER_TOKEN = 3.5;
const CUT_OFF_NOTE = '[This reply was cut off here.]';
const UNANSWERED_NOTE = '[This turn was interrupted before a reply.]';
const DEFAULT_WINDOW: Window = { tokens: 128_000, overhead: 0, threshold: 1 };
/** Share of the window that stays as it was said when the rest is summarised. */
const KEPT_SHARE = 0.3;
/** Share of the window that a model gets to read for a summary. */
const SUMMARY_SHARE = 0.6;
/** Characters for each token of the window: of a request that is kept word for word, and of an excerpt without a summary. */
const REQUEST_CHARS = 0.2;
const EXCERPT_CHARS = 0.5;
const MAX_EXCERPT = { user: 8000, assistant: 2000, tool: 2000 };
const SHORTEST_CONTENT = 500;

export const SUMMARY_INSTRUCTIONS = `You keep the memory of an agent at work. Summarise the conversation below so that the agent can go on without having read it: what the user wants, decisions and preferences, what was done and with which result, names of files and commands that matter, and what is still open. Take over whatever still matters from an earlier summary. Write in the language of the conversation, at most 800 words, and nothing but the summary.`;

export const tokensIn = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);

const sizes = new WeakMap<Message, number>();

function tokensOf(message: Message): number {
  const known = sizes.get(message);
  if (known !== undefined) return known;
  const size = 8 + tokensIn(message.content) + (message.role === 'assistant' ? tokensBeside(message) : 0);
  sizes.set(message, size);
  return size;
}

/** Thoughts go back with calls. */
function tokensBeside({ calls = [], thoughts, original }: AssistantMessage): number {
  if (original) return tokensIn(JSON.stringify(original));
  const written = calls.map(({ name, input }) => name + input);
  return tokensIn([...written, calls.length > 0 ? (thoughts?.text ?? '') : ''].join(''));
}

export const totalOf = (messages: readonly Message[]) => messages.reduce((sum, message) => sum + tokensOf(message), 0);

export function historyFor(session: Session, window = DEFAULT_WINDOW): Message[] {
  const { summary, messages } = session.recent;
  const remembered = [`[Summary of the conversation so far]\n${summary}`, ...requestsBefore(session, 0, window)];
  const history = [
    ...(summary ? [{ role: 'user' as const, content: remembered.join('\n\n') }] : []),
    ...repaired(messages),
  ];
  return session.density ? fitted(history, window.tokens / session.density - window.overhead) : history;
}

function requestsBefore(session: Session, position: number, { tokens }: Window): string[] {
  const longest = (tokens / (session.density ?? 1)) * REQUEST_CHARS;
  const [first, latest] = session.requestsBefore(position).map((request) => shorten(request, longest));
  return [
    first && `[The user's first message, word for word]\n${first}`,
    latest && `[The user's latest message before this point, word for word]\n${latest}`,
  ].filter((request) => request !== undefined);
}

/** The newest messages can't be summarised: if they are too long by themselves, their longest contents lose their middle. */
function fitted(messages: Message[], tokens: number): Message[] {
  let limit = messages.reduce((longest, { content }) => Math.max(longest, content.length), 0);
  let shown = messages;
  while (totalOf(shown) > tokens && limit > SHORTEST_CONTENT) {
    limit = Math.floor(limit / 2);
    shown = messages.map((message) =>
      message.content.length > limit ? { ...message, content: shorten(message.content, limit) } : message,
    );
  }
  return shown;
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
  calls.map(({ id }) => results.get(id) ?? { role: 'tool', callId: id, content: UNKNOWN_TOOL_RESULT_TEXT });

export interface Window {
  readonly tokens: number;
  /** Instructions and tools, which every call carries. */
  readonly overhead: number;
  /** Share of the window at which older messages are summarised. */
  readonly threshold: number;
  /** How much the model that summarises reads at most; absent: as much as this one. */
  readonly summaryTokens?: number;
}

export interface Compaction {
  readonly before_tokens: number;
  readonly after_tokens: number;
  readonly dropped_messages: number;
}

/**
 * Makes room when the history outgrows the window, or in any case when the provider refused it: the older part becomes
 * a summary, made by `summarise`, which answers nothing if it can't. Nothing when everything stays as it is.
 */
export async function makeRoom(
  session: Session,
  window: Window,
  isRefused: boolean,
  summarise: (conversation: string) => Promise<string>,
): Promise<Compaction | undefined> {
  const density = session.density ?? 1;
  const size = () => window.overhead + totalOf(historyFor(session, window));
  const before = size();
  if (!isRefused && before * density <= window.tokens * window.threshold) return undefined;
  const { messages, summary: known } = session.recent;
  const count = oldestToDrop(messages, Math.min(window.tokens / density, before) * KEPT_SHARE);
  if (count <= 0) return undefined;

  const summary = await summaryOf(session, count, window, summarise);
  // Little was said: its summary would only take more room.
  if (tokensIn(summary) >= tokensIn(known) + totalOf(messages.slice(0, count))) return undefined;
  session.summarise(summary, count);
  return {
    before_tokens: Math.round(before * density),
    after_tokens: Math.round(size() * density),
    dropped_messages: count,
  };
}

/** In as many steps as it takes: each reads the summary so far and the person's requests whole. */
async function summaryOf(
  session: Session,
  count: number,
  window: Window,
  summarise: (conversation: string) => Promise<string>,
): Promise<string> {
  const { summary, messages } = session.recent;
  const requests = requestsBefore(session, count, window);
  const readable = Math.min(window.tokens, window.summaryTokens ?? window.tokens) / (session.density ?? 1);
  let told = summary;
  for (const portion of portionsOf(messages.slice(0, count).map(excerptOf), readable * SUMMARY_SHARE)) {
    const sofar = told && `[Summary of what came before]\n${told}`;
    const answer = await summarise([sofar, ...requests, `[The conversation]\n${portion}`].filter(Boolean).join('\n\n'));
    const limit = Math.floor(readable * EXCERPT_CHARS);
    told = answer.trim() || shorten([told, shorten(portion, limit / 2)].filter(Boolean).join('\n\n'), limit);
  }
  return told;
}

function portionsOf(excerpts: readonly string[], tokens: number): string[] {
  const portions: string[] = [];
  let room = 0;
  for (const excerpt of excerpts) {
    const size = tokensIn(excerpt);
    if (size > room) {
      portions.push(excerpt);
      room = tokens;
    } else portions[portions.length - 1] += `\n\n${excerpt}`;
    room -= size;
  }
  return portions;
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
  const { role, content } = message;
  const calls = role === 'assistant' ? (message.calls ?? []).map(({ name, input }) => `${name} ${input}`) : [];
  return [content, ...calls].map((part) => `${role}: ${shorten(part, MAX_EXCERPT[role])}`).join('\n');
}
