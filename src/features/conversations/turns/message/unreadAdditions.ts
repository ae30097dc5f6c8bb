// Additions to a turn that a stop kept from the agent. The line that ended the turn names them, and the next message brings
// them along, so that nothing the user reads in the conversation is unknown to the agent.

import { startsUserTurn, type Utterance } from '../../transcripts/utterance.ts';
import { modelFacingContent } from './replay.ts';

/** For the agent, about the turn that ended last. Empty when it has got everything. */
export function unreadAdditionsNote(earlier: readonly Utterance[]): string {
  const lastTurn = earlier.slice(Math.max(earlier.findLastIndex(startsUserTurn), 0));
  const unread = new Set(lastTurn.flatMap(({ meta }) => meta?.unreadAdditions ?? []));
  const texts = lastTurn.filter(({ id }) => unread.has(id)).map(modelFacingContent);
  if (texts.length === 0) return '';
  return `[unread] During the previous turn the user also wrote this, which has not reached you until now:\n${texts.join('\n\n')}\n`;
}
