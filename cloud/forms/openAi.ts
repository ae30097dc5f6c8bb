// The form of OpenAI's chat completions.

import { randomUUID } from 'node:crypto';
import { type Loose, list, number, record, text } from '../../src/base/loose.ts';
import { isReasoningOnly } from '../../src/base/modelHabits.ts';
import {
  EndpointError,
  type EndReason,
  joinNeighbours,
  type Message,
  type ModelForm,
  type ModelRequest,
  optionalNumbers,
  type Part,
  parsedInput,
  readReason,
  type Usage,
} from './modelForm.ts';

/**
 * Each word may stand here only once, as `readReason` takes the first reason whose word matches.
 */
const reasons: Readonly<Record<EndReason, string>> = {
  finished: 'stop',
  toolCalls: 'tool_calls',
  tooLong: 'length',
  refused: 'content_filter',
};

export const openAiForm: ModelForm = {
  path: '/chat/completions',
  keyHeaders: (key) => ({ authorization: `Bearer ${key}` }),

  // System messages may stand anywhere in this form, but a `ModelRequest` has one system text.
  // They are taken out and joined in their order; where they stood is lost. Of the two names for
  // the limit, the newer `max_completion_tokens` wins.
  readRequest(body) {
    const messages = list(body.messages).map(record);
    const isSystem = ({ role }: Loose) => role === 'system' || role === 'developer';
    return {
      model: text(body.model),
      system: messages
        .filter(isSystem)
        .map(({ content }) => plainText(content))
        .join('\n\n'),
      messages: joinNeighbours(messages.filter((message) => !isSystem(message)).map(readMessage)),
      tools: list(body.tools).map((tool) => {
        const { name, description, parameters } = record(record(tool).function);
        // A function may come without parameters, but the other form demands a schema of type
        // `object`. The default stands first, so that a given `type` replaces it.
        return { name: text(name), description: text(description), schema: { type: 'object', ...record(parameters) } };
      }),
      toolChoice: readToolChoice(body.tool_choice),
      ...optionalNumbers({ maxTokens: body.max_completion_tokens ?? body.max_tokens, temperature: body.temperature }),
      stream: body.stream === true,
    };
  },

  // Reasoning models take the limit under its newer name and no temperature. Without
  // `include_usage` the endpoint would send no counts in a stream, and `readStream` would report
  // zeros.
  writeRequest: ({ model, system, messages, tools, toolChoice, maxTokens, temperature, stream }) => ({
    model,
    messages: [...(system ? [{ role: 'system', content: system }] : []), ...messages.flatMap(writeMessage)],
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, schema }) => ({
        type: 'function',
        function: { name, description, parameters: schema },
      })),
      tool_choice: typeof toolChoice === 'string' ? toolChoice : { type: 'function', function: toolChoice },
    }),
    ...(maxTokens !== undefined && { [isReasoningOnly(model) ? 'max_completion_tokens' : 'max_tokens']: maxTokens }),
    ...(temperature !== undefined && !isReasoningOnly(model) && { temperature }),
    stream,
    ...(stream && { stream_options: { include_usage: true } }),
  }),

  // The `end` piece can't be yielded as soon as the reason is known, because the counts come in a
  // later chunk that has no choices. It waits until the loop is over.
  async *readStream(events) {
    let reason: EndReason | undefined;
    let usage: Usage = { input: 0, output: 0, cached: 0 };
    for await (const { data } of events) {
      // This marker isn't JSON and has to be caught before the parsing.
      if (data === '[DONE]') break;
      const chunk = record(JSON.parse(data));
      if (chunk.error) throw new EndpointError(chunk.error);
      if (chunk.usage) usage = readUsage(record(chunk.usage));
      const choice = record(list(chunk.choices)[0]);
      const delta = record(choice.delta);
      // Endpoints differ in the name of this field. Only one of the two is taken, so thoughts sent
      // under both aren't doubled.
      const thought = text(delta.reasoning_content) || text(delta.reasoning);
      if (thought) yield { kind: 'thinking', text: thought };
      if (text(delta.content)) yield { kind: 'text', text: text(delta.content) };
      for (const call of list(delta.tool_calls).map(record)) {
        const { name, arguments: json } = record(call.function);
        // Only the first fragment of a call has a name; the later ones bring more arguments and
        // belong to the newest call. A missing id is made up, since the result must refer to its
        // call by one.
        if (text(name)) yield { kind: 'toolCall', id: text(call.id) || `call_${randomUUID()}`, name: text(name) };
        if (text(json)) yield { kind: 'toolInput', json: text(json) };
      }
      if (choice.finish_reason) reason = readReason(reasons, choice.finish_reason);
    }
    // Even `[DONE]` doesn't count as an end when no reason came before it.
    if (!reason) throw new Error('the endpoint broke off');
    yield { kind: 'end', reason, usage };
  },

  // Text and thoughts need no borders here; only tool calls are numbered, from 0 up.
  async *writeStream(pieces, model) {
    const head = { id: `chatcmpl-${randomUUID()}`, object: 'chat.completion.chunk', created: nowSeconds(), model };
    const line = (chunk: Loose) => `data: ${JSON.stringify({ ...head, ...chunk })}\n\n`;
    const choice = (delta: Loose, reason: string | null = null) =>
      line({ choices: [{ index: 0, delta, finish_reason: reason }] });
    // `index` is read when this is called, not here, so the arguments go to the newest call.
    const input = (json: string) => choice({ tool_calls: [{ index, function: { arguments: json } }] });
    let index = -1;
    let lacksInput = false;
    yield choice({ role: 'assistant', content: '' });
    for await (const piece of pieces) {
      // Arguments have to be JSON, so a call that got none is given `{}`. This must happen before
      // the next call raises `index`: with the calls `a` and `b` in a row, `{}` goes out under 0
      // and then `b` starts as 1.
      if (lacksInput && piece.kind !== 'toolInput') yield input('{}');
      // An empty fragment doesn't count as input, so the call goes on lacking it.
      lacksInput = piece.kind === 'toolCall' || (lacksInput && piece.kind === 'toolInput' && piece.json === '');
      if (piece.kind === 'end') {
        yield choice({}, reasons[piece.reason]);
        // The counts travel in a chunk of their own without choices, after the one with the
        // reason, just as `readStream` expects them.
        yield line({ choices: [], usage: writeUsage(piece.usage) });
      } else if (piece.kind === 'toolCall') {
        const { id, name } = piece;
        yield choice({ tool_calls: [{ index: ++index, id, type: 'function', function: { name, arguments: '' } }] });
      } else if (piece.kind === 'toolInput') {
        yield input(piece.json);
      } else yield choice({ [piece.kind === 'text' ? 'content' : 'reasoning_content']: piece.text });
    }
    yield 'data: [DONE]\n\n';
  },

  writeFailure: (error) => `data: ${JSON.stringify({ error })}\n\n`,

  // The content is null when the reply consists of calls without words, but an empty string when
  // there is nothing at all.
  writeReply: ({ text: content, thinking, toolCalls, reason, usage }, model) => ({
    id: `chatcmpl-${randomUUID()}`,
    object: 'chat.completion',
    created: nowSeconds(),
    model,
    choices: [
      {
        index: 0,
        message: {
          role: 'assistant',
          content: content || (toolCalls.length > 0 ? null : ''),
          ...(thinking && { reasoning_content: thinking }),
          ...(toolCalls.length > 0 && {
            tool_calls: toolCalls.map(({ id, name, json }) => writeToolCall(id, name, json)),
          }),
        },
        finish_reason: reasons[reason],
      },
    ],
    usage: writeUsage(usage),
  }),
};

const nowSeconds = () => Math.floor(Date.now() / 1000);

/**
 * Parts without text, such as pictures, add nothing.
 */
const plainText = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : list(content)
        .map((part) => text(record(part).text))
        .join('');

/**
 * A tool result becomes a user message, as in the other form. `joinNeighbours` then puts the
 * results of several tools, and words of the user right after them, into one message.
 */
function readMessage({ role, content, tool_calls, tool_call_id }: Loose): Message {
  if (role === 'tool') {
    return { role: 'user', parts: [{ kind: 'toolResult', callId: text(tool_call_id), text: plainText(content) }] };
  }
  // Whatever isn't a picture is read as text. An unknown part without text thus becomes an empty
  // one, which the filter below removes.
  const said: Part[] = (typeof content === 'string' ? [{ type: 'text', text: content }] : list(content))
    .map(record)
    .map((part) =>
      part.type === 'image_url'
        ? { kind: 'image', address: text(record(part.image_url).url) }
        : { kind: 'text', text: text(part.text) },
    );
  const calls: Part[] = list(tool_calls)
    .map(record)
    .map((call) => {
      const { name, arguments: json } = record(call.function);
      // The arguments are JSON in a string here, while a `Part` holds the object; broken JSON
      // gives an empty one.
      return { kind: 'toolCall', id: text(call.id), name: text(name), input: parsedInput(text(json)) };
    });
  return {
    role: role === 'assistant' ? 'assistant' : 'user',
    parts: [...said.filter((part) => part.kind !== 'text' || part.text.trim() !== ''), ...calls],
  };
}

/**
 * One message can become several, since each result needs its own. The results go first because
 * they have to follow the calls they answer: two results and a text give two `tool` messages and
 * then a `user` message.
 */
function writeMessage({ role, parts }: Message): Loose[] {
  const results = parts
    .filter((part) => part.kind === 'toolResult')
    .map((result) => ({ role: 'tool', tool_call_id: result.callId, content: result.text }));
  const calls = parts
    .filter((part) => part.kind === 'toolCall')
    .map(({ id, name, input }) => writeToolCall(id, name, JSON.stringify(input)));
  const said = parts.flatMap((part): Loose[] => {
    if (part.kind === 'text') return [{ type: 'text', text: part.text }];
    return part.kind === 'image' ? [{ type: 'image_url', image_url: { url: part.address } }] : [];
  });
  // Words alone are written as one string, with a blank line between the parts; a single picture
  // makes it a list. With calls only, the string is empty.
  const content = said.some(({ type }) => type !== 'text') ? said : said.map((part) => part.text).join('\n\n');
  // Without this, a message of results alone would be followed by an empty one.
  if (said.length === 0 && calls.length === 0) return results;
  return [...results, { role, content, ...(calls.length > 0 && { tool_calls: calls }) }];
}

const writeToolCall = (id: string, name: string, json: string) => ({
  id,
  type: 'function',
  function: { name, arguments: json || '{}' },
});

/**
 * `auto`, a missing choice and anything unknown all end as `auto`.
 */
function readToolChoice(choice: unknown): ModelRequest['toolChoice'] {
  if (choice === 'none' || choice === 'required') return choice;
  const name = text(record(record(choice).function).name);
  return name ? { name } : 'auto';
}

/**
 * The prompt count already includes the cached part, so unlike in Anthropic's form nothing is
 * added.
 */
const readUsage = ({ prompt_tokens, completion_tokens, prompt_tokens_details }: Loose): Usage => ({
  input: number(prompt_tokens),
  output: number(completion_tokens),
  cached: number(record(prompt_tokens_details).cached_tokens),
});

/**
 * Input 10, output 5 and 4 cached give a prompt of 10 and a total of 15; the cached 4 aren't added
 * again.
 */
const writeUsage = ({ input, output, cached }: Usage) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
  prompt_tokens_details: { cached_tokens: cached },
});
