// The Anthropic form of a model call: `/messages`, streamed.

import { type Loose, number, record, text } from '../../src/base/loose.ts';
import { thinksByItself } from '../../src/base/modelHabits.ts';
import type { Endpoint } from './endpoint.ts';
import {
  inputOf,
  type Listener,
  type Message,
  type ModelRequest,
  newCall,
  type Reply,
  type ReplyReader,
  type ToolCall,
} from './message.ts';
import { type Quirks, tolerated } from './quirks.ts';

/** An address without a version gets the first one. */
export const address = (baseUrl: string): string => `${/\/v\d+$/.test(baseUrl) ? baseUrl : `${baseUrl}/v1`}/messages`;

export const headers = ({ apiKey }: Endpoint): Record<string, string> => ({
  'x-api-key': apiKey,
  'anthropic-version': '2023-06-01',
});

/**
 * Tokens for thoughts, which count towards `max_tokens`: of the usual 32,000, `high` leaves 7,424
 * for the answer. An effort that isn't listed gets no budget.
 */
const thinkingBudgets: Record<string, number> = { low: 4096, medium: 10_240, high: 24_576 };
/**
 * Marks the end of what the provider may cache. `body` sets it on the instructions, `toWire` on
 * the newest block.
 */
const cached = { cache_control: { type: 'ephemeral' } };
const USUAL_LENGTH = 32_000;
/** Every model writes as much. */
const SAFE_LENGTH = 8192;

export function body(endpoint: Endpoint, request: ModelRequest, quirks: Quirks): Loose {
  const { model } = endpoint;
  const { system, messages, tools = [], temperature, json } = request;
  const thinking = thinksByItself(model) ? adaptiveThinking(endpoint, request) : budgetedThinking(endpoint, request);
  // Matches `claude-3-5-sonnet` and `claude-3-opus`, but not `claude-3-7-sonnet`. A short model
  // gets at most 8192 tokens, even if the request asks for more.
  const isShort = quirks.refused.has('max_tokens') || /claude-3-[^7]/.test(model);
  const longest = isShort ? SAFE_LENGTH : Number.POSITIVE_INFINITY;
  // Without instructions this is empty and `system` is left out, as an empty text block would be
  // refused.
  const instructions = [system, json && 'Answer with one JSON object and nothing else.'].filter(Boolean).join('\n\n');
  return {
    model,
    stream: true,
    max_tokens: Math.min(request.maxTokens ?? USUAL_LENGTH, longest),
    ...(instructions && { system: [{ type: 'text', text: instructions, ...cached }] }),
    messages: toWire(messages),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters })),
    }),
    ...tolerated({ temperature: thinking || thinksByItself(model) ? undefined : temperature, ...thinking }, quirks),
  };
}

/**
 * 'off' is told to the model only if the endpoint lists efforts. Any other effort that it doesn't
 * list sends nothing, which leaves the choice to the model.
 */
function adaptiveThinking({ efforts }: Endpoint, { effort }: ModelRequest): Loose | undefined {
  if (effort === 'off' && efforts.length > 0) return { thinking: { type: 'disabled' } };
  if (!effort || !efforts.includes(effort)) return undefined;
  return { thinking: { type: 'adaptive', display: 'summarized' }, output_config: { effort } };
}

function budgetedThinking({ efforts }: Endpoint, { effort = '', messages }: ModelRequest): Loose | undefined {
  const budget = efforts.includes(effort) ? thinkingBudgets[effort] : undefined;
  // A turn that has begun without thoughts can't have them later.
  const start = messages.findLastIndex((message) => message.role === 'user' && !message.steer);
  // `reply` sets `original` only when there were thoughts, and `Session` neither stores it nor
  // keeps it past a summary. So a turn that already has a reply goes on without thoughts after a
  // summary or a restart.
  const latest = messages.slice(start).findLast((message) => message.role === 'assistant');
  if (!budget || (latest && !latest.original)) return undefined;
  return { thinking: { type: 'enabled', budget_tokens: budget } };
}

/** Roles take turns here, beginning with the user: neighbours of one role become one message. */
function toWire(messages: readonly Message[]): Loose[] {
  const wire: { role: string; content: Loose[] }[] = [];
  for (const message of messages) {
    // Tool results travel as the user: two results and an addition by the person become one
    // message with three blocks.
    const role = message.role === 'assistant' ? 'assistant' : 'user';
    const last = wire.at(-1);
    if (last?.role === role) last.content.push(...blocksOf(message));
    else wire.push({ role, content: blocksOf(message) });
  }
  if (wire[0]?.role === 'assistant') wire.unshift({ role: 'user', content: [{ type: 'text', text: '…' }] });
  const newest = wire.at(-1)?.content;
  // Replaces the block instead of changing it: blocks of `original` are shared with the history,
  // and the mark must not stick there.
  if (newest?.length) newest[newest.length - 1] = { ...newest.at(-1), ...cached };
  return wire;
}

function blocksOf(message: Message): Loose[] {
  if (message.role === 'tool') {
    const { callId, content, isError } = message;
    return [{ type: 'tool_result', tool_use_id: callId, content, ...(isError && { is_error: true }) }];
  }
  // Empty text blocks are refused.
  const spoken = message.content.trim() ? [{ type: 'text', text: message.content.trimEnd() }] : [];
  if (message.role === 'user') return spoken.length > 0 ? spoken : [{ type: 'text', text: '…' }];
  // Signed thoughts are only accepted unchanged, so the kept blocks go out as they are, and
  // `content` and `calls` are not used. The array is copied because `toWire` may push to it.
  if (message.original) return [...message.original];
  const blocks = [...spoken, ...(message.calls ?? []).map(useOf)];
  return blocks.length > 0 ? blocks : [{ type: 'text', text: '…' }];
}

const useOf = (call: ToolCall): Loose => ({ type: 'tool_use', id: call.id, name: call.name, input: inputOf(call) });

/**
 * One part of a reply as it grows. `written` gathers text, thoughts or pieces of JSON, depending
 * on `type`; `start` is the block as it was announced.
 */
interface Block {
  readonly type: string;
  readonly start: Loose;
  written: string;
  signature: string;
}

/**
 * Builds a reply from stream events. `take` gathers blocks by position, along with the stop reason
 * and usage; `reply` puts them together, and gives nothing for a stream that broke off.
 */
export function reader(listener: Listener): ReplyReader {
  /** By the position that the provider names. */
  const begun = new Map<unknown, Block>();
  let stop = '';
  let isDone = false;
  let usage: Loose = {};

  const hear: Record<string, (block: Block, delta: Loose) => void> = {
    text_delta(block, delta) {
      block.written += text(delta.text);
      if (delta.text) listener.onText(text(delta.text));
    },
    thinking_delta(block, delta) {
      block.written += text(delta.thinking);
      listener.onReasoning?.(text(delta.thinking));
    },
    signature_delta(block, delta) {
      block.signature += text(delta.signature);
    },
    input_json_delta(block, delta) {
      block.written += text(delta.partial_json);
      listener.onInput?.(text(delta.partial_json));
    },
  };

  return {
    take(event) {
      if (event.type === 'message_start') usage = record(record(event.message).usage);
      if (event.type === 'content_block_start') {
        const start = record(event.content_block);
        const block = { type: text(start.type), start, written: '', signature: '' };
        begun.set(event.index, block);
        // A block may begin with text already. `start` can stand in for the delta, as both keep it
        // under `text`.
        if (text(start.text)) hear.text_delta?.(block, start);
      }
      const block = begun.get(event.index);
      const delta = record(event.delta);
      if (event.type === 'content_block_delta' && block) hear[text(delta.type)]?.(block, delta);
      if (event.type === 'message_delta') {
        stop = text(delta.stop_reason) || stop;
        // A null would wipe out a count from `message_start`: with 25 input tokens there and null
        // here, 25 stays.
        const told = Object.entries(record(event.usage)).filter(([, count]) => count !== null);
        usage = { ...usage, ...Object.fromEntries(told) };
      }
      isDone ||= event.type === 'message_stop';
    },
    reply() {
      // A stream that reached `message_stop` without a reason counts as `end_turn`. With neither,
      // no ending is found and there is no reply.
      const ending = endings[stop || (isDone ? 'end_turn' : '')];
      if (!ending) return undefined;
      // Makes each call once, so that `calls` and `original` share its id and the tool's result
      // finds its call.
      const blocks = [...begun.values()].map((block) => ({ ...block, call: callOf(block) }));
      const original = blocks.map(originalOf).filter((block) => block.type !== 'text' || text(block.text).trim());
      return {
        content: blocks.map(({ type, written }) => (type === 'text' ? written : '')).join(''),
        calls: blocks.flatMap(({ call }) => call ?? []),
        ...(original.some(({ type }) => text(type).endsWith('thinking')) && { original }),
        ending,
        usage: usageOf(usage),
      };
    },
  };
}

/** Whatever else ends a reply broke it off. */
const endings: Readonly<Record<string, Reply['ending']>> = {
  end_turn: 'whole',
  stop_sequence: 'whole',
  tool_use: 'whole',
  max_tokens: 'length',
  pause_turn: 'length',
  model_context_window_exceeded: 'full',
  refusal: 'filtered',
};

/**
 * Input that came in no deltas is taken from the block's start.
 */
const callOf = ({ type, start, written }: Block): ToolCall | undefined =>
  type === 'tool_use' ? newCall(text(start.name), written || JSON.stringify(record(start.input))) : undefined;

function originalOf({
  type,
  start,
  written,
  signature,
  call,
}: Block & { readonly call?: ToolCall | undefined }): Loose {
  // Rebuilt with the id from `newCall`, not the provider's: the tool's result will name that one.
  if (call) return useOf(call);
  if (type === 'text') return { type, text: written };
  // Other blocks, such as redacted thoughts, go back just as they began.
  return type === 'thinking' ? { type, thinking: written, signature } : start;
}

function usageOf(usage: Loose): Reply['usage'] {
  const read = number(usage.cache_read_input_tokens);
  const written = number(usage.cache_creation_input_tokens);
  // The provider counts cache reads apart from `input_tokens`, so they are added: 100 fresh and
  // 900 read make 1000, and the 900 are also told on their own.
  return {
    input_tokens: number(usage.input_tokens) + read,
    output_tokens: number(usage.output_tokens),
    ...(read > 0 && { cache_read_tokens: read }),
    ...(written > 0 && { cache_write_tokens: written }),
  };
}
