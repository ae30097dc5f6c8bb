// Which chats are remembered, and what of them is looked through.

import type { Utterance } from '../../bridge/requests/transcripts.ts';
import type { Conversation } from '../conversations/conversation.ts';
import { startsUserTurn } from '../conversations/transcripts/utterance.ts';
import type { ChatMessage } from './rules.ts';

const LAST_ROUNDS = 10;

/** Those that people have here, at this window, and that stay. */
export const isRemembered = ({ kind, ephemeral, origin }: Conversation): boolean =>
  kind === 'single' && !ephemeral && !origin;

export function lastRounds(utterances: readonly Utterance[]): readonly ChatMessage[] {
  const starts = utterances.flatMap((utterance, at) => (startsUserTurn(utterance) ? [at] : []));
  return utterances
    .slice(starts.at(-LAST_ROUNDS) ?? 0)
    .filter(({ kind, content }) => kind !== 'system' && content.trim() !== '')
    .map(({ speakerId, content, timestamp: at }) => ({
      role: speakerId === 'user' ? 'user' : 'assistant',
      content,
      at,
    }));
}
