import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { INTERRUPTED_TOOL_RESULT_TEXT } from '../contract.ts';
import type { Message } from '../model/message.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { historyFor, repaired } from './history.ts';
import { Session } from './session.ts';

const user = (content: string): Message => ({ role: 'user', content });
const assistant = (content: string): Message => ({ role: 'assistant', content });

function fileOf(home: string): string {
  const folder = join(home, 'conversations');
  return join(folder, readdirSync(folder)[0] ?? '');
}

const contents = (session: Session) => session.recent.messages.map(({ content }) => content);

test('a line that a killed process left unfinished costs only itself', () => {
  const home = emptyFolder();
  new Session(home, 's1').add(user('one'));
  appendFileSync(fileOf(home), '\n{"role":"user","content":"tw');
  const session = new Session(home, 's1');
  assert.equal(session.refresh(), true);
  session.add(user('three'));
  const again = new Session(home, 's1');
  again.refresh();
  assert.deepEqual(contents(again), ['one', 'three']);
});

test('what one process deletes, a running one forgets, and no trace stays in the file', () => {
  const home = emptyFolder();
  const running = new Session(home, 's1');
  for (const turn of ['first', 'secret', 'third']) {
    running.add(user(`${turn} question`));
    running.add(assistant(`${turn} answer`));
  }
  running.summarise('They spoke of a secret.', 4);
  assert.deepEqual(contents(running), ['third question', 'third answer']);

  const other = new Session(home, 's1');
  assert.equal(other.remove({ userTurn: 1, part: 'turn', expected: 'secret' }), 'mismatch');
  assert.equal(other.remove({ userTurn: 7, part: 'turn', expected: '' }), 'not_found');
  assert.equal(other.remove({ userTurn: 1, part: 'turn', expected: 'secret question' }), undefined);
  assert.equal(other.remove({ userTurn: 1, part: 'assistant', expected: '' }), undefined);
  running.add(user('fourth question'));
  running.refresh();
  assert.deepEqual(contents(running), ['first question', 'first answer', 'third question', 'fourth question']);
  assert.doesNotMatch(readFileSync(fileOf(home), 'utf8'), /secret/);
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
  assert.deepEqual(
    repaired(cutOff).map(({ role, content }) => [role, content]),
    [
      ['user', 'Do it'],
      ['assistant', ''],
      ['tool', 'done'],
      ['tool', INTERRUPTED_TOOL_RESULT_TEXT],
      ['assistant', '[This turn was interrupted before a reply.]'],
      ['user', 'Well?'],
      ['assistant', '[This turn was interrupted before a reply.]'],
      ['user', 'Hello?'],
    ],
  );
});
