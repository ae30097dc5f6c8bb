/*
 * Runs the commands that tie chats to folders against real stores in a temporary directory. Each
 * test builds its own desk, adds folders and chats through the stores, calls a command and then
 * reads the chat back to see which folder it has. Binding, removal with both fates for the chats,
 * and the lock on super tasks are checked this way. The last test leaves chats aside: it writes
 * files into folders with different pasts and checks which of them the forgetter deletes.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { SUPER_TASK_FOLDER_ID } from '../../bridge/vocabulary/workFolders.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { inputSpillDir } from '../../core/models/calls/inputFiles.ts';
import { inputFilesForgetter, workingFolderResolver } from '../conversations/context/workingFolder.ts';
import { type Conversation, GENERAL_ASSISTANT } from '../conversations/conversation.ts';
import { ConversationStore } from '../conversations/conversationStore.ts';
import { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../conversations/unreadBadge.ts';
import { bindChat } from './bindChat.ts';
import { removeFolder } from './removeFolder.ts';
import { WorkFolderStore } from './workFolderStore.ts';

/**
 * The conversation store gets the same folder store as the commands, so a folder made active here
 * is also the one in which new chats begin.
 */
function newDesk() {
  const home = mkdtempSync(join(tmpdir(), 'folders-'));
  const scope = new AccountScope(home);
  const log = silentLog;
  const workFolders = new WorkFolderStore({ scope, log });
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({
    scope,
    transcripts,
    badge: new UnreadBadge(() => {}),
    log,
    workFolders,
  });
  const needs = {
    workFolders,
    conversations,
    // Stands in for the real check: a chat belongs to a super task when its taskId is 'super'.
    // Chats from chatWith have no taskId, so they can be bound freely.
    isSuperTaskChat: ({ taskId }: Conversation) => taskId === 'super',
    deleteConversation: (id: string) => conversations.delete(id),
  };
  const chatWith = (employee: string) => conversations.create({ kind: 'single', members: [employee] });
  // Reads the chat anew on each call. Undefined can mean a chat without a folder or no chat at
  // all, so a test that cares must ask for the chat as well.
  const folderOf = async (id: string) => (await conversations.get(id))?.workFolderId;
  return { home, needs, workFolders, conversations, chatWith, folderOf };
}

test('a chat gets a folder and loses it again, as far as its kind allows', async () => {
  const { home, needs, workFolders, chatWith, folderOf } = newDesk();
  const { id: workFolderId } = await workFolders.add({ path: home });
  const { id: conversationId } = await chatWith('writer');
  assert.deepEqual(await bindChat(needs, { conversationId, workFolderId }), { ok: true, workFolderId });
  assert.equal(await folderOf(conversationId), workFolderId);
  // One id is reserved and the other isn't on the list. Both are refused before anything is
  // written, which the next check of the folder confirms.
  for (const refused of [SUPER_TASK_FOLDER_ID, 'unknown']) {
    assert.equal((await bindChat(needs, { conversationId, workFolderId: refused })).ok, false);
  }
  assert.equal(await folderOf(conversationId), workFolderId);
  await bindChat(needs, { conversationId, workFolderId: null });
  assert.equal(await folderOf(conversationId), undefined);

  assert.equal((await bindChat(needs, { conversationId: 'gone', workFolderId })).ok, false);
});

test("a super task's chat works in the folder of these, whatever was chosen", async () => {
  const { home, needs, workFolders, conversations } = newDesk();
  const { id: workFolderId } = await workFolders.add({ path: home });
  // The chat is created with an ordinary folder on purpose: the resolver must pass over it and
  // answer with the directory of super tasks.
  const { id } = await conversations.create({ kind: 'task', members: ['writer'], taskId: 'super', workFolderId });
  const folderOf = workingFolderResolver({ ...needs, defaultFolder: () => home });
  assert.equal(await folderOf(id), await workFolders.superTaskDirectory());
  // Binding and clearing are both refused, since the lock is checked before the wish matters.
  for (const wish of [workFolderId, null]) {
    assert.equal((await bindChat(needs, { conversationId: id, workFolderId: wish })).ok, false);
  }
});

// With 'unclassify' the writer's chat stays and loses its folder; with 'delete' it is gone. The
// assistant's chat stays in both cases.
for (const [wish, isWriterLeft] of [
  ['unclassify', true],
  ['delete', false],
] as const) {
  test(`a folder leaves the list, its chats: ${wish}`, async () => {
    const { home, needs, workFolders, conversations, chatWith, folderOf } = newDesk();
    const { id } = await workFolders.add({ path: home });
    // Both chats below get this folder only because it is active before they are created.
    await workFolders.setActive(id);
    const writer = await chatWith('writer');
    // The only one with this employee can't be deleted.
    const assistant = await chatWith(GENERAL_ASSISTANT);
    assert.equal(await folderOf(writer.id), id);
    assert.deepEqual(await removeFolder(needs, { id, conversations: wish }), { ok: true });
    assert.deepEqual(await workFolders.list(), []);
    assert.equal((await conversations.get(writer.id)) !== undefined, isWriterLeft);
    // For the deleted chat undefined means that it's gone, for the others that the folder was
    // cleared. The checks before and after this one tell these apart.
    assert.deepEqual([await folderOf(writer.id), await folderOf(assistant.id)], [undefined, undefined]);
    assert.ok(await conversations.get(assistant.id));
  });
}

test('copies of long messages go from every folder that a chat ever had, and nothing else does', async () => {
  const { home, workFolders } = newDesk();
  // Each name is a past: the default folder, one still listed, the place a folder moved from, one
  // taken off the list, and the place moved to.
  const folders = ['own', 'listed', 'moved', 'removed', 'new'].map((name) => join(home, name));
  const [own = '', listed = '', moved = '', removed = '', fresh = ''] = folders;
  for (const folder of folders) mkdirSync(folder);
  await workFolders.add({ path: listed });
  const { id: movedId } = await workFolders.add({ path: moved });
  const { id: removedId } = await workFolders.add({ path: removed });
  // From here on no listed folder points to 'moved', and after the next line none points to
  // 'removed'. Their copies must be found all the same.
  await workFolders.rebind(movedId, fresh);
  await workFolders.remove(removedId);
  await workFolders.setActive('');
  const copyOf = (folder: string, chat: string) => join(inputSpillDir(folder, chat), 'message.txt');
  const copies = folders.map((folder) => copyOf(folder, 'chat'));
  // Another chat's copies lie in the same five folders, so a forgetter that clears too much would
  // be noticed.
  const others = folders.map((folder) => copyOf(folder, 'other'));
  for (const file of [...copies, ...others]) writeFileSync(file, '');
  await inputFilesForgetter({ workFolders, defaultFolder: () => own })('chat');
  assert.deepEqual(copies.filter(existsSync), []);
  assert.deepEqual(others.filter(existsSync), others);
});
