import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PanelSessions } from './panelSessions.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'panel-'));
const openIn = (folder: string, now = Date.now) =>
  new PanelSessions({ accountPath: (...names: string[]) => join(folder, ...names) }, now);

test('a session keeps its employee and its latest messages, and outlives a restart', () => {
  const folder = newFolder();
  const messages = Array.from({ length: 2000 }, (_, number) => ({ content: `${number}` }));
  writeFileSync(
    join(folder, 'sessions.json'),
    JSON.stringify({ a: { roleId: 'r', roleName: 'R', createdAt: 1, messages }, broken: {} }),
  );
  openIn(folder).appendMessage('a', 'other', 'Other', { content: 'x'.repeat(100) });
  const [summary, ...others] = openIn(folder).listSessions();
  assert.deepEqual(others, []);
  assert.deepEqual(summary, {
    ...{ sessionId: 'a', roleId: 'r', roleName: 'R', createdAt: 1 },
    ...{ lastMessage: 'x'.repeat(60), messageCount: 2000 },
  });
  assert.equal(openIn(folder).getSession('a')?.messages[0]?.content, '1');
});

test('the oldest of too many sessions goes', () => {
  const folder = newFolder();
  const all = Array.from({ length: 500 }, (_, at) => [`s${at}`, { createdAt: at + 1, messages: [] }]);
  writeFileSync(join(folder, 'sessions.json'), JSON.stringify(Object.fromEntries(all)));
  const sessions = openIn(folder, () => 1000);
  sessions.appendMessage('new', 'r', 'R', { content: 'x' });
  assert.equal(sessions.listSessions().length, 500);
  assert.equal(sessions.getSession('s0'), undefined);
  assert.deepEqual([sessions.removeSession('new'), sessions.removeSession('new')], [true, false]);
  assert.equal(sessions.getSession('constructor'), undefined);
});

test('another kind of file is set aside', () => {
  const folder = newFolder();
  writeFileSync(join(folder, 'sessions.json'), '[]');
  assert.deepEqual(openIn(folder).listSessions(), []);
  assert.match(readdirSync(folder).join(), /sessions\.json\.corrupt-\d+/);
});
