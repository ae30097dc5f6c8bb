/*
 * Checks what buildReviewContext tells a reviewer, with a made-up conversation in place of the
 * stores. One transcript holds every sort of entry that has to be skipped, joined or cut, and the
 * tests vary the request and the source around it. Sources that fail or know nothing show that
 * facts drop out one by one, down to no context at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Conversation } from './conversation.ts';
import { buildReviewContext, type ReviewSource } from './reviewContext.ts';
import type { Utterance } from './transcripts/utterance.ts';

const said = (speakerId: string, content: string, more: Partial<Utterance> = {}): Utterance => ({
  ...{ id: content, speakerId, speakerName: speakerId, content, kind: 'trigger', timestamp: 0 },
  ...more,
});

const source = (transcript: readonly Utterance[]): ReviewSource => ({
  getConversation: async (id) => (id === 'chat' ? ({ id } as Conversation) : undefined),
  getTranscript: () => transcript,
  getMode: () => 'ask',
  resolveWorkFolder: async () => '/work',
});

/**
 * Read from the end, the file note, the tool note, the blank message and the employee's question
 * are skipped. Three messages are then found, so the oldest is never reached.
 */
const talk = [
  said('user', 'too old'),
  said('user', 'Clean\n up '),
  said('writer', 'Which folder?', { kind: 'node' }),
  said('user', 'x'.repeat(700), { kind: 'interjection' }),
  said('user', '  '),
  said('user', 'the downloads'),
  said('user', 'allowed a tool', { kind: 'system' }),
  said('user', 'opened a file', { meta: { timeline: { kind: 'file' } } }),
];
const recentUserMessages = ['Clean up', `${'x'.repeat(600)}…`, 'the downloads'];

test('the reviewer learns what the user said last, the mode and the folder', async () => {
  // The rest, without its transcript, serves the last case below.
  const { getTranscript, ...rest } = source(talk);
  const known = { permissionMode: 'ask', cwd: '/work' };
  assert.deepEqual(await buildReviewContext({ conversationId: 'chat' }, source(talk)), {
    ...known,
    recentUserMessages,
  });
  // A request that names its own folder gets no cwd, and with a helper the messages move under
  // delegatedFrom.
  const own = await buildReviewContext({ conversationId: 'chat', cwd: '/tmp', subagentId: 'a' }, source(talk));
  assert.deepEqual(own, { permissionMode: 'ask', delegatedFrom: { recentUserMessages } });
  // The error is thrown inside the guarded read and caught there, so it costs the messages but
  // doesn't fail the test.
  const unreadable = () => assert.fail('damaged');
  assert.deepEqual(await buildReviewContext({ conversationId: 'chat' }, { ...rest, getTranscript: unreadable }), known);
});

test('a request of nobody has no context, one of a helper always says who sent it', async () => {
  assert.equal(await buildReviewContext({}, source(talk)), undefined);
  // With neither conversation nor mode no fact is left, which gives undefined instead of an empty
  // object.
  const gone = { ...source([]), getMode: () => undefined };
  assert.equal(await buildReviewContext({ conversationId: 'gone' }, gone), undefined);
  assert.deepEqual(await buildReviewContext({ conversationId: 'gone', subagentId: 'a' }, gone), {
    delegatedFrom: { recentUserMessages: [] },
  });
});
