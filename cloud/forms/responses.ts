// The form of OpenAI's responses, in which alone its latest models take tools. Only endpoints speak it, no callers do.

import { type Loose, number, record, text } from '../../src/base/loose.ts';
import { isReasoningOnly } from '../../src/base/modelHabits.ts';
import { EndpointError, type EndpointForm, type Message, type ModelRequest, type Usage } from './modelForm.ts';

/**
 * Both directions of one exchange meet here: writeRequest turns a ModelRequest into the body to
 * send, and readStream turns the events that come back into pieces. Call ids tie the two together:
 * the call_id read from one reply must return unchanged in the next request, or the endpoint can't
 * match a result to its call.
 */
export const responsesForm: EndpointForm = {
  path: '/responses',
  keyHeaders: (key) => ({ authorization: `Bearer ${key}` }),

  // An optional field that isn't wanted is spread as false, undefined or an empty string, which
  // adds no key at all, so the endpoint never sees a null. Without tools, tool_choice stays away
  // too. A temperature is left out for models that only reason, even when the caller gave one.
  writeRequest: ({ model, system, messages, tools, toolChoice, maxTokens, temperature, stream }) => ({
    model,
    // The endpoint keeps nothing: every request carries the whole conversation.
    store: false,
    ...(system && { instructions: system }),
    input: messages.flatMap(writeMessage),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, schema }) => ({
        type: 'function',
        strict: false,
        name,
        description,
        parameters: schema,
      })),
      tool_choice: writeToolChoice(toolChoice),
    }),
    ...(maxTokens !== undefined && { max_output_tokens: maxTokens }),
    ...(temperature !== undefined && !isReasoningOnly(model) && { temperature }),
    stream,
  }),

  // Only a completed or incomplete response ends this normally. When the events run out before
  // that, it throws, so half an answer can't pass for a whole one.
  async *readStream(events) {
    // The closing event is not searched for calls, so it is remembered here that one was begun;
    // the reason at the end depends on it.
    let hasCalled = false;
    for await (const { data } of events) {
      const event = record(JSON.parse(data));
      const response = record(event.response);
      const item = record(event.item);
      // A failed response carries its error inside, while a bare error event is itself the
      // description. This stands before the yields, so nothing from a failing event is passed on.
      if (event.type === 'error' || response.error) throw new EndpointError(response.error ?? event);
      if (event.type === 'response.output_text.delta' || event.type === 'response.refusal.delta') {
        yield { kind: 'text', text: text(event.delta) };
      }
      if (event.type === 'response.reasoning_summary_text.delta') yield { kind: 'thinking', text: text(event.delta) };
      // The id is call_id, not the item's own id, since results are sent back under call_id. The
      // argument pieces that follow are yielded without an id and so belong to the call announced
      // last.
      if (event.type === 'response.output_item.added' && item.type === 'function_call') {
        hasCalled = true;
        yield { kind: 'toolCall', id: text(item.call_id), name: text(item.name) };
      }
      if (event.type === 'response.function_call_arguments.delta') yield { kind: 'toolInput', json: text(event.delta) };
      if (event.type === 'response.completed' || event.type === 'response.incomplete') {
        const { reason } = record(response.incomplete_details);
        // A cut outweighs calls: with the reason max_output_tokens after a begun call this gives
        // tooLong, not toolCalls, because the arguments may be incomplete. Without a reason it
        // stays undefined and hasCalled decides.
        const cut = reason === 'content_filter' ? 'refused' : reason ? 'tooLong' : undefined;
        yield { kind: 'end', reason: cut ?? (hasCalled ? 'toolCalls' : 'finished'), usage: readUsage(response) };
        return;
      }
    }
    throw new Error('the endpoint broke off');
  },
};

/** Results and calls stand beside the messages. */
function writeMessage({ role, parts }: Message): Loose[] {
  const said: Loose[] = [];
  const others: Loose[] = [];
  for (const part of parts) {
    // The endpoint takes text from the user as input and text from the model as output, and
    // refuses the wrong type for a role.
    if (part.kind === 'text') said.push({ type: role === 'user' ? 'input_text' : 'output_text', text: part.text });
    else if (part.kind === 'image') said.push({ type: 'input_image', image_url: part.address });
    else if (part.kind === 'toolResult') {
      others.push({ type: 'function_call_output', call_id: part.callId, output: part.text });
    } else {
      const { id, name, input } = part;
      others.push({ type: 'function_call', call_id: id, name, arguments: JSON.stringify(input) });
    }
  }
  // A turn made up of tool results alone must not leave an empty message behind.
  const message = said.length > 0 ? [{ role, content: said }] : [];
  // Results come before what the user says next, so that they follow their calls directly; the
  // model's words come before its calls. A user turn of text and result thus becomes
  // function_call_output, then message.
  return role === 'user' ? [...others, ...message] : [...message, ...others];
}

const writeToolChoice = (choice: ModelRequest['toolChoice']) =>
  typeof choice === 'string' ? choice : { type: 'function', ...choice };

/**
 * OpenAI counts cached tokens within input_tokens, so adding cached to input would count them
 * twice.
 */
function readUsage({ usage }: Loose): Usage {
  const { input_tokens, output_tokens, input_tokens_details } = record(usage);
  return {
    input: number(input_tokens),
    output: number(output_tokens),
    cached: number(record(input_tokens_details).cached_tokens),
  };
}
