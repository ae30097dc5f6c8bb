// The form of Anthropic's messages.

import { randomUUID } from 'node:crypto';
import { type Loose, list, number, record, text } from '../../src/base/loose.ts';
import { thinksByItself } from '../../src/base/modelHabits.ts';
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

/** The form demands a limit; callers of the other form may give none. Old models write less. */
const usualLength = (model: string) => (/claude-3-[^7]/.test(model) ? 8192 : 32_000);
/** Up to here the endpoint remembers the conversation, which costs a tenth at the next step. */
const cached = { cache_control: { type: 'ephemeral' } };

/**
 * Used in both directions: the writers look up the word of a reason, `readReason` looks for the
 * reason of a word. A word that isn't listed, such as `stop_sequence`, is read as `finished`.
 */
const reasons: Readonly<Record<EndReason, string>> = {
  finished: 'end_turn',
  toolCalls: 'tool_use',
  tooLong: 'max_tokens',
  refused: 'refusal',
};

export const anthropicForm: ModelForm = {
  path: '/messages',
  keyHeaders: (key) => ({ 'x-api-key': key, 'anthropic-version': '2023-06-01' }),

  // Any role but `assistant` becomes `user`. Blocks that `readBlock` doesn't know vanish, and a
  // message that loses all its parts that way is dropped by `joinNeighbours`.
  readRequest: (body) => ({
    model: text(body.model),
    system: blocks(body.system)
      .map((block) => text(block.text))
      .join('\n\n'),
    messages: joinNeighbours(
      list(body.messages)
        .map(record)
        .map(({ role, content }) => ({
          role: role === 'assistant' ? 'assistant' : 'user',
          parts: blocks(content).flatMap(readBlock),
        })),
    ),
    tools: list(body.tools)
      .map(record)
      .map(({ name, description, input_schema }) => ({
        name: text(name),
        description: text(description),
        schema: record(input_schema),
      })),
    toolChoice: readToolChoice(record(body.tool_choice)),
    ...optionalNumbers({ maxTokens: body.max_tokens, temperature: body.temperature }),
    stream: body.stream === true,
  }),

  // Without tools the choice is left out too, as it would refer to nothing. The other form allows
  // temperatures above 1, so 1.6 is sent as 1; models that think by themselves get none.
  writeRequest: ({
    model,
    system,
    messages,
    tools,
    toolChoice,
    maxTokens = usualLength(model),
    temperature,
    stream,
  }) => ({
    model,
    max_tokens: maxTokens,
    ...(system && { system: [{ type: 'text', text: system, ...cached }] }),
    messages: messages.map((message, position) => writeMessage(message, position === messages.length - 1)),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, schema }) => ({ name, description, input_schema: schema })),
      tool_choice: writeToolChoice(toolChoice, model),
    }),
    ...(temperature !== undefined && !thinksByItself(model) && { temperature: Math.min(temperature, 1) }),
    stream,
  }),

  // The reason and the counts arrive before the last event, so both are kept until `message_stop`
  // and leave together in the one `end` piece.
  async *readStream(events) {
    let reason: EndReason = 'finished';
    let usage: Loose = {};
    for await (const { data } of events) {
      const event = record(JSON.parse(data));
      const delta = record(event.delta);
      const block = record(event.content_block);
      if (event.type === 'error') throw new EndpointError(event.error);
      // The counts come in instalments: inside `message` at the start, beside the delta near the
      // end. A later value replaces the earlier one of the same name: output 1, then 25, gives 25
      // and not 26.
      usage = { ...usage, ...record(record(event.message).usage), ...record(event.usage) };
      // A `toolInput` piece doesn't say which call it belongs to. The call must therefore be
      // yielded before its input, and its input before the next call.
      if (block.type === 'tool_use') yield { kind: 'toolCall', id: text(block.id), name: text(block.name) };
      if (delta.type === 'text_delta') yield { kind: 'text', text: text(delta.text) };
      if (delta.type === 'thinking_delta') yield { kind: 'thinking', text: text(delta.thinking) };
      if (delta.type === 'input_json_delta') yield { kind: 'toolInput', json: text(delta.partial_json) };
      if (delta.stop_reason) reason = readReason(reasons, delta.stop_reason);
      if (event.type === 'message_stop') {
        yield { kind: 'end', reason, usage: readUsage(usage) };
        return;
      }
    }
    // Events that run out before `message_stop` mean a reply cut short. Throwing keeps the caller
    // from taking the pieces so far for the whole.
    throw new Error('the endpoint broke off');
  },

  // The form wants numbered blocks, one open at a time, while pieces have no borders. Pieces of
  // text or thinking continue the open block of their kind; each tool call opens its own.
  // Thinking, thinking, text, call gives the blocks 0, 1 and 2.
  async *writeStream(pieces, model) {
    const line = (event: Loose) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
    // The counts are known only with the `end` piece; the zeros hold the place until
    // `message_delta` brings the real ones.
    const usage = { input_tokens: 0, output_tokens: 0 };
    yield line({ type: 'message_start', message: { ...head(model), content: [], stop_reason: null, usage } });
    let index = -1;
    let open = '';
    const stop = () => (open ? line({ type: 'content_block_stop', index }) : '');
    const start = (kind: string, block: Loose) => {
      // Must come before `++index` below, since the closing event carries the number of the old
      // block.
      const stopped = stop();
      open = kind;
      return stopped + line({ type: 'content_block_start', index: ++index, content_block: block });
    };
    for await (const piece of pieces) {
      if (piece.kind === 'end') {
        yield stop();
        const delta = { stop_reason: reasons[piece.reason], stop_sequence: null };
        yield line({ type: 'message_delta', delta, usage: writeUsage(piece.usage) });
        yield line({ type: 'message_stop' });
      } else if (piece.kind === 'toolCall') {
        // The input starts empty and is filled by the deltas that follow. A call without input
        // gets no delta, and its reader is left with empty JSON text.
        yield start('toolCall', { type: 'tool_use', id: piece.id, name: piece.name, input: {} });
      } else if (piece.kind === 'toolInput') {
        const delta = { type: 'input_json_delta', partial_json: piece.json };
        yield line({ type: 'content_block_delta', index, delta });
      } else {
        const field = piece.kind === 'text' ? 'text' : 'thinking';
        if (open !== piece.kind) {
          // There is no signature to pass on. When the caller sends this block back, `readBlock`
          // drops it, so the empty one goes no further.
          yield start(piece.kind, { type: field, [field]: '', ...(field === 'thinking' && { signature: '' }) });
        }
        yield line({ type: 'content_block_delta', index, delta: { type: `${field}_delta`, [field]: piece.text } });
      }
    }
  },

  writeFailure: (error) => `event: error\ndata: ${JSON.stringify({ type: 'error', error })}\n\n`,

  // Unlike the stream, which passes JSON on as text, a whole reply holds the input as an object.
  // JSON that can't be parsed becomes an empty one.
  writeReply: ({ text: said, thinking, toolCalls, reason, usage }, model) => ({
    ...head(model),
    content: [
      ...(thinking ? [{ type: 'thinking', thinking, signature: '' }] : []),
      ...(said ? [{ type: 'text', text: said }] : []),
      ...toolCalls.map(({ id, name, json }) => ({ type: 'tool_use', id, name, input: parsedInput(json) })),
    ],
    stop_reason: reasons[reason],
    usage: writeUsage(usage),
  }),
};

/**
 * Leaves out `stop_reason`, which is null at the start of a stream and final in a whole reply.
 */
const head = (model: string) => ({
  id: `msg_${randomUUID()}`,
  type: 'message',
  role: 'assistant',
  model,
  stop_sequence: null,
});

const blocks = (content: unknown): readonly Loose[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : list(content).map(record);

/** Thinking of earlier turns is signed by its own endpoint and of no use to another. */
function readBlock(block: Loose): Part[] {
  // The endpoint refuses empty text blocks, so they are dropped on the way in.
  if (block.type === 'text') return text(block.text) ? [{ kind: 'text', text: text(block.text) }] : [];
  if (block.type === 'tool_use') {
    return [{ kind: 'toolCall', id: text(block.id), name: text(block.name), input: record(block.input) }];
  }
  if (block.type === 'tool_result') {
    const content = blocks(block.content);
    const said = content.map((part) => text(part.text)).join('');
    // The other form has no sign of a failure, and takes pictures only from people.
    const result = block.is_error === true ? `Error: ${said}` : said;
    // The pictures go through `readBlock` themselves and stand behind the result, in the same user
    // message.
    const pictures = content.filter(({ type }) => type === 'image').flatMap(readBlock);
    return [{ kind: 'toolResult', callId: text(block.tool_use_id), text: result }, ...pictures];
  }
  if (block.type !== 'image') return [];
  const { url, media_type, data } = record(block.source);
  return [{ kind: 'image', address: text(url) || `data:${text(media_type)};base64,${text(data)}` }];
}

/**
 * Only the last part of the newest message is marked, so the mark moves on with each step.
 * Together with the one on the system text, a request has two at most.
 */
const writeMessage = ({ role, parts }: Message, isNewest: boolean) => ({
  role,
  content: parts.map((part, position) => ({
    ...writePart(part),
    ...(isNewest && position === parts.length - 1 && cached),
  })),
});

function writePart(part: Part): Loose {
  if (part.kind === 'text') return { type: 'text', text: part.text };
  if (part.kind === 'toolCall') return { type: 'tool_use', id: part.id, name: part.name, input: part.input };
  // There is no `is_error` here: a failure read by `readBlock` already stands in the text as
  // `Error: `.
  if (part.kind === 'toolResult') return { type: 'tool_result', tool_use_id: part.callId, content: part.text };
  // Undoes what `readBlock` joined: `data:image/png;base64,AAAA` gives `image/png` and `AAAA`. An
  // address that doesn't match leaves `data` undefined and is sent as a web address.
  const [, mediaType, data] = /^data:([^;]+);base64,(.*)$/s.exec(part.address) ?? [];
  const source = data ? { type: 'base64', media_type: mediaType, data } : { type: 'url', url: part.address };
  return { type: 'image', source };
}

function readToolChoice({ type, name }: Loose): ModelRequest['toolChoice'] {
  if (type === 'tool') return { name: text(name) };
  return type === 'any' ? 'required' : type === 'none' ? 'none' : 'auto';
}

/**
 * For those models `required` or a named tool weakens to `auto`, so the reply may come without a
 * call; `none` still holds.
 */
function writeToolChoice(choice: ModelRequest['toolChoice'], model: string): Loose {
  // Models that think by themselves can't be made to use a tool.
  if (choice !== 'none' && thinksByItself(model)) return { type: 'auto' };
  return typeof choice === 'string' ? { type: choice === 'required' ? 'any' : choice } : { type: 'tool', ...choice };
}

/** Here the cached input is counted apart. */
const readUsage = (usage: Loose): Usage => {
  const cached = number(usage.cache_read_input_tokens);
  // Input that was written to the cache counts as input but not as cached: 6 plain, 2 written and
  // 4 read give 12, of which 4 are cached.
  const input = number(usage.input_tokens) + number(usage.cache_creation_input_tokens) + cached;
  return { input, output: number(usage.output_tokens), cached };
};

/**
 * The reverse of `readUsage`: input 10 with 4 cached is written as 6 and 4, and read as 10 again.
 * What was written to the cache is no longer told apart.
 */
const writeUsage = ({ input, output, cached }: Usage) => ({
  input_tokens: input - cached,
  output_tokens: output,
  cache_read_input_tokens: cached,
});
