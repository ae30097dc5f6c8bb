/*
 * Runs the conversation store against real files in a fresh temporary folder, with a real
 * transcript store beside it. Each test gets its own desk: one folder, one hand-driven clock, one
 * badge count, and a store over them. A restart is played by calling `open` again, which builds a
 * store with empty memory over the same folder, so whatever it knows must have come from what was
 * saved. Since `create`, `appendMessage` and `setStatus` don't wait for the write, tests that
 * touch the list file directly first flush the waiting writes or await an `upsert`.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { onRendererEvent } from '../../base/broadcast.ts';
import { flushCoalescedWrites } from '../../base/files/coalescedWrite.ts';
import { silentLog } from '../../base/log/log.ts';
import { registerDictionary, setLocale } from '../../base/texts/translate.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import type { Conversation } from './conversation.ts';
import { ConversationStore, type ConversationStoreNeeds } from './conversationStore.ts';
import { backfillTaskConversations, healOrphanTaskConversations, type WorkspaceTasks } from './taskConversations.ts';
import { TranscriptStore } from './transcripts/transcriptStore.ts';
import { UnreadBadge } from './unreadBadge.ts';

const MINUTE = 60_000;

/**
 * What is given in `more` is spread last, so a test can add work folders or tasks, or replace one
 * of the standard parts.
 */
function newDesk(more: Partial<ConversationStoreNeeds> = {}) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'conversations-')));
  const transcripts = new TranscriptStore({ scope, log: silentLog });
  // Closures below read and write this very object, so a test can move `desk.clock` forward or
  // reset `desk.badge`. Taking `clock` out by destructuring gives only its value at that moment.
  const desk = { scope, transcripts, clock: Date.now(), badge: 0 };
  const badge = new UnreadBadge((count) => {
    desk.badge = count;
  });
  // Each reading of the time moves the clock by one millisecond. Two records made in a row
  // therefore have different times, and sorting by newest gives a fixed order.
  const open = () =>
    new ConversationStore({ scope, transcripts, badge, log: silentLog, now: () => desk.clock++, ...more });
  const path = scope.accountPath('conversations.json');
  // `Object.assign` returns `desk` itself and not a copy; with a copy, changes to the clock would
  // not reach the stores.
  return Object.assign(desk, { open, path, store: open() });
}

/**
 * Listens only while `work` runs and notes each push as channel and id, with ` deleted` added for
 * a removal. Work that pushes nothing gives an empty list.
 */
async function pushesDuring(work: () => Promise<unknown>): Promise<string[]> {
  const pushes: string[] = [];
  const end = onRendererEvent((channel, payload) => {
    const { id, deleted } = payload as { id: string; deleted?: boolean };
    pushes.push(`${channel} ${id}${deleted ? ' deleted' : ''}`);
  });
  await work();
  end();
  return pushes;
}

const chat = { kind: 'single', members: ['writer'] } as const;

test('a chat is named by its first message, counts what is unread and survives a restart', async () => {
  const desk = newDesk();
  const { store } = desk;
  const created = await store.create(chat);
  // `create` leaves `sessionRef` empty; this completes the record as a real creator would.
  await store.upsert({ ...created, sessionRef: created.id });
  await store.appendMessage(created.id, '你好，写一份周报。');
  // With false as the last argument the preview changes but the count stays at 1. The title stays
  // too, because the first message already replaced the default one.
  await store.appendMessage(created.id, '再短一点', false);
  // A chat with an `origin` is not counted as unread, which is why the group ends with 0 in spite
  // of its message.
  const origin = { platform: 'wecom', chatId: '1', gatewaySessionId: 'g' };
  const im = await store.create({ ...chat, title: '群', origin });
  await store.appendMessage(im.id, '在吗');
  // Spreads the record as it was at creation, so this one has the member's name as title, nothing
  // unread and the oldest time, and comes last in the list.
  await store.upsert({ ...created, id: 'other', sessionRef: 'other' });
  // Reset so that the 1 expected below can only come from the reopened store, which updates the
  // badge when it first loads the list.
  desk.badge = 0;
  const listed = (await desk.open().list()).map(({ title, lastMessagePreview, unreadCount, sessionRef }) => {
    return [title, lastMessagePreview, unreadCount, sessionRef === created.id];
  });
  assert.deepEqual(listed, [
    ['群', '在吗', 0, false],
    ['写一份周报', '再短一点', 1, true],
    ['writer', '', 0, false],
  ]);
  assert.equal(desk.badge, 1);
  assert.equal((await store.findByGatewaySession('g'))?.id, im.id);
});

test('a title that the user chose stays, even one that new chats have', async () => {
  const { store } = newDesk();
  const { id } = await store.create(chat);
  // `renamed` is what protects the title: `appendMessage` looks at it before it asks whether the
  // title is a default one.
  await store.update(id, { title: '通用助手', renamed: true });
  await store.appendMessage(id, '写一份周报');
  assert.equal((await store.get(id))?.title, '通用助手');
});

test('a temporary fork is told to nobody and gone after a restart', async () => {
  const desk = newDesk();
  let fork: Conversation | undefined;
  const pushes = await pushesDuring(async () => {
    fork = await desk.store.create({ ...chat, ephemeral: true, ephemeralPurpose: 'x'.repeat(99) });
    await desk.store.upsert(fork);
  });
  // Neither `create` nor `upsert` may push a temporary conversation. Its purpose is cut from 99
  // characters to 64.
  assert.deepEqual([pushes, fork?.ephemeralPurpose?.length], [[], 64]);
  assert.equal((await desk.store.list()).length, 0);
  assert.equal((await desk.store.list({ includeEphemeral: true })).length, 1);
  const next = desk.open();
  // The record itself doesn't survive, but its id is handed out by `drainPurged`, so that whoever
  // cleans up can still find its traces.
  assert.deepEqual([await next.get(fork?.id), next.drainPurged()[0]?.id], [undefined, fork?.id]);
});

test('whose traces are still there after a restart is told until they are gone, and never one whose files are in use', async () => {
  const { open, store } = newDesk();
  // Three deleted chats with three fates: the first stays away, the second is put back, and the
  // third lives on through another chat that uses its transcript.
  const [gone, back, read] = [await store.create(chat), await store.create(chat), await store.create(chat)];
  for (const { id } of [gone, back, read]) await store.delete(id);
  await store.upsert(back);
  await store.upsert({ ...read, id: 'reader', sessionRef: read.id });
  // Nothing is told in the run that did the deleting; only a later start asks for leftovers.
  assert.deepEqual(store.drainPurged(), []);

  const leftovers = (drained: ReturnType<typeof store.drainPurged>) => drained.map(({ id }) => id);
  // A run in between that saves the list must not lose the note about the chat that is gone.
  await open().upsert(back);
  const next = open();
  // The second call is empty because each is told once per run. The chat that was put back is
  // missing, and so is the one whose transcript the reader uses.
  assert.deepEqual([leftovers(next.drainPurged()), leftovers(next.drainPurged())], [[gone.id], []]);
  next.forgetPurged(gone.id);
  await next.delete('reader');
  // With the reader deleted, nobody uses the transcript any more, so both ids come up now. The
  // first chat was forgotten and doesn't return.
  assert.deepEqual(leftovers(open().drainPurged()), [read.id, 'reader']);
});

test('a chat that was only opened is gone after the next start, unless it was just opened or has a name', async () => {
  const { open, clock, store, transcripts } = newDesk();
  const begun = async (more: Partial<Conversation> = {}) => {
    const created = await store.create(chat);
    await store.update(created.id, { sessionRef: created.id, ...more });
    return created.id;
  };
  // Six minutes is past the limit of five, so age alone would let these chats go.
  const createdAt = new Date(clock - 6 * MINUTE).toISOString();
  // The first is old, unnamed and empty and is left out of `kept`. The second is saved by its
  // name, the third by its recent creation.
  const [, ...kept] = [await begun({ createdAt }), await begun({ createdAt, renamed: true }), await begun()];
  const written = await begun({ createdAt });
  // Goes straight to the transcript, so the preview in the list stays empty. Only the count of
  // transcript lines, 1 instead of 0, keeps this chat.
  transcripts.appendUtterance(written, { speakerId: 'user', speakerName: '我', content: '', kind: 'trigger' });
  const next = open();
  await next.removeUnused();
  assert.deepEqual(new Set((await next.list()).map(({ id }) => id)), new Set([...kept, written]));
});

test('an abandoned task conversation disappears after five minutes, but nothing that was said is deleted', async () => {
  const desk = newDesk();
  const { id } = await desk.store.create({ kind: 'task', members: [] });
  desk.clock += 4 * MINUTE;
  assert.equal((await desk.store.list()).length, 1);
  // Now five minutes have passed since creation, and the age check lets go from exactly five on.
  // It is `list` itself that removes the record and pushes the deletion.
  desk.clock += MINUTE;
  assert.deepEqual(await pushesDuring(() => desk.store.list()), [`conversation:updated ${id} deleted`]);
  assert.equal((await desk.store.list()).length, 0);
  // An abandoned record is removed without being noted as purged, so no later start is told to
  // clean up its traces.
  assert.deepEqual(desk.open().drainPurged(), []);
});

test('everybody has one default chat, greeted in the current language, and keeps the last one', async () => {
  const desk = newDesk();
  const seeded = await desk.store.seedDefaultIfNeeded();
  assert.ok(seeded);
  assert.equal(await desk.open().seedDefaultIfNeeded(), undefined);
  const greeting = desk.transcripts.getTranscript(seeded.sessionRef)[0]?.content ?? '';
  // The greeting's own text is the dictionary key, so it is read from the transcript instead of
  // being written out here.
  registerDictionary('en-US', { [greeting]: 'Hello' });
  setLocale('en-US');
  assert.equal((await desk.store.list())[0]?.lastMessagePreview, 'Hello');
  setLocale('zh-CN');
  // `list` translates a copy for display, while `get` hands out the stored record, which still
  // holds the original text.
  assert.equal((await desk.store.get(seeded.id))?.lastMessagePreview, greeting);
  await assert.rejects(desk.store.delete(seeded.id), { code: 'LAST_DEFAULT_CHAT' });
  // A second default chat lifts the block on deleting the first, and then becomes the last one
  // itself.
  await desk.store.upsert({ ...seeded, id: 'second' });
  assert.deepEqual(await desk.store.delete(seeded.id), { kind: 'single', taskId: undefined });
  await assert.rejects(desk.store.delete('second'), { code: 'LAST_DEFAULT_CHAT' });
});

test('data from another computer brings no second greeting, and takes no chat away', async () => {
  const { open, store, transcripts } = newDesk();
  const seeded = await store.seedDefaultIfNeeded();
  assert.ok(seeded);
  for (const id of ['theirs', 'used']) await store.upsert({ ...seeded, id, sessionRef: id });
  // Two lines put this chat over the limit of one that a mere greeting may have. `theirs` has no
  // lines and counts as a second greeting, so it goes.
  for (const content of ['Hello', 'What is left?']) {
    transcripts.appendUtterance('used', { speakerId: 'user', speakerName: '我', content, kind: 'trigger' });
  }
  await open().removeUnused();
  assert.deepEqual(new Set((await open().list()).map(({ id }) => id)), new Set([seeded.id, 'used']));
});

test('an archived conversation comes back, an unknown one stays unknown', async () => {
  const { store } = newDesk();
  const { id } = await store.create(chat);
  await store.setStatus(id, 'archived');
  await store.restore(id);
  // An unknown id has no status, so it is not `archived` and nothing is added.
  await store.restore('unknown');
  assert.equal((await store.get(id))?.status, 'cooling');
  assert.deepEqual([await store.delete('unknown'), (await store.list()).length], [undefined, 1]);
});

test('a work folder must exist; without a choice the active one is taken', async () => {
  const folder = { id: 'f' };
  const workFolders = {
    get: async (id: string) => (id === 'f' ? folder : undefined),
    getActive: async () => folder,
  };
  const { store } = newDesk({ workFolders });
  const folderOf = async (workFolderId?: string | null) => (await store.create({ ...chat, workFolderId })).workFolderId;
  // Absent takes the active folder, while an empty string or null means none.
  assert.deepEqual(
    [await folderOf(), await folderOf('f'), await folderOf(''), await folderOf(null)],
    ['f', 'f', undefined, undefined],
  );
  await assert.rejects(folderOf('x'), { code: 'WORK_FOLDER_NOT_FOUND' });
  // The folder is checked before the record is made, so the refused fifth call leaves nothing in
  // the list.
  assert.equal((await store.list()).length, 4);
});

// The first text doesn't parse. The second does, but its `conversations` is not a list; both must
// be treated as damage.
for (const [what, stored] of [
  ['broken JSON', '{"conversations":[{"id"'],
  ['another content', '{"conversations":{}}'],
] as const) {
  test(`a list of ${what} is set aside`, async () => {
    const desk = newDesk();
    writeFileSync(desk.path, stored);
    assert.deepEqual(await desk.store.list(), []);
    // If no file was set aside, the empty default makes the next line read the folder itself,
    // which throws and fails the test.
    const [aside = ''] = readdirSync(join(desk.path, '..')).filter((name) => name.includes('.corrupt-'));
    assert.equal(readFileSync(join(desk.path, '..', aside), 'utf8'), stored);
  });
}

test('a list with a byte order mark, as some editors write it, is read like any other', async () => {
  const desk = newDesk();
  const { id } = await desk.store.create(chat);
  await flushCoalescedWrites();
  // `JSON.parse` refuses a leading byte order mark, so a reader that leaves it in would take a
  // good list for a damaged one.
  writeFileSync(desk.path, `\ufeff${readFileSync(desk.path, 'utf8')}`);
  assert.equal((await desk.open().list())[0]?.id, id);
});

test('after damage the chats are there again, and one of them says what happened', async () => {
  const desk = newDesk();
  const { store, transcripts } = desk;
  const [kept, lost] = [await store.create({ ...chat, title: 'My own title' }), await store.create(chat)];
  for (const { id } of [kept, lost]) {
    await store.update(id, { sessionRef: id });
    transcripts.appendUtterance(id, { speakerId: 'user', speakerName: '我', content: '写一份周报', kind: 'trigger' });
    transcripts.appendUtterance(id, { speakerId: 'writer', speakerName: 'W', content: '好', kind: 'node' });
  }
  await flushCoalescedWrites();
  const content = readFileSync(desk.path, 'utf8');
  // Cuts the text just before the second chat's id. The first record is still in what remains; the
  // second has to be put together from its transcript, with the title from the message and the
  // member from the speaker.
  writeFileSync(desk.path, content.slice(0, content.indexOf(lost.id)));
  const rescued = await desk.open().list();
  assert.deepEqual(
    new Map(rescued.map(({ id, title, members }) => [id, [title, ...members]])),
    new Map([
      [kept.id, ['My own title', 'writer']],
      [lost.id, ['写一份周报', 'writer']],
    ]),
  );
  assert.match(transcripts.getTranscript(kept.id).at(-1)?.content ?? '', /2 .*\.corrupt-/);
  assert.equal(desk.badge, 1);
  await flushCoalescedWrites();
  const reopened = desk.open();
  // Still two after another start: the rescued list was saved and the rescue doesn't add the chats
  // again.
  assert.equal((await reopened.list()).length, 2);
  // The copy of the damaged list knows its title, too.
  await reopened.delete(kept.id);
  assert.deepEqual(
    readdirSync(join(desk.path, '..')).filter((name) => name.includes('.corrupt-')),
    [],
  );
});

test('a list that can’t be read is never written over, and what is new joins it', async () => {
  const desk = newDesk();
  const before = await desk.store.create(chat);
  // A field the store doesn't know, to show at the end that it is carried through the merge.
  await desk.store.upsert({ ...before, custom: 1 } as Conversation);
  const stored = readFileSync(desk.path);
  rmSync(desk.path);
  // A folder in place of the file makes reading fail with an error other than a missing file,
  // which would simply mean an empty list.
  mkdirSync(desk.path);
  const store = desk.open();
  const added = await store.create(chat);
  await store.upsert(added);
  // The list can't be read, so a default chat may already be in it, and none is added.
  assert.equal(await store.seedDefaultIfNeeded(), undefined);
  rmSync(desk.path, { recursive: true });
  writeFileSync(desk.path, stored);
  // The waiting write now finds a readable file and must join the new chat to what is there, not
  // replace it.
  await flushCoalescedWrites();
  const kept = await desk.open().list();
  assert.deepEqual(new Set(kept.map(({ id }) => id)), new Set([before.id, added.id]));
  assert.ok(kept.some((conversation) => 'custom' in conversation));
});

test('each account has its own list, whatever still waits to be written', async () => {
  const { scope, store } = newDesk();
  scope.setActiveAccountKey('one');
  const { id } = await store.create(chat);
  // The path follows the active key, and the first list may still wait for its write. The store
  // keeps such a file in memory, so switching back finds the chat either way.
  scope.setActiveAccountKey('two');
  assert.deepEqual(await store.list(), []);
  scope.setActiveAccountKey('one');
  assert.deepEqual(
    (await store.list()).map((conversation) => conversation.id),
    [id],
  );
});

test('tasks and their conversations are one to one again', async () => {
  const task = { id: 't1', name: '季报', members: ['writer'] };
  const restored: string[] = [];
  const departments = [{ id: 'd', tasks: [task] }];
  const tasks: WorkspaceTasks = {
    listWorkspaces: () => [{ id: 'w', departments }],
    createWorkspace: () => assert.fail('there is one'),
    createDepartment: () => assert.fail('there is one'),
    restoreOrphanTask: (_workspace, _department, { id }) => restored.push(id),
    // Fails on purpose: the backfill must still make the conversation and count it.
    setTaskGroupSession: () => {
      throw new Error('gone');
    },
    isDynamicWorkflowTask: ({ id }) => id === 't1',
    superTaskLocation: (id) => `/super/${id}`,
  };
  const { store, transcripts } = newDesk({ tasks });
  // Its task is not among the workspace's tasks, so healing asks for that task to be restored.
  await store.create({ kind: 'task', members: [], taskId: 'lost' });
  assert.equal(await healOrphanTaskConversations(store, tasks), 1);
  assert.deepEqual(restored, ['lost']);
  assert.equal(await backfillTaskConversations(store, tasks, transcripts), 1);
  const made = await store.findByTaskId('t1');
  assert.ok(made);
  assert.match(made.sessionRef, /^gs_t1_/);
  const said = { speakerId: 'writer', speakerName: '', kind: 'node', timestamp: 5 } as const;
  transcripts.appendUtterance(made.sessionRef, { ...said, content: ' 完成 ' });
  // The conversation exists by now, so this 1 counts an update: preview and time are taken over
  // from the transcript. The timestamp 5 is in milliseconds and becomes `00:00:00.005Z`, and the
  // preview loses its spaces.
  assert.equal(await backfillTaskConversations(store, tasks, transcripts), 1);
  const listed = (await store.list()).find(({ taskId }) => taskId === 't1');
  assert.deepEqual(
    [listed?.lastMessagePreview, listed?.lastMessageAt, listed?.navigateTo],
    ['完成', '1970-01-01T00:00:00.005Z', '/super/t1'],
  );
  // With both sides in step, a further run changes nothing.
  assert.equal(await backfillTaskConversations(store, tasks, transcripts), 0);
});
