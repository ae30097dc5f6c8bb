// The history of a conversation as its agent would have it, for an agent that has lost its own or holds an outdated one.

import { present } from '../../../base/loose.ts';
import { databaseAskedBy } from '../../../core/company-data/dataTools.ts';
import type { HistoryMessage } from '../../../core/engines/worker/controls.ts';
import { annotateUtterancesForPrefill } from '../transcripts/interrupted.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import {
  isLocalTurn,
  modelFacingContent,
  turnIdOf,
  userTurnStarts,
  withoutTimelineEntries,
} from '../turns/message/replay.ts';

/** One question and one reply for each turn that reached the agent. */
export function agentHistoryMessages(transcript: readonly Utterance[]): HistoryMessage[] {
  const utterances = annotateUtterancesForPrefill(withoutTimelineEntries(transcript));
  const starts = userTurnStarts(utterances);
  return starts.flatMap((start, turn) => {
    if (isLocalTurn(utterances, start)) return [];
    const spoken = utterances.slice(start, starts[turn + 1]).filter(({ kind }) => kind !== 'system');
    const joined = (isWanted: (utterance: Utterance) => boolean) =>
      spoken
        .filter(isWanted)
        .map((utterance) => modelFacingContent(utterance).trim())
        .filter(Boolean)
        .join('\n\n');
    const question = joined(({ speakerId }) => speakerId === 'user');
    const reply = joined(({ speakerId }) => speakerId !== 'user');
    const databases = databasesAskedIn(spoken);
    return [
      present<HistoryMessage>({ role: 'user', content: question, turn_id: turnIdOf(utterances, start) }),
      ...(reply ? [{ role: 'assistant', content: reply, ...(databases.length > 0 && { databases }) } as const] : []),
    ];
  });
}

/** What came from them may have to stay with the company: the agent minds who reads it. */
function databasesAskedIn(utterances: readonly Utterance[]): readonly string[] {
  const answered = utterances.flatMap(({ toolCalls = [] }) => toolCalls).filter(({ status }) => status === 'success');
  return [...new Set(answered.flatMap((call) => databaseAskedBy(call) ?? []))];
}

/**
 * Where an agent's own memory of a chat has to be cut for it to know what stands before this position and no more: the id
 * of a turn, "end" when nothing later reached it. Nothing when it can't be cut there.
 */
export function cutInMemory(utterances: readonly Utterance[], position: number): string | 'end' | undefined {
  // A later message told earlier turns again: without it the agent wouldn't know them.
  if (utterances.slice(position).some(({ meta }) => meta?.hasHistory)) return undefined;
  const later = userTurnStarts(utterances).filter((start) => start >= position && !isLocalTurn(utterances, start));
  const [first] = later;
  return first === undefined ? 'end' : turnIdOf(utterances, first);
}
