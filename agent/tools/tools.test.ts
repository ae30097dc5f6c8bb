import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import type { Loose } from '../../src/base/loose.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { editTool, readTool, writeTool } from './files.ts';
import { listTool, searchTool } from './search.ts';
import { terminalTool } from './terminal.ts';
import type { Tool, ToolContext } from './tool.ts';

const contextOf = (folder: string, onOutput = (_stream: string, _text: string) => {}): ToolContext => ({
  folder,
  home: folder,
  // Shells complain about languages that the machine doesn't have.
  environment: { ...process.env, LC_ALL: 'C' },
  signal: new AbortController().signal,
  mask: (text) => text,
  onOutput,
});

const use = (tool: Tool, folder: string, input: Loose) => tool.run(input, contextOf(folder));

for (const [what, before, input, after] of [
  ['a unique text', 'a\nb\nc\n', { old_text: 'b', new_text: 'B$&' }, 'a\nB$&\nc\n'],
  ['every occurrence when asked', 'x x', { old_text: 'x', new_text: 'y', replace_all: true }, 'y y'],
  ['lines in a file of Windows', 'a\r\nb\r\nc', { old_text: 'a\nb', new_text: 'a\nB' }, 'a\r\nB\r\nc'],
  ['text behind a byte order mark', '\ufeffa', { old_text: 'a', new_text: 'b' }, '\ufeffb'],
] as const) {
  test(`edits ${what}`, async () => {
    const folder = emptyFolder();
    writeFileSync(join(folder, 'file'), before);
    await use(editTool, folder, { path: 'file', ...input });
    assert.equal(readFileSync(join(folder, 'file'), 'utf8'), after);
  });
}

for (const [what, old, message] of [
  ['stands several times', 'x', /stands 2 times/],
  ['is missing', 'z', /Read the file again/],
  ['is empty', '', /Read the file again/],
  ['has other blanks', 'if (a) {\nx', /differ from it only in blanks:\n {2}if \(a\) \{\n {4}x$/],
] as const) {
  test(`an edit whose text ${what} changes nothing and says how to mend it`, async () => {
    const folder = emptyFolder();
    const content = '  if (a) {\n    x\n  }\nx';
    writeFileSync(join(folder, 'file'), content);
    await assert.rejects(use(editTool, folder, { path: 'file', old_text: old, new_text: 'y' }), { message });
    assert.equal(readFileSync(join(folder, 'file'), 'utf8'), content);
  });
}

test('no edit of the settings is lost that is made while another one is under way', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, '.env'), 'KEY=1\n');
  const lines = ['A=1\n', 'B=1\n', 'C=1\n'];
  const edits = lines.map((line) => use(editTool, folder, { path: '.env', old_text: 'KEY', new_text: `${line}KEY` }));
  const results = await Promise.allSettled(edits);
  const content = readFileSync(join(folder, '.env'), 'utf8');
  assert.deepEqual(
    lines.map((line) => content.includes(line)),
    results.map(({ status }) => status === 'fulfilled'),
  );
});

test('writing keeps links and permissions, and makes missing folders', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'run.sh'), 'old');
  chmodSync(join(folder, 'run.sh'), 0o775);
  symlinkSync('run.sh', join(folder, 'link'));
  await use(writeTool, folder, { path: 'link', content: 'new' });
  assert.equal(readFileSync(join(folder, 'run.sh'), 'utf8'), 'new');
  assert.equal(statSync(join(folder, 'run.sh')).mode & 0o777, 0o775);
  await use(writeTool, folder, { path: 'a/b/c.txt', content: '好' });
  assert.equal(await use(readTool, folder, { path: 'a/b/c.txt' }), '好');
});

test('reads parts of files and texts of Chinese Windows, but no binaries', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'lines'), 'a\nb\nc\nd');
  assert.equal(await use(readTool, folder, { path: 'lines', offset: 2, limit: 2 }), 'b\nc\n[Lines 2 to 3 of 4.]');
  writeFileSync(join(folder, 'gbk.txt'), Buffer.from([0xc4, 0xe3, 0xba, 0xc3]));
  assert.equal(await use(readTool, folder, { path: 'gbk.txt' }), '你好');
  await assert.rejects(use(editTool, folder, { path: 'gbk.txt', old_text: '你', new_text: '您' }), /write it anew/);
  writeFileSync(join(folder, 'image'), Buffer.from([1, 0, 2]));
  await assert.rejects(use(readTool, folder, { path: 'image' }), /not a text file/);
  // Nobody could open it.
  await assert.rejects(use(writeTool, folder, { path: 'letter.docx', content: 'Dear all' }), /not a text file/);
});

test('a long file comes in parts that fit', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'long'), `${'x'.repeat(999)}\n`.repeat(100));
  assert.match(await use(readTool, folder, { path: 'long' }), /x\n\[Lines 1 to 36 of 101\.\]$/);
  assert.match(await use(readTool, folder, { path: 'long', offset: 200 }), /only 101 lines/);
});

test('no pipe is read, which would take for ever, and no device replaced', {
  skip: process.platform === 'win32',
}, async () => {
  const folder = emptyFolder();
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  await assert.rejects(use(readTool, folder, { path: 'pipe' }), /pipe or a device/);
  await assert.rejects(use(writeTool, folder, { path: 'pipe', content: 'x' }), /pipe or a device/);
});

test('finds lines and names, but not in installed packages', async () => {
  const folder = emptyFolder();
  for (const path of ['src/deep', 'node_modules']) mkdirSync(join(folder, path), { recursive: true });
  for (const path of ['src/deep/a.ts', 'src/b.md', 'node_modules/c.ts']) writeFileSync(join(folder, path), 'one\n two');
  assert.equal(await use(searchTool, folder, { pattern: 'tw.$', files: '**/*.ts' }), `${folder}/src/deep/a.ts:2: two`);
  assert.equal(await use(searchTool, folder, { files: '*.md' }), `${folder}/src/b.md`);
  // As other tools have it: needless escapes, and a file in place of a folder.
  assert.equal(await use(searchTool, folder, { pattern: '\\"|tw\\o', path: 'src/b.md' }), `${folder}/src/b.md:2: two`);
  assert.equal(await use(searchTool, join(folder, 'src/deep'), { files: '../*.md' }), '[Nothing found.]');
  assert.equal(await use(listTool, folder, {}), 'node_modules/\nsrc/');
});

test('no pattern keeps the search busy for ever', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'line'), `${'a'.repeat(60)}!`);
  assert.equal(await use(searchTool, folder, { pattern: '^(a+)+$' }), '[Nothing found.]');
});

test('nothing is heard of a process that a command left in the background', async () => {
  const folder = emptyFolder();
  const heard: string[] = [];
  const command =
    '(while [ ! -e over ]; do echo on; sleep 0.02; done; touch ended) & until [ -e go ]; do touch go; done';
  await terminalTool.run(
    { command },
    contextOf(folder, (_, text) => heard.push(text)),
  );
  const count = heard.length;
  await wait(200);
  writeFileSync(join(folder, 'over'), '');
  while (!existsSync(join(folder, 'ended'))) await wait(20);
  assert.equal(heard.length, count);
});

test('a command gives its output, its failure or its time limit', async () => {
  const folder = emptyFolder();
  assert.equal(await use(terminalTool, folder, { command: 'echo out; echo err >&2' }), 'out\nerr\n');
  await assert.rejects(use(terminalTool, folder, { command: 'echo no; exit 3' }), /no\n+\[exit code 3\]/);
  await assert.rejects(use(terminalTool, folder, { command: 'ls', cwd: 'lost' }), /folder .*lost doesn't exist/);
  await assert.rejects(use(terminalTool, folder, { command: 'sleep 60', timeout: 0.1 }), /Stopped after 0.1 seconds/);
  // A process that stays behind holds the output open.
  assert.equal(await use(terminalTool, folder, { command: 'sleep 2 & echo on' }), 'on\n');
});
