/*
 * Takes old panel chats and tasks over into the conversation list and looks at what a start finds
 * there. Each call of `open` builds new stores on the same account folder, which stands for a
 * restart. A migration leaves a flag and a backup in that folder, and a note of arrived sessions
 * can give an account that is done more to take over. Several tests provoke failures by putting a
 * folder where a file belongs, or the reverse.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../base/log/log.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { PanelSessions } from '../../core/engines/panelSessions.ts';
import { ConversationStore } from '../conversations/conversationStore.ts';
import { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../conversations/unreadBadge.ts';
import { TaskStore } from '../tasks/store/taskStore.ts';
import { migrateLegacyConversations, noteOldSessions, rollbackMigration } from './oldConversations.ts';

const newScope = () => new AccountScope(mkdtempSync(join(tmpdir(), 'old-')));

/** The stores as a start opens them. */
function open(scope: AccountScope) {
  // The same instances go to the migration and back to the test, so a test can look at the stores
  // that were just changed.
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const tasks = new TaskStore({ scope, log });
  const panelSessions = new PanelSessions(scope);
  const runtimeState = { markPrefillOnNextTurn: () => {} };
  const needs = { scope, conversations, transcripts, runtimeState, tasks, panelSessions, log };
  const migrate = () => migrateLegacyConversations(needs);
  return { conversations, migrate, panelSessions, tasks, transcripts };
}

test('old chats and tasks join the list once, with what was said', async () => {
  const scope = newScope();
  const { conversations, migrate, panelSessions, tasks, transcripts } = open(scope);
  panelSessions.appendMessage('s1', 'writer', 'Writer', { role: 'user', content: 'Hello' });
  panelSessions.appendMessage('s1', 'writer', 'Writer', { role: 'assistant', content: 'Good morning' });
  // Names no agent, so there is nobody to chat with. The list below has just the two other
  // entries.
  panelSessions.appendMessage('s2', '', '', { content: 'Whose is it?' });
  const workspace = tasks.createWorkspace('Shop');
  const department = tasks.createDepartment(workspace.id, 'Sales');
  // Puts in a task with a fixed id, by which it is found again after the migration.
  tasks.restoreOrphanTask(workspace.id, department.id, { id: 't1', name: 'Prices', members: ['writer'] });
  await tasks.saved();

  await migrate();
  const chats = await conversations.list();
  assert.deepEqual(
    chats
      .map(({ kind, members, status, title }) => ({ kind, members, status, title }))
      .sort((a, b) => a.kind.localeCompare(b.kind)),
    [
      { kind: 'single', members: ['writer'], status: 'active', title: 'Writer' },
      { kind: 'task', members: ['writer'], status: 'cooling', title: 'Prices' },
    ],
  );
  // The transcript is found under the id of the old session. The role 'assistant' has become the
  // id of the agent who spoke.
  const said = transcripts.getTranscript('s1').map(({ content, speakerId }) => [speakerId, content]);
  assert.deepEqual(said, [
    ['user', 'Hello'],
    ['writer', 'Good morning'],
  ]);
  const group = chats.find(({ taskId }) => taskId === 't1');
  // The link holds from both sides: the chat names the task, and the task names the session of the
  // chat.
  assert.equal(tasks.findTaskLocation('t1')?.task.groupSessionId, group?.sessionRef);

  // After a rollback the migration runs once more over the same data. Two chats, not four, show
  // that it recognises what it took over.
  rollbackMigration(scope);
  await open(scope).migrate();
  assert.equal((await open(scope).conversations.list()).length, 2);
});

test('an old chat that could not be taken over joins the list at the next start', async () => {
  const scope = newScope();
  for (const id of ['s1', 's2']) {
    open(scope).panelSessions.appendMessage(id, 'writer', 'Writer', { role: 'user', content: 'Hello' });
  }
  // A folder where the transcript of s1 belongs makes writing that one fail, while s2 has nothing
  // in its way.
  const inTheWay = scope.accountPath('transcripts', 's1.jsonl');
  mkdirSync(inTheWay, { recursive: true });
  const chats = async () => (await open(scope).conversations.list()).map(({ sessionRef }) => sessionRef).sort();
  await open(scope).migrate();
  // The failure costs only s1; s2 joins at the same start.
  assert.deepEqual(await chats(), ['s2']);
  rmSync(inTheWay, { recursive: true });
  // With the folder gone, s1 follows and s2 isn't doubled, so the first start can't have closed
  // the matter for good.
  await open(scope).migrate();
  assert.deepEqual(await chats(), ['s1', 's2']);
});

test('an account without old data is done at once; what can not be read now is tried again', async () => {
  const scope = newScope();
  const flag = scope.accountPath('.migration-2026-05-conversations.done');
  // Before the first migration there is no backup to go back to, which is reported with a code of
  // its own.
  assert.throws(() => rollbackMigration(scope), { code: 'NO_BACKUP' });
  await open(scope).migrate();
  // The flag is written even when there was nothing to take over, with both counts at 0.
  const { migratedSingles, migratedTasks } = JSON.parse(readFileSync(flag, 'utf8'));
  assert.deepEqual([migratedSingles, migratedTasks], [0, 0]);

  const arrived = scope.accountPath('.arrived-2026-05-conversations.json');
  // A folder can't be read as a file. The note has to survive that, or the sessions it names would
  // be lost to later starts.
  mkdirSync(arrived);
  await open(scope).migrate();
  assert.ok(existsSync(arrived));

  rmSync(flag);
  rmSync(scope.accountPath('.backup-2026-05-conversations'), { recursive: true });
  // A file stands where the backup folder belongs, so no backup can be made. Then the account must
  // not be marked as done, and the next start tries again.
  writeFileSync(scope.accountPath('.backup-2026-05-conversations'), 'in the way');
  await open(scope).migrate();
  assert.ok(!existsSync(flag));
});

test('old chats from another computer join the list of an account that was done before, deleted ones do not', async () => {
  const [there, here] = [newScope(), newScope()];
  open(there).panelSessions.appendMessage('s1', 'writer', 'Writer', { role: 'user', content: 'Hello' });
  open(here).panelSessions.appendMessage('s2', 'writer', 'Writer', { role: 'user', content: 'Deleted since' });
  await open(here).migrate();
  const { conversations } = open(here);
  // Deletes the chats only from the new list. The old session s2 is still in the panel's data and
  // must not come back through the later migrations.
  for (const { id } of await conversations.list()) await conversations.delete(id);

  // Notes what the other account folder has before s1 is added here. Only noted sessions are taken
  // over although the flag is set, which tells s1 from the deleted s2.
  noteOldSessions(there.accountPath(), here.accountPath());
  open(here).panelSessions.appendMessage('s1', 'writer', 'Writer', { role: 'user', content: 'Hello' });
  await open(here).migrate();
  // The second start shows that an arrived chat is taken over once.
  await open(here).migrate();
  const chats = await open(here).conversations.list();
  assert.deepEqual(
    chats.map(({ sessionRef }) => sessionRef),
    ['s1'],
  );
});
