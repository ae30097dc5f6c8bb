// What somebody said in a conversation: one entry of its transcript. Entries never change once they are stored.

import { randomBytes } from 'node:crypto';
import type {
  OutputFacts,
  Segment,
  ToolCallRecord,
  Utterance,
  UtteranceMeta,
} from '../../../bridge/requests/transcripts.ts';

export type { OutputFacts, Segment, ToolCallRecord, Utterance, UtteranceMeta };

/** The store adds what is missing. */
export type NewUtterance = Omit<Utterance, 'id' | 'timestamp'> & Partial<Pick<Utterance, 'id' | 'timestamp'>>;

/** Where the user's turn begins. */
export const startsUserTurn = ({ speakerId, kind }: Pick<Utterance, 'speakerId' | 'kind'>): boolean =>
  speakerId === 'user' && kind === 'trigger';

/** A position comes again after a deletion, hence the random part. */
export const makeUtteranceId = (position: number): string => `u${position}-${randomBytes(6).toString('hex')}`;
