// OpenAI's newer form of a model call: `/responses`, streamed. Its latest models take tools in no other. Nothing is kept
// at the provider: each request carries the whole conversation, and encrypted thoughts while the turn runs.

import { type Loose, number, record, text } from '../../src/base/loose.ts';
import { isReasoningOnly } from '../../src/base/modelHabits.ts';
import { headers } from './chatCompletions.ts';
import type { Endpoint } from './endpoint.ts';
import { refusalInStream } from './failure.ts';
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

export { headers };

/**
 * An address that ends in `/v1/chat/completions` becomes one that ends in `/v1/responses`; one
 * without that ending just gets the new part added.
 */
export const address = (baseUrl: string): string => `${baseUrl.replace(/\/chat\/completions$/, '')}/responses`;

export function body(endpoint: Endpoint, request: ModelRequest, quirks: Quirks): Loose {
  const { model, efforts } = endpoint;
  const { system, messages, tools = [], temperature, effort = '', json } = request;
  // Decides three fields below: a model that thinks gets no temperature, but is asked for
  // encrypted thoughts and a summary of them.
  const thinks = efforts.length > 0 || isReasoningOnly(model);
  // Only what passes through `tolerated` can be left out after a refusal; model, input and tools
  // always go along. It also drops undefined values and objects left empty: if `summary` is
  // refused and the effort isn't among `efforts`, `reasoning` disappears altogether.
  return {
    model,
    stream: true,
    store: false,
    ...(system && { instructions: system }),
    input: messages.flatMap(toWire),
    ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', strict: false, ...tool })) }),
    ...tolerated(
      {
        temperature: thinks ? undefined : temperature,
        max_output_tokens: request.maxTokens ?? quirks.outputLimit,
        text: json ? { format: { type: 'json_object' } } : undefined,
        include: thinks ? ['reasoning.encrypted_content'] : undefined,
        reasoning: thinks ? { summary: 'auto', ...(efforts.includes(effort) && { effort }) } : undefined,
      },
      quirks,
    ),
  };
}

/**
 * One message can become several items, which is why `body` flattens the result. An assistant's
 * words come before its calls, and a message with neither becomes nothing.
 */
function toWire(message: Message): readonly Loose[] {
  if (message.role === 'user') return [{ role: 'user', content: message.content }];
  if (message.role === 'tool') {
    const { callId, content, isError } = message;
    return [{ type: 'function_call_output', call_id: callId, output: isError ? `Error: ${content}` : content }];
  }
  // Must come before the rebuilding below, which knows only words and calls and would lose the
  // encrypted thoughts.
  if (message.original) return message.original;
  const { content, calls = [] } = message;
  return [...(content ? [{ role: 'assistant', content }] : []), ...calls.map(callItem)];
}

const callItem = (call: ToolCall): Loose => ({
  type: 'function_call',
  call_id: call.id,
  name: call.name,
  arguments: JSON.stringify(inputOf(call)),
});

/**
 * Gathers in two ways: text from the deltas, tool calls and thoughts from the finished items.
 * Deltas of a call's arguments only go to the listener. `last` stays empty until one of the
 * closing events sets it.
 */
export function reader(listener: Listener): ReplyReader {
  let content = '';
  let last: Loose = {};
  const items: Loose[] = [];

  const speak = ({ delta }: Loose) => {
    content += text(delta);
    if (delta) listener.onText(text(delta));
  };
  const think = ({ delta }: Loose) => listener.onReasoning?.(text(delta));
  // Serves all three closing events. An error inside the response is thrown out of `take`; without
  // one, `reply` judges by the status.
  const end = ({ response }: Loose) => {
    last = record(response);
    if (last.error) throw refusalInStream(last.error);
  };

  // Events without an entry are passed over. The summary's part 0 adds nothing, while part 1 and
  // later ones put a blank line between themselves and the part before.
  const hear: Readonly<Record<string, (event: Loose) => void>> = {
    'response.output_text.delta': speak,
    'response.refusal.delta': speak,
    'response.reasoning_summary_text.delta': think,
    'response.reasoning_text.delta': think,
    'response.reasoning_summary_part.added': ({ summary_index }) => summary_index && think({ delta: '\n\n' }),
    'response.function_call_arguments.delta': ({ delta }) => listener.onInput?.(text(delta)),
    'response.output_item.done': ({ item }) => items.push(record(item)),
    'response.completed': end,
    'response.incomplete': end,
    'response.failed': end,
    error(event) {
      throw refusalInStream(event);
    },
  };

  return {
    take: (event) => hear[text(event.type)]?.(event),
    reply() {
      // A stream that stops before a closing event has neither status nor reason, so there is no
      // ending and no reply. The same holds for a reason that `endings` doesn't list.
      const ending = last.status === 'completed' ? 'whole' : endings[text(record(last.incomplete_details).reason)];
      if (!ending) return undefined;
      // The item is rebuilt from the new call, so that `original` and `calls` carry the same id. A
      // tool's result names that id, and the provider must find it in the item.
      const parts = items.map((item) => {
        if (item.type !== 'function_call') return { item };
        const call = newCall(text(item.name), text(item.arguments));
        return { item: callItem(call), call };
      });
      // Of thoughts that come without their encrypted form, the provider knows nothing any more.
      const isLost = items.some((item) => item.type === 'reasoning' && !item.encrypted_content);
      // Without `original`, the next request is built from content and calls alone. One thought
      // without its encrypted form is enough for that.
      return {
        content,
        calls: parts.flatMap(({ call }) => call ?? []),
        ...(items.length > 0 && !isLost && { original: parts.map(({ item }) => item) }),
        ending,
        usage: usageOf(record(last.usage)),
      };
    },
  };
}

const endings: Readonly<Record<string, Reply['ending']>> = { max_output_tokens: 'length', content_filter: 'filtered' };

/**
 * Cached tokens are told beside the input, not taken off it: 9 with 3 cached stay 9 and 3. Details
 * that are zero are left out.
 */
function usageOf(usage: Loose): Reply['usage'] {
  const cached = number(record(usage.input_tokens_details).cached_tokens);
  const reasoning = number(record(usage.output_tokens_details).reasoning_tokens);
  return {
    input_tokens: number(usage.input_tokens),
    output_tokens: number(usage.output_tokens),
    ...(cached > 0 && { cache_read_tokens: cached }),
    ...(reasoning > 0 && { reasoning_tokens: reasoning }),
  };
}
