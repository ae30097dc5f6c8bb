/*
 * Checks what a deleted message leaves behind. The first tests ask agentKnowledgeOf about lines of
 * one shared transcript, where the order of the lines decides the answer. The others run
 * deleteMessage on a chat of their own from openChat: they send something, delete it through
 * deleteLine or directly, and then look where the words could survive, such as the texts sent to
 * the agent, the chat's lines, the conversation list on disk or the input files.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { Utterance, UtteranceMeta } from '../transcripts/utterance.ts';
import { openChat } from '../turns/testing/chat.ts';
import { agentKnowledgeOf, deleteMessage } from './deleteMessage.ts';

/**
 * The content follows from the id, so the expected texts below can be written by hand. Without
 * meta the key is left out altogether.
 */
const entry = (id: string, speakerId: string, kind: Utterance['kind'], meta?: UtteranceMeta): Utterance => ({
  id,
  speakerId,
  speakerName: speakerId,
  content: `text of ${id}`,
  kind,
  timestamp: 1,
  ...(meta && { meta }),
});

/**
 * The lookup goes back from a line to the trigger that began its turn, so moving a line changes
 * its case. "greeting" has no trigger before it, "second reply" comes after another agent reply in
 * the same turn, and no reply after "nameless" carries a turnId.
 */
const transcript = [
  entry('greeting', 'writer', 'node'),
  entry('asked', 'user', 'trigger'),
  entry('noted', 'system', 'system', { timeline: { kind: 'usage-answer', data: {} } }),
  entry('answered here', 'writer', 'node', { localReply: true }),
  entry('first', 'user', 'trigger', { modelContext: 'the file' }),
  entry('added', 'user', 'interjection'),
  entry('first reply', 'writer', 'node', { turnId: 't1' }),
  entry('second reply', 'writer', 'node'),
  entry('its own reply', 'writer', 'node', { autonomous: true, turnId: 't2' }),
  entry('refused', 'user', 'trigger'),
  entry('block', 'system', 'system', { hookBlocked: true }),
  entry('nameless', 'user', 'trigger'),
  entry('nameless reply', 'writer', 'node'),
];

/**
 * The content of "first", an empty line and its modelContext. The reply is looked up with the same
 * text, because a turn is recognised by what its trigger told the model, whichever part of it
 * goes.
 */
const first = { turnId: 't1', expectText: 'text of first\n\nthe file' };
for (const [id, known] of [
  ['first', { ...first, part: 'turn' }],
  ['first reply', { ...first, part: 'assistant' }],
  ['added', 'session'],
  ['its own reply', 'session'],
  ['nameless', 'session'],
  ['greeting', undefined],
  ['asked', undefined],
  ['answered here', undefined],
  ['second reply', undefined],
  ['refused', undefined],
  ['unknown', undefined],
] as const) {
  const what = known === 'session' ? 'somewhere in its memory' : known ? `in its turn ${known.turnId}` : 'not at all';
  test(`the agent knows "${id}" ${what}`, () => assert.deepEqual(agentKnowledgeOf(transcript, id), known));
}

test('what was told again with a later message is forgotten there, too', () => {
  // The flag is on the very last line. The lookup scans from the start of the message's turn to
  // the end of the transcript, so "first", which alone would give turn t1, now gives "session".
  const later = [...transcript, entry('again', 'user', 'trigger'), entry('so', 'writer', 'node', { hasHistory: true })];
  assert.equal(agentKnowledgeOf(later, 'first'), 'session');
});

/** Deletes the line that says this, and gives the sessions that the agent forgot. */
async function deleteLine(chat: Awaited<ReturnType<typeof openChat>>, content: string) {
  const forgotten: string[] = [];
  const resetAgentSession = async (id: string) => forgotten.push(id);
  // A line that isn't found gives an empty id. deleteMessage answers that with ok: false, so a
  // mistyped text fails at the assertion below and can't pass as "nothing forgotten".
  const messageId = chat.transcripts.getTranscript(chat.id).find((line) => line.content === content)?.id ?? '';
  // The recorder comes after the spread, so it takes the place of any resetAgentSession that the
  // chat brings along.
  const { ok } = await deleteMessage({ ...chat, resetAgentSession }, { conversationId: chat.id, messageId });
  assert.equal(ok, true);
  return forgotten;
}

test('an addition that is deleted while it waits goes out no more', async () => {
  const chat = await openChat(
    () => {},
    () => assert.fail('it went out'),
  );
  const turn = chat.send('Write a letter');
  // Sending goes on in the background. Only when the agent has the first text is there a running
  // turn that an addition can wait for.
  while (chat.agent.sent.length === 0) await new Promise(setImmediate);
  await chat.orchestrator.steer(chat.id, 'Send it to the customer');
  // An addition taken back in time never got to the agent, so no session has to be reset and the
  // list stays empty.
  assert.deepEqual(await deleteLine(chat, 'Send it to the customer'), []);
  chat.agent.end('Dear …');
  await turn;
  // Something sent late would only show after the turn has ended, so the comparison waits a little
  // for it.
  await new Promise((resolve) => setTimeout(resolve, 300));
  assert.deepEqual(chat.agent.sent, ['Write a letter']);
});

test('whoever deletes the message that is being answered stops the answer, and the agent forgets both', async () => {
  const chat = await openChat(() => {});
  const turn = chat.send('Log in with the password 4711');
  while (chat.agent.sent.length === 0) await new Promise(setImmediate);
  // The turn is still running, so the whole session is reset and no single message is taken out of
  // it.
  assert.deepEqual(await deleteLine(chat, 'Log in with the password 4711'), [chat.id]);
  // Nothing here ends the agent's answer. The turn can only settle because deleteMessage stopped
  // it.
  await turn;
  assert.ok(!chat.lines().join().includes('4711'));
  const { title, lastMessagePreview } = (await chat.conversations.list())[0] ?? {};
  // The title must be there as well as clean of the number: an empty list gives undefined and
  // fails.
  assert.ok(title && !`${title} ${lastMessagePreview}`.includes('4711'));
});

test('after a crash nothing tells of a deleted message that is gone from its conversation', async () => {
  const chat = await openChat((agent) => agent.end('Fine.'));
  await chat.send('Log in with the password 4711');
  const { transcripts } = chat;
  let list = '';
  // Passes calls on to the real store, but reads the list from disk just before the line is
  // erased. A crash at that moment would leave exactly this file, so it must already be without
  // the message.
  const watched = {
    readTranscript: (ref: string) => transcripts.readTranscript(ref),
    getTranscript: (ref: string) => transcripts.getTranscript(ref),
    eraseUtterances: (ref: string, ids: readonly string[]) => {
      list = readFileSync(chat.scope.accountPath('conversations.json'), 'utf8');
      return transcripts.eraseUtterances(ref, ids);
    },
  };
  const messageId = transcripts.getTranscript(chat.id)[0]?.id ?? '';
  await deleteMessage({ ...chat, transcripts: watched }, { conversationId: chat.id, messageId });
  // Shows that the file was really read and still has the reply. The empty starting value would
  // pass the next check by itself.
  assert.match(list, /Fine/);
  assert.doesNotMatch(list, /4711/);
});

test('of a message that was too long for the model no file is left beside the work', async () => {
  const chat = await openChat((agent) => agent.end('Fine.'));
  // 22 characters and 120,000 times 12 more, so 1,440,022 in all.
  const long = `The password is 4711. ${'More words. '.repeat(120_000)}`;
  await chat.send(long);
  const folder = await chat.resolveConversationWorkingDirectory(chat.id);
  const files = () => globSync('.quorvane-input/*/*', { cwd: folder });
  // Without a file at this point, the empty list at the end would prove nothing.
  assert.equal(files().length, 1);
  await deleteLine(chat, long);
  assert.deepEqual(files(), []);
});
