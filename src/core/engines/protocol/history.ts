// A chat history as models accept it: every tool call has exactly one result, right behind it. A call that was cut off
// gets a result that says so; results that belong to no open call are left out.

import { INTERRUPTED_TOOL_RESULT_TEXT } from '../../../../agent/contract.ts';
import { isRecord, type Loose, list, present, record, text } from '../../../base/loose.ts';

export interface HistoryCall {
  readonly id: string;
  readonly name?: string;
}

export interface TurnHistory {
  readonly messages: readonly Loose[];
  /** How many results were added. */
  readonly synthesized: number;
  /** How many messages were left out. */
  readonly dropped: number;
  /** In the order of the calls. */
  readonly interruptedCallIds: readonly string[];
}

/** The tool calls of one message, in either of the two forms in which histories hold them. */
export function callsOf(message: Loose): HistoryCall[] {
  const own = list(message.toolCalls).map(record);
  const wire = list(message.tool_calls).map((call) => ({
    id: record(call).id,
    name: record(record(call).function).name,
  }));
  return [...own, ...wire].flatMap(({ id, name }) =>
    text(id) ? [present({ id: text(id), name: text(name) || undefined })] : [],
  );
}

export function normalizeTurnHistory(
  messages: readonly unknown[],
  { interruptedText = INTERRUPTED_TOOL_RESULT_TEXT }: { readonly interruptedText?: string } = {},
): TurnHistory {
  const kept: Loose[] = [];
  const open = new Map<string, string | undefined>();
  const interruptedCallIds: string[] = [];
  let dropped = 0;

  const closeOpenCalls = () => {
    for (const [toolCallId, name] of open) {
      kept.push(present({ role: 'tool', toolCallId, name, content: interruptedText, synthetic: true }));
      interruptedCallIds.push(toolCallId);
    }
    open.clear();
  };

  for (const message of messages) {
    const isUsable =
      isRecord(message) &&
      typeof message.role === 'string' &&
      (message.role !== 'tool' || open.delete(text(message.toolCallId ?? message.tool_call_id)));
    if (!isUsable) {
      dropped++;
      continue;
    }
    if (message.role !== 'tool') closeOpenCalls();
    kept.push(message);
    if (message.role !== 'assistant') continue;
    for (const { id, name } of callsOf(message)) if (!open.has(id)) open.set(id, name);
  }
  closeOpenCalls();
  return { messages: kept, synthesized: interruptedCallIds.length, dropped, interruptedCallIds };
}
