// Tells an agent that reads an earlier history which replies were stopped and which tool calls never gave a result.

import { type Loose, list, record, text } from '../../../base/loose.ts';
import type { Utterance } from './utterance.ts';

const STOPPED_REPLY_NOTE = '[stopped] The user stopped this reply before it was finished.';

/** For the turn that follows an interrupted one. */
export const PREVIOUS_TURN_INTERRUPTED_NOTE =
  '[interrupted] The previous turn was interrupted before it was finished. Check what was really done before going on.';

const interruptedToolsNote = (names: readonly string[]): string =>
  `[interrupted] These tool calls were cut off before they gave a result: ${names.join(', ')}. Treat their steps as not completed.`;

const unfinished: readonly unknown[] = [undefined, 'pending', 'running'];

/** The names of the calls without a result; `answeredIds` are calls whose results stand elsewhere. */
export const interruptedToolNames = (toolCalls: unknown, answeredIds: ReadonlySet<string> = new Set()): string[] =>
  list(toolCalls)
    .map(record)
    .filter(({ status, toolUseId, id }) => unfinished.includes(status) && !answeredIds.has(text(toolUseId ?? id)))
    .map(({ toolName, name }) => text(toolName) || text(name) || 'tool');

export const annotateUtterancesForPrefill = (utterances: readonly Utterance[]): readonly Utterance[] =>
  utterances.map((utterance) => {
    const { speakerId, toolCalls, meta, content } = utterance;
    if (speakerId === 'user') return utterance;
    const notes = notesOn(interruptedToolNames(toolCalls), meta?.stopped === true);
    return notes ? { ...utterance, content: `${content}\n${notes}`.trim() } : utterance;
  });

/** Plain messages for a model; tool results go, as do entries without a role. */
export function normalizeChatMessagesForPrefill(messages: readonly unknown[]): readonly Loose[] {
  const entries = messages.map(record);
  const results = entries.filter(({ role }) => role === 'tool');
  const answeredIds = new Set(results.map(({ toolCallId, tool_call_id }) => text(toolCallId ?? tool_call_id)));
  return entries
    .filter(({ role }) => typeof role === 'string' && role !== 'tool')
    .map(({ role, content, toolCalls, stopped, meta }) => {
      if (role !== 'assistant') return { role, content };
      const isStopped = stopped === true || record(meta).stopped === true;
      const notes = notesOn(interruptedToolNames(toolCalls, answeredIds), isStopped);
      return { role, content: notes && !Array.isArray(content) ? `${text(content)}\n${notes}`.trim() : content };
    });
}

/** Whether the turn before the user's latest messages was stopped or cut off. */
export function previousTurnWasInterrupted(transcript: readonly Utterance[]): boolean {
  const beforeUser = transcript.findLastIndex(({ speakerId }) => speakerId !== 'user');
  const last = transcript
    .slice(0, beforeUser + 1)
    .findLast(({ speakerId, meta }) => speakerId !== 'system' || meta?.stopped || meta?.turnInterrupted);
  return last?.speakerId !== 'user' && (last?.meta?.stopped === true || last?.meta?.turnInterrupted === true);
}

const notesOn = (interruptedTools: readonly string[], isStopped: boolean): string =>
  [
    ...(interruptedTools.length > 0 ? [interruptedToolsNote(interruptedTools)] : []),
    ...(isStopped ? [STOPPED_REPLY_NOTE] : []),
  ].join('\n');
