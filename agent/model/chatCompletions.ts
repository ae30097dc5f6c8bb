// The OpenAI-compatible form of a model call: `/chat/completions`, streamed.

import { isRecord, type Loose, list, number, record, text } from '../../src/base/loose.ts';
import type { ThinkingFormat } from '../contract.ts';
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

export const address = (baseUrl: string): string =>
  baseUrl.endsWith('/chat/completions') ? baseUrl : `${baseUrl}/chat/completions`;

export const headers = ({ apiKey }: Endpoint): Record<string, string> =>
  apiKey ? { authorization: `Bearer ${apiKey}` } : {};

/** These refuse "max_tokens" and any temperature but their own. */
const reasoningOnly = /(?:^|\/)(?:o\d|gpt-5)/;

const thinkingParameters: Record<ThinkingFormat, (on: boolean) => Loose> = {
  enable_thinking: (on) => ({ enable_thinking: on }),
  thinking: (on) => ({ thinking: { type: on ? 'enabled' : 'disabled' } }),
};

export function body(endpoint: Endpoint, request: ModelRequest): Loose {
  const { model } = endpoint;
  const { system, messages, tools = [], temperature, maxTokens, json } = request;
  const isStrict = reasoningOnly.test(model);
  return {
    model,
    stream: true,
    stream_options: { include_usage: true },
    messages: [...(system ? [{ role: 'system', content: system }] : []), ...messages.map(toWire)],
    ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
    ...(temperature !== undefined && !isStrict && { temperature }),
    ...(maxTokens && { [isStrict ? 'max_completion_tokens' : 'max_tokens']: maxTokens }),
    ...(json && { response_format: { type: 'json_object' } }),
    ...thinkingOf(endpoint, request.effort),
  };
}

function thinkingOf({ efforts, thinkingFormat }: Endpoint, effort: string | undefined): Loose {
  if (!effort || efforts.length === 0) return {};
  const parameters = thinkingFormat && thinkingParameters[thinkingFormat];
  if (parameters) return parameters(effort !== 'off');
  return efforts.includes(effort) ? { reasoning_effort: effort } : {};
}

function toWire(message: Message): Loose {
  if (message.role === 'user') return { role: 'user', content: message.content };
  if (message.role === 'tool') {
    const { callId, content, isError } = message;
    // This form has no other sign of it.
    return { role: 'tool', tool_call_id: callId, content: isError ? `Error: ${content}` : content };
  }
  const { content, calls = [], thoughts } = message;
  if (calls.length === 0) return { role: 'assistant', content };
  return {
    role: 'assistant',
    content,
    // Models that think between tool calls refuse a history without these thoughts.
    ...(typeof thoughts === 'string' && { reasoning_content: thoughts }),
    tool_calls: calls.map((call) => ({
      id: call.id,
      type: 'function',
      function: { name: call.name, arguments: argumentsOf(call) },
      // Gemini refuses its own calls without it.
      ...(call.thoughts && { extra_content: call.thoughts }),
    })),
  };
}

/** Some servers refuse a history with broken JSON. */
const argumentsOf = (call: ToolCall) => (Object.keys(inputOf(call)).length > 0 ? call.input : '{}');

export function reader(listener: Listener): ReplyReader {
  let content = '';
  let thoughts = '';
  let finish = '';
  let usage: Loose = {};
  const calls: { index: unknown; givenId: string; name: string; input: string; thoughts?: Loose }[] = [];

  function takeCall(part: Loose): void {
    const { name, arguments: input } = record(part.function);
    // Some servers leave the position out and tell calls apart by their ids.
    const begun = calls.findLast(({ index, givenId }) =>
      typeof part.index === 'number' ? index === part.index : !part.id || givenId === part.id,
    );
    // Others give every call the first position.
    const isAnother = part.id && name && begun?.name && begun.givenId !== part.id;
    const call = (!isAnother && begun) || { index: part.index, givenId: text(part.id), name: '', input: '' };
    if (call !== begun) calls.push(call);
    call.name ||= text(name);
    if (part.extra_content) call.thoughts = record(part.extra_content);
    const piece = isRecord(input) ? JSON.stringify(input) : text(input);
    call.input += piece;
    listener.onInput?.(piece);
  }

  return {
    take(event) {
      if (event.usage) usage = record(event.usage);
      const choice = record(list(event.choices)[0]);
      // Servers that can't stream answer with one whole message.
      const part = record(choice.delta ?? choice.message);
      const thought = text(part.reasoning_content) || text(part.reasoning);
      if (thought) {
        thoughts += thought;
        listener.onReasoning?.(thought);
      }
      if (text(part.content)) {
        content += text(part.content);
        listener.onText(text(part.content));
      }
      for (const call of list(part.tool_calls)) takeCall(record(call));
      finish = text(choice.finish_reason) || finish;
    },
    reply() {
      if (!finish) return undefined;
      return {
        content,
        calls: calls.map(({ name, input, thoughts }) => ({ ...newCall(name, input), ...(thoughts && { thoughts }) })),
        ...(thoughts && { thoughts }),
        ending: endings[finish] ?? 'whole',
        usage: usageOf(usage),
      };
    },
  };
}

const endings: Record<string, Reply['ending']> = { length: 'length', content_filter: 'filtered' };

function usageOf(usage: Loose): Reply['usage'] {
  const cached = number(record(usage.prompt_tokens_details).cached_tokens, number(usage.prompt_cache_hit_tokens));
  const reasoning = number(record(usage.completion_tokens_details).reasoning_tokens);
  return {
    input_tokens: number(usage.prompt_tokens),
    output_tokens: number(usage.completion_tokens),
    ...(cached > 0 && { cache_read_tokens: cached }),
    ...(reasoning > 0 && { reasoning_tokens: reasoning }),
  };
}
