// What earlier messages say that the agent hasn't got, or may not have. The next one brings it along, so that nothing the
// user reads in the conversation is unknown to the agent.

import { startsUserTurn, type Utterance, type UtteranceMeta } from '../../transcripts/utterance.ts';
import { isAgentReply, modelFacingContent, userTurnStarts, withoutBlockedTurns } from './replay.ts';

/** For the agent. Empty when it has got everything. */
export function unreadNote(earlier: readonly Utterance[]): string {
  const unanswered = unansweredTurns(earlier);
  const additions = unreadAdditions(earlier.slice(0, earlier.length - unanswered.length));
  const messages = unanswered.filter(({ speakerId }) => speakerId === 'user');
  return [
    noteOn(
      additions,
      '[unread] During the previous turn the user also wrote this, which has not reached you until now:',
    ),
    noteOn(
      messages,
      '[interrupted] The application ended before it had your answer to this, and it may not have reached you. Check what was really done before you do it:',
    ),
  ].join('');
}

const noteOn = (lines: readonly Utterance[], introduction: string): string =>
  lines.length > 0 ? `${introduction}\n${lines.map(modelFacingContent).join('\n\n')}\n` : '';

/** Additions that a stop kept from it: the line that ended the last turn names them. */
function unreadAdditions(earlier: readonly Utterance[]): readonly Utterance[] {
  const lastTurn = earlier.slice(Math.max(earlier.findLastIndex(startsUserTurn), 0));
  const unread = new Set(lastTurn.flatMap(({ meta }) => meta?.unreadAdditions ?? []));
  return lastTurn.filter(({ id }) => unread.has(id));
}

/** The newest turns, as far as nobody knows whether their messages reached the agent. */
export const unansweredTurns = (utterances: readonly Utterance[]): readonly Utterance[] =>
  newestTurns(utterances, mayBeUnread);

/** The newest messages that go out with the next one only: what judges messages may not have seen them yet. */
export const heldBackMessages = (utterances: readonly Utterance[]): readonly string[] =>
  newestTurns(
    withoutBlockedTurns(utterances),
    (turn) => mayBeUnread(turn) || turn.some(({ meta }) => meta?.undelivered),
  )
    .filter(({ speakerId }) => speakerId === 'user')
    .map(modelFacingContent);

function newestTurns(
  utterances: readonly Utterance[],
  isMeant: (turn: readonly Utterance[]) => boolean,
): readonly Utterance[] {
  const starts = userTurnStarts(utterances);
  const lastOther = starts.findLastIndex((start, turn) => !isMeant(utterances.slice(start, starts[turn + 1])));
  return utterances.slice(starts[lastOther + 1] ?? utterances.length);
}

/** The application ended before a word of the agent had come: nothing tells whether it has begun. */
export const mayBeUnread = (turn: readonly Utterance[]): boolean =>
  !turn.some(isAgentReply) && turn.some(({ meta }) => meta !== undefined && isUnsettled(meta));

const isUnsettled = ({ turnInterrupted, stopReason, turnId, undelivered }: UtteranceMeta): boolean =>
  turnInterrupted === true && stopReason !== 'stop' && !turnId && !undelivered;
