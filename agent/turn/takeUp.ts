// Takes up a turn that another process began before it was killed. The history says what was done, the desktop what people
// have seen of it: they get what they miss, once, and the reply goes on in mid-sentence.

import { type TurnSoFar, UNKNOWN_TOOL_RESULT_TEXT } from '../contract.ts';
import { type AssistantMessage, inputOf, type Message, type ToolCall, type ToolMessage } from '../model/message.ts';
import type { RunningTurn } from './runningTurn.ts';
import type { Speaker } from './speaker.ts';

/** `done` is what the history holds of the turn. True when nothing is left to do. */
export function takeUp(turn: RunningTurn, speaker: Speaker, done: readonly Message[], soFar: TurnSoFar): boolean {
  const { id: turn_id, desk } = turn;
  const say = (text: string) => text && desk.emit({ type: 'token', turn_id, text });
  // Without a receipt the desktop would send it once more.
  for (const { role, content: text } of done) {
    if (role === 'user' && !soFar.steers?.includes(text)) desk.emit({ type: 'steerApplied', turn_id, text });
  }
  const lastCalls = done.findLastIndex(hasCalls);
  const calling = done[lastCalls];
  let shown = soFar.text;
  if (calling && hasCalls(calling)) {
    if (!calling.calls.some(({ id }) => soFar.calls.includes(id))) {
      // All the text that the desktop has came before these calls.
      const before = done.slice(0, lastCalls);
      say(answersIn(done.slice(before.findLastIndex(hasCalls) + 1, lastCalls + 1)).slice(shown.length));
      shown = '';
    }
    repeatCalls(turn, calling.calls, done, soFar);
  }

  const answers = answersIn(done.slice(lastCalls + 1));
  const isOver = done.at(-1)?.role === 'assistant' && lastCalls < done.length - 1;
  // An answer to which the person has added something goes on in a paragraph of its own.
  const whole = answers && !isOver ? `${answers}\n\n` : answers;
  say(whole.slice(shown.length));
  speaker.goOnFrom(whole, shown.slice(whole.length));
  return isOver;
}

const hasCalls = (message: Message): message is AssistantMessage & { readonly calls: readonly ToolCall[] } =>
  message.role === 'assistant' && (message.calls?.length ?? 0) > 0;

const answersIn = (messages: readonly Message[]): string =>
  messages.flatMap(({ role, content }) => (role === 'assistant' ? content : [])).join('\n\n');

/** A call without a result may have done its work. */
function repeatCalls(
  { id: turn_id, desk, employee }: RunningTurn,
  calls: readonly ToolCall[],
  done: readonly Message[],
  soFar: TurnSoFar,
): void {
  for (const call of calls) {
    const { id: tool_use_id, name: tool_name } = call;
    const known = done.find(
      (message): message is ToolMessage => message.role === 'tool' && message.callId === tool_use_id,
    );
    const result: ToolMessage = known ?? {
      role: 'tool',
      callId: tool_use_id,
      content: UNKNOWN_TOOL_RESULT_TEXT,
      isError: true,
    };
    if (!known) employee.session.add(result);
    if (!soFar.calls.includes(tool_use_id)) {
      desk.emit({ type: 'toolUse', turn_id, tool_use_id, tool_name, tool_input: inputOf(call) });
    }
    if (soFar.results.includes(tool_use_id)) continue;
    const { content: output, isError: is_error = false } = result;
    desk.emit({ type: 'toolResult', turn_id, tool_use_id, output, is_error });
  }
}
