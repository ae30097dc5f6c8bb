// Deletes what a conversation has on disk: its transcript, and the attached files that nothing else uses. Where that can't be
// told, they stay.

import { basename, join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { attachmentsNamedIn, contentOf, exclusiveInputAttachments, namesIn, otherHolders } from './attachments.ts';
import { PendingDeletes, removes } from './pendingDeletes.ts';

export interface ConversationFilesNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'privateRoot'>;
  readonly transcripts: Pick<TranscriptStore, 'deleteTranscript' | 'flushTranscriptStore' | 'transcriptFilePath'>;
  /** Texts outside of the account's files that may name an attached file. */
  readonly furtherTexts?: () => AsyncIterable<string | Buffer>;
  readonly log: Log;
}

/** Gives the paths that couldn't be deleted now; they are tried again later. */
export type PurgeConversationFiles = (groupSessionId: string) => Promise<readonly string[]>;

export function conversationFilesPurger(needs: ConversationFilesNeeds): PurgeConversationFiles {
  const { scope, transcripts, furtherTexts, log } = needs;
  const pendingDeletes = new PendingDeletes(needs);

  /** Whether all that others hold is on disk, where it can be searched. */
  async function* others(home: string, ownTranscript: string) {
    if (!transcripts.flushTranscriptStore()) throw new Error('A transcript has changes that are not on disk');
    yield* otherHolders(home, ownTranscript);
    if (furtherTexts) yield* furtherTexts();
    // Texts of another account say nothing about these files.
    if (scope.privateRoot() !== home) throw new Error('The account has changed');
  }

  return async (groupSessionId) => {
    await pendingDeletes.retryPendingDeletes();
    const home = scope.privateRoot();
    const path = transcripts.transcriptFilePath(groupSessionId);
    // So begin the names of its older files, too.
    const ownTranscript = basename(path, 'l');
    const named = await attachmentsOf(home, ownTranscript);
    const pending: string[] = [];
    transcripts.deleteTranscript(groupSessionId, (left) => pending.push(left));
    for (const file of await unused(named, others(home, ownTranscript))) {
      if (!(await removes(file))) pending.push(file);
    }
    pendingDeletes.queuePendingDeletes(pending);
    return pending;
  };

  async function attachmentsOf(home: string, ownTranscript: string): ReturnType<typeof attachmentsNamedIn> {
    try {
      transcripts.flushTranscriptStore();
      const folder = join(home, 'transcripts');
      const own = (await namesIn(folder)).filter((name) => name.startsWith(ownTranscript));
      const contents = await Promise.all(own.map((name) => contentOf(join(folder, name))));
      return await attachmentsNamedIn(
        home,
        contents.filter((content) => content !== undefined),
      );
    } catch (error) {
      return cannotTell(error, new Map());
    }
  }

  function unused(
    ...asked: Parameters<typeof exclusiveInputAttachments>
  ): ReturnType<typeof exclusiveInputAttachments> {
    return exclusiveInputAttachments(...asked).catch((error) => cannotTell(error, []));
  }

  function cannotTell<Nothing>(error: unknown, nothing: Nothing): Nothing {
    log.warn('conversation', '[delete] 附件是否还有别处在用判断不了，先不删', { error: messageOf(error) });
    return nothing;
  }
}
