/*
 * Drives `Session`, `forget` and `repaired` through what can go wrong with a stored history:
 * killed writers, lost bytes, a full disk, deletions by another process, refusals by a model. The
 * tests use real files under an empty home, and several open a second `Session` there, because
 * only what that one reads back is proven to be on disk. A new `Session` knows nothing of its file
 * until `refresh` has run.
 */
import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type ForgetRequest, UNKNOWN_TOOL_RESULT_TEXT } from '../contract.ts';
import type { Message } from '../model/message.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { forget, forgetAll } from './forget.ts';
import { historyFor, repaired } from './history.ts';
import { sessionFile } from './lines.ts';
import { Session, WITHHELD } from './session.ts';

const user = (content: string, turn?: string): Message => ({ role: 'user', content, ...(turn && { turn }) });
const assistant = (content: string): Message => ({ role: 'assistant', content });
const fileOf = (home: string) => sessionFile(home, 's1');
const contents = (session: Session) => session.recent.messages.map(({ content }) => content);

test('a line that a killed process left unfinished costs only itself, for good', () => {
  const home = emptyFolder();
  new Session(home, 's1').add(user('one'));
  // Entries are written with their line break in front, so the file ends without one and the torn
  // line needs its own.
  appendFileSync(fileOf(home), '\n{"role":"user","content":"tw');
  const session = new Session(home, 's1');
  assert.equal(session.refresh(), true);
  // Blanks the torn line with spaces before appending. Reading skips a blank line, so the next
  // `refresh` finds neither a torn nor a damaged one.
  session.add(user('three'));
  const again = new Session(home, 's1');
  assert.equal(again.refresh(), true);
  assert.deepEqual(contents(again), ['one', 'three']);
  appendFileSync(fileOf(home), '\n{"role":"user","content":"fo');
  forget(home, 's1', { user_turn: 0, part: 'turn' });
  assert.equal(again.refresh(), true);
  assert.deepEqual(contents(again), ['three']);
});

test('after a power failure zeros at the end of the file count as lost history, not as a short one', () => {
  const home = emptyFolder();
  const session = new Session(home, 's1');
  for (const content of ['one', 'two', 'three']) session.add(user(content));
  const bytes = readFileSync(fileOf(home));
  // Zeros from the middle of the second line on swallow the later line breaks. What is left still
  // starts with `{`, but its zero bytes make it damaged instead of torn.
  writeFileSync(fileOf(home), bytes.fill(0, bytes.indexOf('two')));
  assert.equal(new Session(home, 's1').refresh(), false);
});

test('what a full disk had no room for is kept, and written with the next message', {
  skip: process.platform !== 'linux',
}, () => {
  const home = emptyFolder();
  const session = new Session(home, 's1');
  session.add(user('Pay the bill'));
  const soFar = readFileSync(fileOf(home));
  rmSync(fileOf(home));
  // Writes to this device fail for lack of space. It is no regular file, so `Session` doesn't try
  // to truncate it after the failure.
  symlinkSync('/dev/full', fileOf(home));
  assert.throws(() => session.add(assistant('Paid.')), { code: 'ENOSPC' });
  rmSync(fileOf(home));
  writeFileSync(fileOf(home), soFar);
  // The failed write left the known size as it was, so the restored file counts as unchanged and
  // isn't read. 'Paid.' waits in memory for the next `add`.
  assert.equal(session.refresh(), true);
  session.add(user('Thanks'));
  const again = new Session(home, 's1');
  again.refresh();
  assert.deepEqual(contents(again), ['Pay the bill', 'Paid.', 'Thanks']);
});

function talk(home: string): Session {
  const session = new Session(home, 's1');
  for (const turn of ['first', 'secret', 'third']) {
    session.add(user(`${turn} question`, `id-${turn}`));
    session.add(assistant(`${turn} answer`));
  }
  return session;
}

test('what one process deletes, a running one forgets, and no trace stays in the file', () => {
  const home = emptyFolder();
  const running = talk(home);
  // Position 3 holds number 4, so the summary covers the first two turns and leaves numbers 5 and
  // 6.
  running.summarise('They spoke of a secret.', 4);
  assert.deepEqual(contents(running), ['third question', 'third answer']);
  writeFileSync(`${fileOf(home)}.damaged-1`, 'secret');

  const ask = (request: ForgetRequest) => forget(home, 's1', request);
  assert.deepEqual(ask({ user_turn: 1, part: 'turn', expect_text: 'secret' }), { ok: false, reason: 'mismatch' });
  assert.deepEqual(ask({ user_turn: 7, part: 'turn' }), { ok: false, reason: 'not_found' });
  assert.deepEqual(ask({ turn_id: 'id-later', part: 'turn' }), { ok: false, reason: 'not_found' });
  const forgotten = { messages: 2, turn_ids: ['id-secret'] };
  assert.deepEqual(ask({ turn_id: 'id-secret', part: 'turn', expect_text: 'secret question' }), {
    ok: true,
    forgotten,
  });
  // With the secret turn gone, the third one has moved up to position 1. Only its answer goes, so
  // no turn id is reported.
  assert.deepEqual(ask({ user_turn: 1, part: 'assistant' }), { ok: true, forgotten: { messages: 1, turn_ids: [] } });
  // Adds before it has noticed the deletions. `add` raises the known size by its own bytes only,
  // so the difference stays for `refresh` to find.
  running.add(user('fourth question'));
  running.refresh();
  // The summary, which spoke of the secret, is gone too: the first turn shows again.
  assert.deepEqual(contents(running), ['first question', 'first answer', 'third question', 'fourth question']);
  for (const name of readdirSync(join(home, 'conversations'))) {
    assert.doesNotMatch(readFileSync(join(home, 'conversations', name), 'utf8'), /secret/);
  }
  forgetAll(home, 's1');
  assert.equal(ask({ user_turn: 0, part: 'turn' }), undefined);
});

test('what came along with a later message is taken out of it, an addition to a turn as a whole', () => {
  const home = emptyFolder();
  const session = new Session(home, 's1');
  session.add(user('Earlier the user said: "PIN 4711"\n\nNow go on', 't1'));
  session.add({ role: 'user', content: 'PIN 4711', steer: true });
  session.add(assistant('Right.'));
  const reply = forget(home, 's1', { part: 'text', text: 'PIN 4711' });
  // One message is cut and one removed; both count, and `t1` is named though its message stays.
  assert.deepEqual(reply, { ok: true, forgotten: { messages: 2, turn_ids: ['t1'] } });
  session.refresh();
  assert.deepEqual(contents(session), ['Earlier the user said: ""\n\nNow go on', 'Right.']);
});

test('what a model refused stays out for it, and is there for another one', () => {
  const home = emptyFolder();
  const session = talk(home);
  session.reader = 'strict';
  session.withholdFrom(2);
  assert.deepEqual(contents(session).slice(0, 3), ['first question', 'first answer', WITHHELD]);
  session.withholdOldest(2);
  assert.equal(session.recent.summary, WITHHELD);
  // Numbers 1 and 2 lie under the refused summary and the first message left is number 3, so no
  // request is in between.
  assert.deepEqual(session.requestsBefore(0), []);
  const again = new Session(home, 's1');
  again.refresh();
  again.reader = 'open';
  assert.equal(contents(again)[0], 'first question');
});

test('a summary stands for what it covers', () => {
  const session = new Session(emptyFolder(), 's1');
  for (const content of ['a', 'b', 'c']) session.add(user(content));
  session.summarise('a and b', 2);
  const [summary, message] = historyFor(session);
  assert.match(summary?.content ?? '', /a and b/);
  assert.equal(message?.content, 'c');
});

test('a history that was cut off anywhere can be sent again', () => {
  const calls = [
    { id: 'c1', name: 'terminal', input: '{}' },
    { id: 'c2', name: 'terminal', input: '{}' },
  ];
  const cutOff: Message[] = [
    { role: 'tool', callId: 'c0', content: 'nobody asked' },
    user('Do it'),
    { role: 'assistant', content: '', calls },
    { role: 'tool', callId: 'c1', content: 'done' },
    user('Well?'),
    user('Hello?'),
  ];
  // The result without a call is dropped, `c2` gets the unknown result, and a note goes before
  // each user message that would otherwise follow a turn without a reply.
  assert.deepEqual(
    repaired(cutOff).map(({ role, content }) => [role, content]),
    [
      ['user', 'Do it'],
      ['assistant', ''],
      ['tool', 'done'],
      ['tool', UNKNOWN_TOOL_RESULT_TEXT],
      ['assistant', '[This turn was interrupted before a reply.]'],
      ['user', 'Well?'],
      ['assistant', '[This turn was interrupted before a reply.]'],
      ['user', 'Hello?'],
    ],
  );
});
