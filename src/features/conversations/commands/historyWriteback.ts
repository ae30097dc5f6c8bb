// The history of a conversation as its agent would have it, for an agent that has lost its own or holds an outdated one.

import { annotateUtterancesForPrefill } from '../transcripts/interrupted.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { isLocalTurn, modelFacingContent, userTurnStarts, withoutTimelineEntries } from '../turns/message/replay.ts';

export interface AgentHistoryMessage {
  readonly role: 'user' | 'assistant';
  readonly content: string;
}

/** One question and one reply for each turn that reached the agent. */
export function agentHistoryMessages(transcript: readonly Utterance[]): AgentHistoryMessage[] {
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
    return [
      { role: 'user', content: question } as const,
      ...(reply ? [{ role: 'assistant', content: reply } as const] : []),
    ];
  });
}
