// How a transcript is read as the turns of its agent: where the user's turns begin, which of them the agent never saw, and
// what a model gets to read of each entry.

import { startsUserTurn, type Utterance } from '../../transcripts/utterance.ts';

/** An entry that tells people what happened; models never read it. */
export const isTimelineUtterance = ({ meta }: Pick<Utterance, 'meta'>): boolean =>
  meta?.timeline !== undefined || meta?.excludeFromContext === true;

export const withoutTimelineEntries = (utterances: readonly Utterance[]): readonly Utterance[] =>
  utterances.filter((utterance) => !isTimelineUtterance(utterance));

/** The text with which the model got the utterance: that of a user's message together with its model-only context. */
export const modelFacingContent = ({ content, meta }: Pick<Utterance, 'content' | 'meta'>): string =>
  meta?.modelContext ? `${content}\n\n${meta.modelContext}` : content;

/** Positions in the list. */
export const userTurnStarts = (utterances: readonly Utterance[]): readonly number[] =>
  utterances.flatMap((utterance, position) => (startsUserTurn(utterance) ? [position] : []));

export const isAgentReply = ({ kind, speakerId }: Utterance): boolean => kind === 'node' && speakerId !== 'user';

/** Whether the turn that starts at this position never reached the agent. */
export function isLocalTurn(utterances: readonly Utterance[], start: number): boolean {
  for (let position = start + 1; position < utterances.length; position++) {
    const utterance = utterances[position];
    if (!utterance || startsUserTurn(utterance)) return false;
    if (isBlock(utterance) || utterance.meta?.undelivered) return true;
    if (isAgentReply(utterance)) return utterance.meta?.localReply === true;
  }
  return false;
}

/** By which the agent knows the turn that starts at this position: it stands on the line that ended the turn. */
export const turnIdOf = (utterances: readonly Utterance[], start: number): string | undefined =>
  turnAt(utterances, start).find(({ meta }) => meta?.turnId && !meta.autonomous)?.meta?.turnId;

/** The turn that starts at this position. */
export function turnAt(utterances: readonly Utterance[], start: number): readonly Utterance[] {
  const next = utterances.findIndex((utterance, index) => index > start && startsUserTurn(utterance));
  return utterances.slice(start, next < 0 ? undefined : next);
}

const isBlock = ({ speakerId, meta }: Utterance): boolean =>
  speakerId === 'system' && (meta?.hookBlocked === true || Boolean(meta?.capabilityBlocked));

/** What was kept from the agent on purpose, it must not get later either. */
export const withoutBlockedTurns = (utterances: readonly Utterance[]): readonly Utterance[] =>
  withoutTurns(utterances, (turn) => turn.some(isBlock));

/** A message that never reached the agent counts once a later one has told it again. */
export function knownToAgent(utterances: readonly Utterance[]): readonly Utterance[] {
  const toldAgain = utterances.findLastIndex(({ meta }) => meta?.hasHistory);
  return withoutTurns(utterances, (turn, start) => turn.some(isBlock) || (start > toldAgain && isLocalTurn(turn, 0)));
}

/** What happened meanwhile stays, and what the agent said by itself: it belongs to the turn before. */
function withoutTurns(
  utterances: readonly Utterance[],
  isMeant: (turn: readonly Utterance[], start: number) => boolean,
): readonly Utterance[] {
  const starts = [0, ...userTurnStarts(utterances)];
  return starts.flatMap((start, position) => {
    const turn = utterances.slice(start, starts[position + 1]);
    return isMeant(turn, start) ? turn.filter((line) => isOwnReply(line) || isTimelineUtterance(line)) : turn;
  });
}

/** In a turn that the agent began by itself. */
export const isOwnReply = ({ meta }: Utterance): boolean => meta?.autonomous === true;
