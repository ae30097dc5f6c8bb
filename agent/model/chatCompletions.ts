// The OpenAI-compatible form of a model call: `/chat/completions`, streamed.

import { outputTokensOf } from '../../src/base/billing/outputTokens.ts';
import { isRecord, type Loose, list, number, record, text } from '../../src/base/loose.ts';
import { isReasoningOnly } from '../../src/base/modelHabits.ts';
import type { ThinkingFormat } from '../contract.ts';
import type { Endpoint } from './endpoint.ts';
import { refusalInStream } from './failure.ts';
import {
  type AssistantMessage,
  DONE,
  inputOf,
  type Listener,
  type Message,
  type ModelRequest,
  newCall,
  type Reply,
  type ReplyReader,
  type Thoughts,
  type ToolCall,
} from './message.ts';
import { type Quirks, tolerated } from './quirks.ts';
import { ThoughtTags } from './thoughtTags.ts';

export const address = (baseUrl: string): string =>
  baseUrl.endsWith('/chat/completions') ? baseUrl : `${baseUrl}/chat/completions`;

/**
 * Without a key there is no authorization header at all, rather than an empty "Bearer".
 */
export const headers = ({ apiKey }: Endpoint): Record<string, string> =>
  apiKey ? { authorization: `Bearer ${apiKey}` } : {};

const thinkingParameters: Record<ThinkingFormat, (on: boolean) => Loose> = {
  enable_thinking: (on) => ({ enable_thinking: on }),
  thinking: (on) => ({ thinking: { type: on ? 'enabled' : 'disabled' } }),
};

/**
 * answerOf calls this anew for each try with the same quirks object, so what a refusal taught
 * shows up in the next body. Parameters left undefined here vanish when the body is turned into
 * JSON.
 */
export function body(endpoint: Endpoint, request: ModelRequest, quirks: Quirks): Loose {
  const { model } = endpoint;
  const { system, messages, tools = [], temperature, json } = request;
  const isStrict = isReasoningOnly(model);
  const maxTokens = request.maxTokens ?? quirks.outputLimit;
  // A refusal of "max_tokens" renames the limit instead of dropping it, so the caller's bound
  // still reaches the server.
  const limit = isStrict || quirks.refused.has('max_tokens') ? 'max_completion_tokens' : 'max_tokens';
  return {
    model,
    stream: true,
    messages: [
      ...(system ? [{ role: 'system', content: system }] : []),
      ...messages.map((message) => toWire(message, quirks)),
    ],
    ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
    ...tolerated(
      {
        stream_options: { include_usage: true },
        temperature: isStrict ? undefined : temperature,
        [limit]: maxTokens,
        response_format: json ? { type: 'json_object' } : undefined,
        ...thinkingOf(endpoint, request.effort),
      },
      quirks,
    ),
  };
}

/**
 * With efforts "off" and "high" and the format enable_thinking, "high" gives enable_thinking: true
 * alone; with "low" and "high" declared, reasoning_effort: "high" is added. "off" gives
 * enable_thinking: false, or nothing where no format is known.
 */
function thinkingOf({ efforts, thinkingFormat }: Endpoint, effort: string | undefined): Loose {
  if (!effort || efforts.length === 0) return {};
  const parameters = thinkingFormat && thinkingParameters[thinkingFormat];
  const isOn = effort !== 'off';
  // Beside a mere switch, "high" is no effort but its name for "on".
  const takesEffort = !parameters || efforts.some((known) => known !== 'off' && known !== 'high');
  // An effort that the model doesn't declare still turns the switch on, but its name isn't sent.
  return {
    ...parameters?.(isOn),
    ...(isOn && takesEffort && efforts.includes(effort) && { reasoning_effort: effort }),
  };
}

function toWire(message: Message, quirks: Quirks): Loose {
  if (message.role === 'user') return { role: 'user', content: message.content };
  if (message.role === 'tool') {
    const { callId, content, isError } = message;
    // This form has no other sign of it.
    return { role: 'tool', tool_call_id: callId, content: isError ? `Error: ${content}` : content };
  }
  const { content, calls = [] } = message;
  // Thoughts go back only beside tool calls, so a plain answer is sent as bare content.
  if (calls.length === 0) return { role: 'assistant', content };
  return {
    role: 'assistant',
    content,
    ...thoughtsOf(message, quirks),
    tool_calls: calls.map((call) => ({
      id: call.id,
      type: 'function',
      function: { name: call.name, arguments: argumentsOf(call) },
      // Gemini refuses its own calls without it.
      ...(call.signature && { extra_content: call.signature }),
    })),
  };
}

/** Some servers refuse a history with broken JSON. */
const argumentsOf = (call: ToolCall) => (Object.keys(inputOf(call)).length > 0 ? call.input : '{}');

const textPart = (written: string) => ({ type: 'text', text: written });

/** Thoughts go back as they came; these ways are more than a field of their own. */
const withinContent: Readonly<Record<string, (thoughts: string, content: string) => Loose>> = {
  tags: (thoughts, content) => ({ content: `<think>${thoughts}</think>\n\n${content}` }),
  // Empty content adds no text part, so only the thinking part is sent.
  parts: (thoughts, content) => ({
    content: [{ type: 'thinking', thinking: [textPart(thoughts)] }, ...(content ? [textPart(content)] : [])],
  }),
};

/** Models that think between tool calls refuse a history without these thoughts. */
function thoughtsOf({ thoughts, original, content }: AssistantMessage, { refused, wantsThoughts }: Quirks): Loose {
  // The order decides: a server that wants thoughts gets the field even when there are none, with
  // "…" in their place. Next come the provider's own details, and last the plain thoughts, unless
  // their way was refused.
  if (wantsThoughts) return { reasoning_content: thoughts?.text || '…' };
  if (original && !refused.has('reasoning_details')) return { reasoning_details: original };
  if (!thoughts || refused.has(thoughts.as)) return {};
  // toWire spreads this behind its own content, so "tags" and "parts" replace that content. Any
  // other name becomes a field beside it, such as reasoning_content.
  return withinContent[thoughts.as]?.(thoughts.text, content) ?? { [thoughts.as]: thoughts.text };
}

/**
 * A tool call while its pieces arrive. The index and the given id serve only to match pieces; the
 * reply gets a fresh id from newCall.
 */
interface BegunCall {
  readonly index: unknown;
  readonly givenId: string;
  name: string;
  input: string;
  signature?: Loose;
}

/**
 * Each stream needs its own reader, since all state lives in this closure. Events go to take in
 * the order of arrival, and reply comes once after the last, because it also flushes what the tag
 * splitter still holds.
 */
export function reader(listener: Listener): ReplyReader {
  let content = '';
  let thoughts: Thoughts | undefined;
  const details: Loose[] = [];
  let finish = '';
  let isDone = false;
  let usage: Loose = {};
  const calls: BegunCall[] = [];
  const tags = new ThoughtTags();

  // The first thought fixes the way in which all go back; later ones that arrive differently are
  // joined to the same text.
  function think(as: string, thought: string): void {
    if (!thought) return;
    thoughts = { as: thoughts?.as ?? as, text: (thoughts?.text ?? '') + thought };
    listener.onReasoning?.(thought);
  }

  function speak(said: string): void {
    if (!said) return;
    content += said;
    listener.onText(said);
  }

  function takeText(written: string): void {
    const { thought, said } = tags.take(written);
    think('tags', thought);
    speak(said);
  }

  /** Of Mistral's thinking models, a list of parts. */
  function takePart(part: Loose): void {
    if (part.type === 'thinking') for (const thought of list(part.thinking)) think('parts', text(record(thought).text));
    else takeText(text(part.text));
  }

  // The pieces {index 0, id "a", name "read", arguments '{"p'} and {index 0, arguments '":1}'} end
  // as one call with the input '{"p":1}'.
  function takeCall(part: Loose): void {
    const { name, arguments: input } = record(part.function);
    // Some servers leave the position out and tell calls apart by their ids.
    const begun = calls.findLast(({ index, givenId }) =>
      typeof part.index === 'number' ? index === part.index : !part.id || givenId === part.id,
    );
    // Others give every call the first position.
    const isAnother = part.id && name && begun?.name && begun.givenId !== part.id;
    // If "a" and "b" both come named at index 0, "b" opens a second call. Later pieces at index 0
    // then join "b", as the search runs from the end.
    const call = (!isAnother && begun) || { index: part.index, givenId: text(part.id), name: '', input: '' };
    if (call !== begun) calls.push(call);
    // The first name stays, so a server that repeats it in every piece doesn't double it.
    call.name ||= text(name);
    if (part.extra_content) call.signature = record(part.extra_content);
    const piece = isRecord(input) ? JSON.stringify(input) : text(input);
    call.input += piece;
    // askModel counts these pieces too, towards its limit on length and its guess of the usage.
    listener.onInput?.(piece);
  }

  return {
    take(event) {
      // Compared by identity: eventsOf hands over this very constant. It carries no choices, so
      // the rest of the method changes nothing for it.
      if (event === DONE) isDone = true;
      const choice = record(list(event.choices)[0]);
      if (choice.error) throw refusalInStream(choice.error);
      // Usage may come in an event of its own without choices; events that lack it keep the last
      // one known.
      usage = record(event.usage ?? choice.usage ?? usage);
      // Servers that can't stream answer with one whole message.
      const part = record(choice.delta ?? choice.message);
      // Only the first field with text is read, so a thought sent under both names isn't heard
      // twice.
      const field = ['reasoning_content', 'reasoning'].find((name) => text(part[name]));
      if (field) think(field, text(part[field]));
      for (const detail of list(part.reasoning_details)) addDetail(details, record(detail));
      if (Array.isArray(part.content)) for (const piece of part.content) takePart(record(piece));
      else takeText(text(part.content));
      // A refusal is shown as ordinary text and skips the search for tags.
      speak(text(part.refusal));
      for (const call of list(part.tool_calls)) takeCall(record(call));
      finish = text(choice.finish_reason) || finish;
    },
    reply() {
      // A stated reason outranks "[DONE]", which counts as a whole reply only when no reason came.
      // An unknown reason gives no reply, and askModel then reports a lost connection.
      const ending = finish ? endingOf(finish) : isDone && 'whole';
      if (!ending) return undefined;
      // Must run before content and thoughts are read below, or the held-back tail would be
      // missing from the reply.
      const { thought, said } = tags.end();
      think('tags', thought);
      speak(said);
      return {
        content,
        calls: calls.map(({ name, input, signature }) => ({
          ...newCall(name, input),
          ...(signature && { signature }),
        })),
        ...(thoughts && { thoughts }),
        ...(details.length > 0 && { original: details }),
        ending,
        usage: usageOf(usage),
      };
    },
  };
}

/** Signed thoughts come in pieces, and go back in one. */
function addDetail(details: Loose[], piece: Loose): void {
  // Only neighbours of the same type and index are joined, which keeps the provider's order.
  const last = details.at(-1);
  if (!last || last.type !== piece.type || last.index !== piece.index) {
    details.push(piece);
    return;
  }
  // Text and summary are strung together, while other fields take the newer value: "ab" and then
  // "cd" with a signature become "abcd" with that signature.
  const joined = ['text', 'summary'].filter((name) => text(piece[name]));
  const texts = Object.fromEntries(joined.map((name) => [name, text(last[name]) + text(piece[name])]));
  details[details.length - 1] = { ...last, ...piece, ...texts };
}

/** In the words of many servers. Whatever else ends a reply broke it off, such as "insufficient_system_resource". */
const endings: readonly (readonly [RegExp, Reply['ending']])[] = [
  [/context_window|model_length/i, 'full'],
  [/length|max_tokens|truncat/i, 'length'],
  [/content_filter|sensitive|safety|refusal|recitation|prohibited/i, 'filtered'],
  [/stop|end|eos|done|complete|tool|function/i, 'whole'],
];

/**
 * The first row that fits wins: "model_length" also contains "length", yet must mean "full".
 */
const endingOf = (finish: string) => endings.find(([words]) => words.test(finish))?.[1];

/**
 * Cached tokens are sought in the details first, then in prompt_cache_hit_tokens, then in
 * cached_tokens. They stay part of the input: 1000 prompt tokens with 800 cached give input_tokens
 * 1000 and cache_read_tokens 800.
 */
function usageOf(usage: Loose): Reply['usage'] {
  const named = number(usage.prompt_cache_hit_tokens, number(usage.cached_tokens));
  const cached = number(record(usage.prompt_tokens_details).cached_tokens, named);
  const reasoning = number(record(usage.completion_tokens_details).reasoning_tokens);
  return {
    input_tokens: number(usage.prompt_tokens),
    output_tokens: outputTokensOf(usage),
    ...(cached > 0 && { cache_read_tokens: cached }),
    ...(reasoning > 0 && { reasoning_tokens: reasoning }),
  };
}
