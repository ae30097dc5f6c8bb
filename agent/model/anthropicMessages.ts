// The Anthropic form of a model call: `/messages`, streamed.

import { type Loose, number, record, text } from '../../src/base/loose.ts';
import type { Endpoint } from './endpoint.ts';
import {
  inputOf,
  type Listener,
  type Message,
  type ModelRequest,
  newCall,
  type Reply,
  type ReplyReader,
} from './message.ts';

/** An address without a version gets the first one. */
export const address = (baseUrl: string): string => `${/\/v\d+$/.test(baseUrl) ? baseUrl : `${baseUrl}/v1`}/messages`;

export const headers = ({ apiKey }: Endpoint): Record<string, string> => ({
  'x-api-key': apiKey,
  'anthropic-version': '2023-06-01',
});

const thinkingBudgets: Record<string, number> = { low: 4096, medium: 10_240, high: 24_576 };
const cached = { cache_control: { type: 'ephemeral' } };

export function body({ model, efforts }: Endpoint, request: ModelRequest): Loose {
  const { system, messages, tools = [], temperature, json, effort = '' } = request;
  const budget = efforts.includes(effort) ? thinkingBudgets[effort] : undefined;
  const longest = /claude-3-[^7]/.test(model) ? 8192 : 32_000;
  const instructions = [system, json && 'Answer with one JSON object and nothing else.'].filter(Boolean).join('\n\n');
  return {
    model,
    stream: true,
    max_tokens: request.maxTokens ?? longest,
    ...(instructions && { system: [{ type: 'text', text: instructions, ...cached }] }),
    messages: toWire(messages),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters })),
    }),
    ...(temperature !== undefined && !budget && { temperature }),
    ...(budget && { thinking: { type: 'enabled', budget_tokens: budget } }),
  };
}

/** Roles take turns here, beginning with the user: neighbours of one role become one message. */
function toWire(messages: readonly Message[]): Loose[] {
  const wire: { role: string; content: Loose[] }[] = [];
  for (const message of messages) {
    const role = message.role === 'assistant' ? 'assistant' : 'user';
    const last = wire.at(-1);
    if (last?.role === role) last.content.push(...blocksOf(message));
    else wire.push({ role, content: blocksOf(message) });
  }
  if (wire[0]?.role === 'assistant') wire.unshift({ role: 'user', content: [{ type: 'text', text: '…' }] });
  const newest = wire.at(-1)?.content;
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
  const { calls = [], thoughts } = message;
  const blocks = [
    ...(Array.isArray(thoughts) ? thoughts : []),
    ...spoken,
    ...calls.map((call) => ({ type: 'tool_use', id: call.id, name: call.name, input: inputOf(call) })),
  ];
  return blocks.length > 0 ? blocks : [{ type: 'text', text: '…' }];
}

interface Block {
  readonly type: string;
  readonly start: Loose;
  written: string;
  signature: string;
}

export function reader(listener: Listener): ReplyReader {
  /** By the position that the provider names. */
  const begun = new Map<unknown, Block>();
  let stop = '';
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
        if (text(start.text)) hear.text_delta?.(block, start);
      }
      const block = begun.get(event.index);
      const delta = record(event.delta);
      if (event.type === 'content_block_delta' && block) hear[text(delta.type)]?.(block, delta);
      if (event.type === 'message_delta') {
        stop = text(delta.stop_reason) || stop;
        usage = { ...usage, ...record(event.usage) };
      }
    },
    reply() {
      if (!stop) return undefined;
      const blocks = [...begun.values()];
      const thoughts = blocks.filter(({ type }) => type.endsWith('thinking')).map(thoughtOf);
      return {
        content: blocks.map(({ type, written }) => (type === 'text' ? written : '')).join(''),
        calls: blocks.filter(({ type }) => type === 'tool_use').map(callOf),
        ...(thoughts.length > 0 && { thoughts }),
        ending: endings[stop] ?? 'whole',
        usage: usageOf(usage),
      };
    },
  };
}

const endings: Record<string, Reply['ending']> = { max_tokens: 'length', refusal: 'filtered' };

const callOf = ({ start, written }: Block) => newCall(text(start.name), written || JSON.stringify(record(start.input)));

const thoughtOf = ({ type, start, written, signature }: Block): Loose =>
  type === 'thinking' ? { type, thinking: written, signature } : start;

function usageOf(usage: Loose): Reply['usage'] {
  const read = number(usage.cache_read_input_tokens);
  const written = number(usage.cache_creation_input_tokens);
  return {
    input_tokens: number(usage.input_tokens) + read,
    output_tokens: number(usage.output_tokens),
    ...(read > 0 && { cache_read_tokens: read }),
    ...(written > 0 && { cache_write_tokens: written }),
  };
}
