// Lets the AI have instructions of a project that were held back. The user confirms them at their notice in the
// conversation: nothing else can be confirmed, and only the text that the notice is about.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type HeldBackNeeds, heldBackFileIn, tellTrusted } from '../context/heldBack.ts';
import type { Instructions } from '../context/instructions.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { existing } from './conversations.ts';

export interface TrustNeeds extends Pick<HeldBackNeeds, 'conversations' | 'timeline'> {
  readonly transcripts: Pick<TranscriptStore, 'getTranscript' | 'readTranscript'>;
  readonly instructions: Pick<Instructions, 'trustInstructionsFile'>;
}

export async function trustInstructions(
  needs: TrustNeeds,
  { conversationId, noticeId }: Sent<'PROJECT_INSTRUCTIONS_TRUST'>,
): Promise<{ readonly ok: true }> {
  const { conversations, transcripts, instructions } = needs;
  const conversation = existing(await conversations.get(text(conversationId)));
  const transcriptRef = transcriptRefOf(conversation);
  await transcripts.readTranscript(transcriptRef);
  const notice = transcripts.getTranscript(transcriptRef).find(({ id }) => id === noticeId);
  const file = notice && heldBackFileIn(notice);
  if (!file) throw new CodedError('NOTICE_NOT_FOUND', t('这条提示已经不在对话里了'));
  const outcome = instructions.trustInstructionsFile(file.path, file.digest);
  if (!outcome.ok) throw new CodedError('NOT_TRUSTED', outcome.message);
  await tellTrusted(needs, conversation.id, file, notice.id);
  return outcome;
}
