/*
 * Plays a deletion whose clean-up never ran, followed by two starts of the program. Each start
 * builds new stores over the same folder, so only what reached the disk passes from one to the
 * next. The clean-up must remove the deleted chat's file, leave the other chat alone and have
 * nothing left to do the second time.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { flushCoalescedWrites } from '../../../base/files/coalescedWrite.ts';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { ConversationStore } from '../conversationStore.ts';
import { conversationFilesPurger } from '../deletion/conversationFiles.ts';
import { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { UnreadBadge } from '../unreadBadge.ts';
import { cleanupPurgedEphemeral } from './traces.ts';

test('a deletion that was cut off before its files were gone is ended at the next start', async () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'traces-')));
  const start = () => {
    const transcripts = new TranscriptStore({ scope, log });
    return {
      transcripts,
      conversations: new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log }),
    };
  };
  const before = start();
  const beginChat = async () => {
    const chat = await before.conversations.create({ kind: 'single', members: ['writer'] });
    // With its own id as session reference the chat owns its transcript, so the clean-up may
    // remove it.
    await before.conversations.upsert({ ...chat, sessionRef: chat.id });
    before.transcripts.appendUtterance(chat.id, {
      speakerId: 'user',
      speakerName: '我',
      content: 'x',
      kind: 'trigger',
    });
    return chat.id;
  };
  const [kept, deleted] = [await beginChat(), await beginChat()];
  // Nothing calls removeTraces here, which leaves the deletion half done.
  await before.conversations.delete(deleted);

  const forgotten: string[] = [];
  const forgottenByAgent: string[] = [];
  const cleanUp = async () => {
    const { conversations, transcripts } = start();
    const forget = [(id: string) => forgotten.push(id)];
    const resetAgentSession = async (id: string) => forgottenByAgent.push(id);
    const purgeConversationFiles = conversationFilesPurger({ scope, transcripts, log });
    const needs = { conversations, purgeConversationFiles, forget, resetAgentSession, log };
    await cleanupPurgedEphemeral(() => conversations.drainPurged(), needs);
    // Writes may still be held back; the next start would otherwise read an older state from the
    // disk.
    await flushCoalescedWrites();
    return [kept, deleted].map((id) => existsSync(transcripts.transcriptFilePath(id)));
  };
  assert.deepEqual(
    [await cleanUp(), await cleanUp()],
    [
      [true, false],
      [true, false],
    ],
  );
  // One entry in each list, although two clean-ups ran: the first one struck the deletion off, so
  // the second didn't repeat it.
  assert.deepEqual([forgotten, forgottenByAgent], [[deleted], [deleted]]);
});
