/*
 * Runs the project manager on stores in a temporary folder, with the model, the clock and the
 * workflow check under each test's control. openGroup builds one task group whose transcript is
 * gs_1; a test adds lines, calls the manager, then looks at the cards in that transcript and at
 * the prompts the model got. The last tests concern the note store and the Markdown conversion
 * alone.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../../base/log/log.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { ConversationStore } from '../../conversationStore.ts';
import { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../unreadBadge.ts';
import { PmNoteStore } from './managerNotes.ts';
import { ProjectManager } from './summaryCards.ts';
import { ensureMarkdownFormat } from './summaryMarkdown.ts';

async function openGroup() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'group-')));
  const log = silentLog;
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const created = await conversations.create({ kind: 'task', members: ['a', 'b'], taskId: 'task-1' });
  await conversations.upsert({ ...created, sessionRef: 'gs_1' });
  const notes = new PmNoteStore(scope);
  // The manager's callbacks read this object at each call, so a test can change answer, time or
  // isWorkflow midway.
  const group = {
    ...{ scope, transcripts, notes },
    time: 1_000_000,
    asked: [] as string[],
    answer: async () => '{"关键交付物": ["A", "B"], "阻塞": ""}',
    say: (speakerId: string, content: string) =>
      transcripts.appendUtterance('gs_1', { speakerId, speakerName: speakerId, content, kind: 'node' }).utterance,
    cards: () => transcripts.getTranscript('gs_1').filter(({ kind }) => kind === 'pm-summary'),
    isWorkflow: false,
  };
  const projectManager = new ProjectManager({
    ...{ scope, conversations, transcripts, notes, log },
    askModel: async ({ messages = [] }) => {
      // Noted before the answer is awaited, so a call that fails counts in asked too.
      group.asked.push(messages.at(-1)?.content ?? '');
      return group.answer();
    },
    isReady: () => true,
    isWorkflowTask: () => group.isWorkflow,
    now: () => group.time,
  });
  return { chat: created, group, projectManager };
}

test('a card comes once two members have spoken, and the next one tells only what is new', async () => {
  const { group, projectManager } = await openGroup();
  group.say('a', 'One.');
  await projectManager.eventTriggered('task-1', '');
  assert.equal(group.cards().length, 0);
  group.say('b', 'Two.');
  await projectManager.eventTriggered('task-1', '');
  // The model's JSON has become Markdown: each key a heading, the list bullets, and the empty text
  // a bullet that says so.
  assert.equal(group.cards()[0]?.content, '## 关键交付物\n- A\n- B\n\n## 阻塞\n- （无）');

  for (const content of ['Three.', 'Four.']) group.say('a', content);
  await projectManager.eventTriggered('task-1', '');
  assert.equal(group.cards().length, 1, 'a minute has to pass');
  // From 1,000,000 to 1,060,000 ms: exactly a minute is enough.
  group.time += 60_000;
  await projectManager.eventTriggered('task-1', '');
  assert.equal(group.cards().length, 2);
  assert.match(group.asked[1] ?? '', /Three\.[\s\S]*Four\./);
  assert.doesNotMatch(group.asked[1] ?? '', /One\./);
});

test('what members say while the model writes is for the next card', async () => {
  const { group, projectManager } = await openGroup();
  group.say('a', 'One.');
  group.answer = async () => {
    // Arrives after the prompt was made, so it must not count as summed up; otherwise the second
    // prompt would lack it.
    group.say('b', 'Meanwhile.');
    return '## Summary';
  };
  await projectManager.summarize('task-1', '');
  group.answer = async () => '## More';
  await projectManager.summarize('task-1', '');
  assert.match(group.asked[1] ?? '', /Meanwhile\./);
  await projectManager.summarize('task-1', '');
  assert.equal(group.asked.length, 2, 'nothing is new');
});

test('what is deleted while the model writes stands in no card and no note', async () => {
  const { group, projectManager } = await openGroup();
  const line = group.say('a', 'The code is zebra.');
  group.answer = async () => {
    // Line and note both go while the reply is pending, so a card or summary stored afterwards
    // would bring back what was deleted.
    group.transcripts.deleteUtterances('gs_1', [line.id]);
    group.notes.forget('task-1');
    return '## Zebra';
  };
  await projectManager.summarize('task-1', '');
  assert.deepEqual([group.cards(), group.notes.get('task-1').summary], [[], '']);
});

test('what the user’s own commands kept back stands in no card, and no task’s note lies elsewhere', async () => {
  const { group, projectManager } = await openGroup();
  const line = (speakerId: string, content: string, kind: 'trigger' | 'system', meta = {}) =>
    group.transcripts.appendUtterance('gs_1', { speakerId, speakerName: speakerId, content, kind, meta });
  line('user', 'The password is x', 'trigger');
  // hookBlocked concerns the user's line before it, too: neither of the two may reach the model.
  line('system', 'Not sent', 'system', { hookBlocked: true });
  line('user', 'Well?', 'trigger');
  group.say('a', 'One.');
  await projectManager.summarize('task-1', '');
  // If the model was never asked, the fallback word makes this fail instead of passing unnoticed.
  assert.doesNotMatch(group.asked[0] ?? 'password', /password|Not sent/);
  await group.notes.setCheckpoint('../../task', 1, 'u1');
  // One file is task-1.json; the other id has dots and slashes, so its file is named "~" and 32
  // hex digits of its hash, which keeps it in the folder.
  assert.equal(readdirSync(group.scope.accountPath('pm-notes')).length, 2);
});

test('without a reply of the model there is no card, and the next one tells all', async () => {
  const { group, projectManager } = await openGroup();
  group.say('a', 'One.');
  group.answer = () => Promise.reject(new Error('offline'));
  assert.equal(await projectManager.summarize('task-1', ''), undefined);
  group.answer = async () => '## Summary';
  await projectManager.summarize('task-1', '');
  // asked[0] is the failed attempt; the second has to tell the same line again.
  assert.match(group.asked[1] ?? '', /One\./);
});

for (const [unreadCount, cards] of [
  [2, 0],
  [3, 1],
] as const) {
  test(`whoever comes back to ${unreadCount} new messages gets ${cards} card`, async () => {
    const { chat, group, projectManager } = await openGroup();
    group.say('a', 'One.');
    // The count is passed in and needn't agree with the transcript, which holds one line.
    await projectManager.catchUpOnEnter({ ...chat, unreadCount });
    assert.equal(group.cards().length, cards);
  });
}

test('tasks that a workflow does get no cards', async () => {
  const { group, projectManager } = await openGroup();
  group.isWorkflow = true;
  // Two speakers would bring a card, as in the first test, so isWorkflow is what holds it back.
  for (const speaker of ['a', 'b']) group.say(speaker, 'Done.');
  await projectManager.eventTriggered('task-1', '');
  await projectManager.finalSummary('task-1', '');
  assert.equal(group.cards().length, 0);
});

test('a damaged note is set aside, and of two changes at once none is lost', async () => {
  const { group } = await openGroup();
  const { notes, scope } = group;
  await notes.setCheckpoint('task-1', 1, 'u1');
  writeFileSync(scope.accountPath('pm-notes', 'task-1.json'), '{"summary": "Half');
  const add = (what: string) =>
    notes.update('task-1', async (note) => {
      // Gives the other change a chance to run. If it didn't have to wait, both would start from
      // empty blockers and the later write would drop one.
      await new Promise(setImmediate);
      return { ...note, blockers: [...note.blockers, what] };
    });
  await Promise.all([add('one'), add('two')]);
  assert.deepEqual(notes.get('task-1').blockers, ['one', 'two']);
  // The new note, and the damaged one that was set aside.
  assert.equal(readdirSync(scope.accountPath('pm-notes')).length, 2);
});

// A nested object becomes one bullet, its pairs joined by "，" and its lists by "、"; the key with
// an empty text gets no heading here, and a bare list stays as it is.
for (const [what, reply, shown] of [
  ['Markdown in a code block', '```json\n## A\n- b\n```', '## A\n- b'],
  ['plain words', 'All fine.', 'All fine.'],
  [
    'JSON with keys of its own',
    '{"Next": {"who": "Ann", "when": ["Mon", "Tue"]}, "Empty": ""}',
    '## Next\n- who: Ann，when: Mon、Tue',
  ],
  ['a list', '["a"]', '["a"]'],
] as const) {
  test(`${what} is shown as people read it`, () => assert.equal(ensureMarkdownFormat(reply), shown));
}
