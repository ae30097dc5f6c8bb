// The files that the user gave the employee in a chat: it may read them without asking for that as well.

import { withoutAttachments } from '../../../../bridge/vocabulary/attachments.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { RunningTurns } from '../runningTurns.ts';

export interface AttachedFilesNeeds {
  readonly turns: Pick<RunningTurns, 'of' | 'isImConversation'>;
  readonly transcripts: Pick<TranscriptStore, 'getNewest'>;
}

/** Of a conversation in which a turn runs. What comes from a chat program may name any file: nobody chose it here. */
export function attachedFiles({ turns, transcripts }: AttachedFilesNeeds, conversationId: string): readonly string[] {
  const turn = turns.of(conversationId);
  if (!turn || turns.isImConversation(conversationId)) return [];
  return transcripts
    .getNewest(turn.transcriptRef)
    .filter(({ speakerId }) => speakerId === 'user')
    .flatMap(({ content }) => withoutAttachments(content).attachments.map(({ path }) => path));
}
