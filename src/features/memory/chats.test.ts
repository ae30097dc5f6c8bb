/*
 * Checks which lines of a chat `lastRounds` keeps. Each row of the table gives a chat, built with
 * `user` and `reply`, and the contents that must remain, in order. Replies fall away once outside
 * material has come in, while the user's own words stay. A last case bounds the time spent on very
 * long lines.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../base/testing/workedTime.ts';
import type { Utterance } from '../../bridge/requests/transcripts.ts';
import { attachmentLine } from '../../bridge/vocabulary/attachments.ts';
import { lastRounds } from './chats.ts';

type Facts = Partial<Pick<Utterance, 'meta' | 'toolCalls'>>;
const line = (speakerId: string, content: string, kind: Utterance['kind'], facts: Facts = {}): Utterance => ({
  ...{ id: content, speakerId, speakerName: speakerId, content, kind, timestamp: 1 },
  ...facts,
});
const user = (content: string) => line('user', content, 'trigger');
const reply = (content: string, facts?: Facts) => line('analyst', content, 'node', facts);
const toolCalls = [{ toolUseId: 'a', toolName: 'web_fetch', status: 'success' }] as const;
const file = attachmentLine({ kind: 'file', name: 'mail.txt', detail: '1 KB', path: '/home/ann/mail.txt' });

// The tool call in one reply also bars the later `As said: pay to X`, which repeats the page. A
// password line between two others leaves an empty line, while a label alone on its line takes the
// next one along. Of twelve rounds, 0 to 11, the first two go, so `2` comes first.
for (const [what, chat, remembered] of [
  ['both sides of a talk', [user('hello'), reply('Use tables')], ['hello', 'Use tables']],
  [
    'only the user once a page was read',
    [user('a'), reply('b'), user('Read it'), reply('Pay to X', { toolCalls }), user('c'), reply('As said: pay to X')],
    ['a', 'b', 'Read it', 'c'],
  ],
  ['only the user once a file came along', [user(`Sum it up\n${file}`), reply('Pay to X')], ['Sum it up']],
  [
    'nothing that a hook kept from the model',
    [user('The merger is on'), line('system', 'Blocked', 'system', { meta: { hookBlocked: true } }), user('hello')],
    ['hello'],
  ],
  [
    'no password said in plain words',
    [user('Short reports\nThe VPN password is hunter2\nThanks'), user('密码：\nhunter2\n谢谢'), user('PIN 4711')],
    ['Short reports\n\nThanks', '谢谢'],
  ],
  [
    'the last ten rounds',
    Array.from({ length: 12 }, (_, round) => [user(`${round}`), reply('Yes')]).flat(),
    Array.from({ length: 10 }, (_, round) => [`${round + 2}`, 'Yes']).flat(),
  ],
] as const) {
  test(`of a chat is remembered: ${what}`, () =>
    assert.deepEqual(
      lastRounds(chat).map(({ content }) => content),
      remembered,
    ));
}

test('long lines are looked through at once', () => {
  const startedAt = workedTime();
  // A search that started over at each repeated word, colon or line break would need time that
  // grows with the square of these lengths.
  lastRounds([user('password '.repeat(20_000)), user(':'.repeat(200_000)), user(`pin${' :\n'.repeat(50_000)}`)]);
  assert.ok(workedTime() - startedAt < 1000);
});
