// The history of a conversation as its agent would have it, for an agent that has lost its own or holds an outdated one.

import { present } from '../../../base/loose.ts';
import { databaseAskedBy } from '../../../core/company-data/dataTools.ts';
import type { HistoryMessage } from '../../../core/engines/worker/controls.ts';
import { annotateUtterancesForPrefill } from '../transcripts/interrupted.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { commandContextOf } from '../turns/message/commandContext.ts';
import {
  isLocalTurn,
  isOwnReply,
  knownToAgent,
  modelFacingContent,
  turnIdOf,
  userTurnStarts,
  withoutTimelineEntries,
} from '../turns/message/replay.ts';

/** One question and one reply for each turn that the agent knows. */
export function agentHistoryMessages(transcript: readonly Utterance[]): HistoryMessage[] {
  const utterances = annotateUtterancesForPrefill(knownToAgent(transcript));
  const starts = userTurnStarts(utterances);
  return starts.flatMap((start, turn) => {
    const lines = withoutTimelineEntries(utterances.slice(start, starts[turn + 1]));
    const spoken = lines.filter(({ kind }) => kind !== 'system');
    const joined = (isWanted: (utterance: Utterance) => boolean) =>
      spoken
        .filter(isWanted)
        .map((utterance) => modelFacingContent(utterance).trim())
        .filter(Boolean)
        .join('\n\n');
    const commands = commandContextOf(utterances.slice(starts[turn - 1] ?? 0, start));
    const question = joined(({ speakerId }) => speakerId === 'user');
    const reply = joined(({ speakerId }) => speakerId !== 'user');
    const databases = databasesAskedIn(spoken);
    const content = commands ? `${commands}\n\n${question}` : question;
    return [
      present<HistoryMessage>({ role: 'user', content, turn_id: turnIdOf(utterances, start) }),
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
  const first = userTurnStarts(utterances).find((start) => start >= position && !isLocalTurn(utterances, start));
  // What the agent said by itself stands there behind the last message that it got before.
  if (utterances.slice(position, first).some(isOwnReply)) return undefined;
  return first === undefined ? 'end' : turnIdOf(utterances, first);
}
