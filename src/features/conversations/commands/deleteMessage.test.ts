import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Utterance, UtteranceMeta } from '../transcripts/utterance.ts';
import { runtimeTurnOfMessage } from './deleteMessage.ts';

const entry = (id: string, speakerId: string, kind: Utterance['kind'], meta?: UtteranceMeta): Utterance => ({
  id,
  speakerId,
  speakerName: speakerId,
  content: `text of ${id}`,
  kind,
  timestamp: 1,
  ...(meta && { meta }),
});

const transcript = [
  entry('greeting', 'writer', 'node'),
  entry('asked', 'user', 'trigger'),
  entry('noted', 'system', 'system', { timeline: { kind: 'usage-answer', data: {} } }),
  entry('answered here', 'writer', 'node', { localReply: true }),
  entry('first', 'user', 'trigger', { modelContext: 'the file' }),
  entry('added', 'user', 'interjection'),
  entry('first reply', 'writer', 'node'),
  entry('second reply', 'writer', 'node'),
  entry('refused', 'user', 'trigger'),
  entry('block', 'system', 'system', { hookBlocked: true }),
  entry('last', 'user', 'trigger'),
];

const first = { userTurn: 0, expectText: 'text of first\n\nthe file' };
for (const [id, target] of [
  ['first', { ...first, part: 'turn' }],
  ['first reply', { ...first, part: 'assistant' }],
  ['last', { userTurn: 1, expectText: 'text of last', part: 'turn' }],
  ['greeting', undefined],
  ['asked', undefined],
  ['answered here', undefined],
  ['added', undefined],
  ['second reply', undefined],
  ['refused', undefined],
  ['unknown', undefined],
] as const) {
  test(`the agent ${target ? `has "${id}" in its turn ${target.userTurn}` : `never got "${id}" as a message`}`, () =>
    assert.deepEqual(runtimeTurnOfMessage(transcript, id), target));
}
