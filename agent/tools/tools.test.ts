/*
 * Runs the tools on real files, links, pipes and processes, and checks what they answer as well as
 * what is on the disk afterwards. Most calls go through a helper that makes a new context each
 * time, so nothing is remembered from one call to the next. Where a read has to count for a later
 * write, the test makes one context and hands it to both. The tests of stopping put a signal of
 * their own into the context, since the usual one never fires.
 */
import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join, relative } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { pdfWith } from '../../src/base/documents/testing/documents.ts';
import type { Loose } from '../../src/base/loose.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { editTool, readTool, writeTool } from './files.ts';
import { listTool, searchTool } from './search.ts';
import { terminalTool } from './terminal.ts';
import type { Tool, ToolContext } from './tool.ts';

/**
 * Each call gives an empty knownFiles, so a file read under one context is still unread under
 * another. Home and working folder are the same, which is why files that a tool keeps in the
 * agent's home turn up in the test's folder.
 */
const contextOf = (folder: string, onOutput = (_stream: string, _text: string) => {}): ToolContext => ({
  folder,
  home: folder,
  sessionId: 's1',
  knownFiles: new Map(),
  // Shells complain about languages that the machine doesn't have.
  environment: { ...process.env, LC_ALL: 'C' },
  signal: new AbortController().signal,
  // Masks nothing, so answers can be compared word for word with what was written.
  mask: (text) => text,
  onOutput,
});

/**
 * For tests that need permission bits, groups or a POSIX shell.
 */
const skip = process.platform === 'win32';

/**
 * With its new context, writing this way suits only files that don't exist yet; edits do without
 * an earlier read.
 */
const use = (tool: Tool, folder: string, input: Loose) => tool.run(input, contextOf(folder));

// The first row has "$&" in the new text because String.replace would put the match there: it has
// to arrive as it is. In the Windows row the model's "\n" must match "\r\n" and become it again,
// while a file with both kinds takes the new breaks unchanged. The Vietnamese row with its tones
// apart is in neither normal form (ơ and the dot below are two characters), so normalizing only
// the search text to NFC or NFD wouldn't find it.
for (const [what, before, input, after] of [
  ['a unique text', 'a\nb\nc\n', { old_text: 'b', new_text: 'B$&' }, 'a\nB$&\nc\n'],
  ['every occurrence when asked', 'x x', { old_text: 'x', new_text: 'y', replace_all: true }, 'y y'],
  ['lines in a file of Windows', 'a\r\nb\r\nc', { old_text: 'a\nb', new_text: 'a\nB' }, 'a\r\nB\r\nc'],
  ['lines of both kinds', 'a\r\nb\nc\n', { old_text: 'b\nc', new_text: 'x\ny' }, 'a\r\nx\ny\n'],
  ['text behind a byte order mark', '\ufeffa', { old_text: 'a', new_text: 'b' }, '\ufeffb'],
  [
    'letters of two characters',
    'Hợp đồng'.normalize('NFD'),
    { old_text: 'Hợp đ', new_text: 'x' },
    `x${'ồng'.normalize('NFD')}`,
  ],
  ['Vietnamese with its tones apart', 'h\u01a1\u0323p \u00e2\u0323p', { old_text: 'hợp ập', new_text: 'x' }, 'x'],
  ['words between blanks of Word', 'a\u00a0b\u202fc', { old_text: 'a b c', new_text: 'x' }, 'x'],
] as const) {
  test(`edits ${what}`, async () => {
    const folder = emptyFolder();
    writeFileSync(join(folder, 'file'), before);
    await use(editTool, folder, { path: 'file', ...input });
    assert.equal(readFileSync(join(folder, 'file'), 'utf8'), after);
  });
}

// Fits the content below: "x" stands in its second and its last line, "z" nowhere. An empty text
// would match everywhere and is answered like a missing one. For the last row the message has to
// quote the file's own lines with their indentation of two and four blanks, so that the model can
// copy them.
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
    // A refusal has to come before anything is written.
    assert.equal(readFileSync(join(folder, 'file'), 'utf8'), content);
  });
}

// Not every edit has to succeed, since one may find the file changed meanwhile and be refused.
// What counts is that the answer is true: a line is in the file exactly when its edit was
// fulfilled.
test('no edit of the settings is lost that is made while another one is under way', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, '.env'), 'KEY=1\n');
  const lines = ['A=1\n', 'B=1\n', 'C=1\n'];
  // Each edit puts "KEY" back behind its own line, so the text stays there exactly once for the
  // edits that come after: "KEY=1" becomes "A=1", then "KEY=1".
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
  // Set apart from the writing, because the umask would take bits away from a mode given to
  // writeFileSync. The group's right to write shows whether the old mode was carried over or a
  // default one given.
  chmodSync(join(folder, 'run.sh'), 0o775);
  symlinkSync('run.sh', join(folder, 'link'));
  const context = contextOf(folder);
  await readTool.run({ path: 'link' }, context);
  await writeTool.run({ path: 'link', content: 'new' }, context);
  // Read under its own name: had the link been replaced by a plain file, this one would still say
  // "old".
  assert.equal(readFileSync(join(folder, 'run.sh'), 'utf8'), 'new');
  assert.equal(statSync(join(folder, 'run.sh')).mode & 0o777, 0o775);
  // As the system reads it, ".." behind a link goes up from where that leads.
  for (const path of ['releases/1', 'releases/shared', 'shared']) mkdirSync(join(folder, path), { recursive: true });
  for (const path of ['releases/shared/notes', 'shared/notes']) writeFileSync(join(folder, path), 'old');
  symlinkSync('releases/1', join(folder, 'current'));
  // The system follows "current" to releases/1 first, so ".." leads to releases and the file is
  // releases/shared/notes. Shortening the path as mere text would drop "current/.." and end at
  // shared/notes, which is why that file exists too and must stay "old".
  symlinkSync('current/../shared/notes', join(folder, 'notes'));
  await readTool.run({ path: 'notes' }, context);
  await writeTool.run({ path: 'notes', content: 'new' }, context);
  assert.equal(readFileSync(join(folder, 'releases', 'shared', 'notes'), 'utf8'), 'new');
  assert.equal(readFileSync(join(folder, 'shared', 'notes'), 'utf8'), 'old');
  await use(writeTool, folder, { path: 'a/b/c.txt', content: '好' });
  assert.equal(await use(readTool, folder, { path: 'a/b/c.txt' }), '好');
});

test('reads parts of files and texts of Chinese Windows, but no binaries', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'lines'), 'a\nb\nc\nd');
  // Offsets count from 1, so 2 with a limit of 2 gives the second and third line.
  assert.equal(await use(readTool, folder, { path: 'lines', offset: 2, limit: 2 }), 'b\nc\n[Lines 2 to 3 of 4.]');
  // The two characters in GBK; as UTF-8 these bytes are invalid.
  writeFileSync(join(folder, 'gbk.txt'), Buffer.from([0xc4, 0xe3, 0xba, 0xc3]));
  assert.equal(await use(readTool, folder, { path: 'gbk.txt' }), '你好');
  // The zero in the middle makes it binary: textOf refuses a text with a NUL character.
  writeFileSync(join(folder, 'image'), Buffer.from([1, 0, 2]));
  await assert.rejects(use(readTool, folder, { path: 'image' }), /not a text file/);
  // Nobody could open it.
  await assert.rejects(use(writeTool, folder, { path: 'letter.docx', content: 'Dear all' }), /not a text file/);
});

test('reads the text of documents, in parts too, and says why there is none', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'contract.pdf'), pdfWith([['Payment is due within 30 days.'], ['Signed']]));
  const text = '[Page 1]\nPayment is due within 30 days.\n\n[Page 2]\nSigned';
  assert.equal(await use(readTool, folder, { path: 'contract.pdf' }), text);
  // Lines are counted in the extracted text, page headings and the empty line between pages
  // included, which makes "Signed" the fifth.
  assert.match(await use(readTool, folder, { path: 'contract.pdf', offset: 5 }), /^Signed\n\[Lines 5 to 5 of 5/);
  writeFileSync(join(folder, 'scan.pdf'), pdfWith([[], []]));
  await assert.rejects(use(readTool, folder, { path: 'scan.pdf' }), /probably a scan/);
  // One page with text is enough for an answer, but the empty page is named at its top, so that
  // nobody takes the text for the whole document.
  writeFileSync(join(folder, 'half.pdf'), pdfWith([['Payment is due within 30 days.'], []]));
  assert.match(await use(readTool, folder, { path: 'half.pdf' }), /^\[No text on page 2/);
  // The body is "Hello" in base64: the answer must hold the decoded text.
  writeFileSync(join(folder, 'offer.eml'), 'Subject: Offer\nContent-Transfer-Encoding: base64\n\nSGVsbG8=');
  assert.match(await use(readTool, folder, { path: 'offer.eml' }), /Subject: Offer\n\nHello$/);
});

// The bytes are given in hex. In the first row "1" (31) becomes "2,龙" (32 2c c1fa) in GBK; in the
// second, 姓 is U+59D3 and so d359 in little-endian UTF-16, behind the mark fffe. The western
// encoding is only a guess, yet "Müller" may be written, since the file already has an "ü" (fc).
for (const [what, before, old, next, after] of [
  ['a table of Chinese Excel', 'd0d5c3fb2c310d0a', '1', '2,龙', 'd0d5c3fb2c322cc1fa0d0a'],
  ['"Unicode text" of Excel', 'fffe610009000d00', 'a', '姓', 'fffed35909000d00'],
  ['a western text', '4dfc6c6c65722c31', '1', '2 Müller', '4dfc6c6c65722c32204dfc6c6c6572'],
] as const) {
  test(`${what} stays in its encoding`, async () => {
    const folder = emptyFolder();
    writeFileSync(join(folder, 'file'), Buffer.from(before, 'hex'));
    await use(editTool, folder, { path: 'file', old_text: old, new_text: next });
    // Compared as bytes, because decoded text wouldn't show a change of encoding.
    assert.equal(readFileSync(join(folder, 'file'), 'hex'), after);
  });
}

// The file holds "Müller" with "ü" as the single byte fc. "Ж" is neither ASCII nor among the
// letters already there, so with a guessed encoding replaceText throws before it writes.
test('letters that an unknown encoding may not have are not written', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'file'), Buffer.from('4dfc6c6c6572', 'hex'));
  await assert.rejects(use(editTool, folder, { path: 'file', old_text: 'M', new_text: 'Ж' }), /how .* is encoded/);
  assert.equal(readFileSync(join(folder, 'file'), 'hex'), '4dfc6c6c6572');
});

// The order of the steps matters: unread, read, changed by somebody else, read again, written. All
// share one context, whose knownFiles remembers the content last seen.
test('a whole file is replaced only by whoever has read it, and keeps its line breaks', async () => {
  const folder = emptyFolder();
  const path = join(folder, 'run.bat');
  const context = contextOf(folder);
  const write = () => writeTool.run({ path, content: 'a\nb\n' }, context);
  writeFileSync(path, 'echo 1\r\n');
  await assert.rejects(write(), /haven't read it/);
  await readTool.run({ path }, context);
  writeFileSync(path, 'echo 2\r\n');
  await assert.rejects(write(), /changed since you last read it/);
  await readTool.run({ path }, context);
  await write();
  // Needs no new read, because the tool's own write counts as knowing the content.
  await write();
  // The model wrote bare "\n"; the breaks became "\r\n" because the file before had only those.
  assert.equal(readFileSync(path, 'utf8'), 'a\r\nb\r\n');
  writeFileSync(join(folder, 'photo.png'), Buffer.from([137, 80, 78, 71, 0, 1]));
  await assert.rejects(writeTool.run({ path: 'photo.png', content: 'x' }, context), /not a text file/);
});

// The disk has the names decomposed (NFD), the model asks with composed letters (NFC). For many
// file systems these are different names, so the folder as well as the file has to be matched to
// what is there.
test('a file from a Mac is found under the name that a model writes', async () => {
  const folder = emptyFolder();
  mkdirSync(join(folder, 'ü'.normalize('NFD')));
  writeFileSync(join(folder, 'ü/Hợp đồng.md'.normalize('NFD')), 'old');
  await use(editTool, folder, { path: 'ü/Hợp đồng.md'.normalize('NFC'), old_text: 'old', new_text: 'new' });
  assert.equal(readFileSync(join(folder, 'ü/Hợp đồng.md'.normalize('NFD')), 'utf8'), 'new');
});

test('a write-protected file stays as it is, and a file keeps its group', { skip }, async () => {
  const folder = emptyFolder();
  const path = join(folder, 'signed.md');
  writeFileSync(path, 'signed');
  // Without any write bit the edit is refused even for an administrator, whom the system itself
  // would let write.
  chmodSync(path, 0o444);
  const edit = { path, old_text: 'signed', new_text: 'changed' };
  await assert.rejects(use(editTool, folder, edit), /write-protected/);
  chmodSync(path, 0o664);
  // Only an administrator can give a file away.
  if (process.getuid?.() === 0) chownSync(path, 0, 1);
  // Taken after the possible change of owner. For an administrator it is then group 1, which a
  // newly made file wouldn't normally get, so the comparison below means something.
  const { gid } = statSync(path);
  await use(editTool, folder, edit);
  assert.deepEqual([readFileSync(path, 'utf8'), statSync(path).gid], ['changed', gid]);
});

test('two employees edit one file at the same time, and every change is there', async () => {
  const folder = emptyFolder();
  // The numbers run from 10 to 89, all of two digits, so no line's text is part of another's and
  // each old text is found exactly once.
  const names = Array.from({ length: 80 }, (_, n) => `line ${n + 10};`);
  writeFileSync(join(folder, 'plan.md'), names.join('\n'));
  // Each employee is a process of its own, so a lock held in memory couldn't keep them apart. With
  // "-e", process.argv[1] is already the first argument behind the program, here the folder.
  const program = `
    import { editTool } from '${new URL('./files.ts', import.meta.url)}';
    const context = { folder: process.argv[1], home: '/none', knownFiles: new Map() };
    for (const old_text of JSON.parse(process.argv[2])) {
      await editTool.run({ path: 'plan.md', old_text, new_text: 'done ' + old_text }, context);
    }`;
  const employees = [names.slice(0, 40), names.slice(40)].map((own) =>
    promisify(execFile)(process.execPath, ['--input-type=module', '-e', program, folder, JSON.stringify(own)]),
  );
  // An edit that is refused ends its process with an error and fails the test here: the tool
  // itself has to cope with the other's changes.
  await Promise.all(employees);
  assert.equal(readFileSync(join(folder, 'plan.md'), 'utf8'), names.map((name) => `done ${name}`).join('\n'));
});

test('a long file comes in parts that fit', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'long'), `${'x'.repeat(999)}\n`.repeat(100));
  assert.match(await use(readTool, folder, { path: 'long' }), /x\n\[Lines 1 to 36 of 101\.\]$/);
  assert.match(await use(readTool, folder, { path: 'long', offset: 200 }), /only 101 lines/);

  // A single line of 50,003 characters can't be cut at a break, so the answer names a column to go
  // on from. After 36,000 characters that is 36001, and 14,000 times "x" and "end" remain.
  writeFileSync(join(folder, 'one.json'), `${'x'.repeat(50_000)}end`);
  assert.match(
    await use(readTool, folder, { path: 'one.json' }),
    /x\n\[Line 1 of 1, .* "offset": 1, "column": 36001\.\]$/,
  );
  assert.match(await use(readTool, folder, { path: 'one.json', column: 36_001 }), /^x{14000}end\n\[/);
  // About 25 MB. For a file of this size the closing note gives no total number of lines.
  writeFileSync(join(folder, 'large'), `${`${'x'.repeat(999)}\n`.repeat(25_000)}好`);
  assert.equal(await use(readTool, folder, { path: 'large', offset: 25_001 }), '好\n[Lines 25001 to 25001.]');
});

test('no pipe is read, which would take for ever, and neither a device nor a lost link replaced', {
  skip: process.platform === 'win32',
}, async () => {
  const folder = emptyFolder();
  // Opening a pipe to read waits until somebody writes into it, and here nobody does: the tool has
  // to look at the kind of file before it opens it.
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  await assert.rejects(use(readTool, folder, { path: 'pipe' }), /pipe or a device/);
  await assert.rejects(use(writeTool, folder, { path: 'pipe', content: 'x' }), /pipe or a device/);
  // The folder that the link leads to doesn't exist, so there is neither a file to replace nor a
  // place to make one.
  symlinkSync(join(folder, 'unplugged', 'notes'), join(folder, 'notes'));
  await assert.rejects(use(writeTool, folder, { path: 'notes', content: 'x' }), /leads nowhere/);
});

test('finds lines and names, but not in installed packages', async () => {
  const folder = emptyFolder();
  for (const path of ['src/deep', 'node_modules']) mkdirSync(join(folder, path), { recursive: true });
  for (const path of ['src/deep/a.ts', 'src/b.md', 'node_modules/c.ts']) writeFileSync(join(folder, path), 'one\n two');
  const leftOut = '[Left out: node_modules. To look there, give it as "path".]';
  // The match is in the second line, whose leading blank is missing from the answer. src/b.md has
  // the same text but not the ending asked for.
  const lines = await use(searchTool, folder, { pattern: 'tw.$', files: '**/*.ts' });
  assert.equal(lines, `${folder}/src/deep/a.ts:2: two\n${leftOut}`);
  // Without a pattern the names alone are listed, and a file pattern without a slash matches at
  // any depth.
  assert.equal(await use(searchTool, folder, { files: '*.md' }), `${folder}/src/b.md\n${leftOut}`);
  // As other tools have it: needless escapes, and a file in place of a folder.
  assert.equal(await use(searchTool, folder, { pattern: '\\"|tw\\o', path: 'src/b.md' }), `${folder}/src/b.md:2: two`);
  // src/b.md would fit, but a file pattern can't lead out of the folder that is searched.
  assert.equal(await use(searchTool, join(folder, 'src/deep'), { files: '../*.md' }), '[Nothing found.]');
  // Listing does show node_modules; only the search passes it over.
  assert.equal(await use(listTool, folder, {}), 'node_modules/\nsrc/');
});

test('searches large, hidden and UTF-16 files, and says where it did not look', async () => {
  const folder = emptyFolder();
  const elsewhere = emptyFolder();
  writeFileSync(join(elsewhere, 'a.csv'), '4711');
  symlinkSync(elsewhere, join(folder, 'linked'));
  for (const path of ['.github', '.ssh', 'node_modules']) mkdirSync(join(folder, path));
  for (const path of ['.github/a.csv', '.ssh/id_rsa', 'node_modules/a.csv']) writeFileSync(join(folder, path), '4711');
  writeFileSync(join(folder, 'excel.csv'), '\ufeff4711', 'utf16le');
  // Six million short lines, about 24 MB, with the match in the very last one, so it is found only
  // if the whole file is read and the lines are counted right.
  writeFileSync(join(folder, 'export.csv'), `${'1,a\n'.repeat(6_000_000)}4711,b\n`);
  const lines = (await use(searchTool, folder, { pattern: '4711' })).replaceAll(`${folder}/`, '').split('\n');
  // The last line of the answer is the note on what was left out, so it is checked by itself.
  // Being hidden is no reason to leave out .github.
  assert.deepEqual(lines.slice(0, -1), ['.github/a.csv:1: 4711', 'excel.csv:1: 4711', 'export.csv:6000001: 4711,b']);
  assert.match(
    lines.at(-1) ?? '',
    /^\[Left out: \.ssh\/id_rsa \(holds secrets\), linked \(leads to .*\), node_modules\./,
  );
});

test("a search sees neither secrets nor the application's own data on its way, also behind links", async () => {
  const folder = emptyFolder();
  for (const path of ['.ssh', 'data/workspace']) mkdirSync(join(folder, path), { recursive: true });
  for (const path of ['.ssh/work', 'data/chats', 'data/workspace/plan', 'notes']) {
    writeFileSync(join(folder, path), '4711');
  }
  // "key" and "old" lead to what must not be seen, "more" to a harmless file, and "round" to
  // itself, which must not trap the search.
  for (const [link, target] of Object.entries({ key: '.ssh/work', old: 'data/chats', more: 'notes', round: 'round' })) {
    symlinkSync(join(folder, target), join(folder, link));
  }
  const context = { ...contextOf(folder), applicationData: join(folder, 'data') };
  const foundIn = async (path: string) =>
    [...(await searchTool.run({ pattern: '4711', path }, context)).matchAll(/([^\n]+):1: 4711/g)].map(([, name = '']) =>
      relative(folder, name),
    );
  // "more" shows that links within the folder are followed. The plan in data/workspace is missing,
  // since it lies in the application's data and nobody named it.
  assert.deepEqual(await foundIn('.'), ['more', 'notes']);
  // Whoever names them has a person's word.
  assert.deepEqual(await foundIn('.ssh'), ['.ssh/work']);
  assert.deepEqual(await foundIn('key'), ['key']);
  assert.deepEqual(await foundIn('data/workspace'), ['data/workspace/plan']);
});

test('a stop ends a search that would take for ever', async () => {
  const folder = emptyFolder();
  // The sixty letters can be split among the repeated groups in exponentially many ways, and the
  // "!" makes each of them fail.
  writeFileSync(join(folder, 'line'), `${'a'.repeat(60)}!`);
  const signal = AbortSignal.timeout(300);
  // A match running on this thread would hold up the event loop, and the signal could never fire.
  // So the search must be one that can be ended from outside while it is matching.
  await assert.rejects(searchTool.run({ pattern: '^(?!#)(\\w+\\s?)+:$' }, { ...contextOf(folder), signal }));
});

test('no pattern keeps the search busy for ever', async () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'line'), `${'a'.repeat(60)}!`);
  // Here no signal helps: the search has to come to a real answer by itself, for a pattern that
  // would backtrack just as long.
  assert.equal(await use(searchTool, folder, { pattern: '^(a+)+$' }), '[Nothing found.]');
});

test('nothing is heard of a process that a command left in the background', async () => {
  const folder = emptyFolder();
  const heard: string[] = [];
  // The loop in the background goes on writing until "over" exists and then makes "ended". The
  // part in front is done as soon as "go" exists, so the tool returns while the loop is still
  // running.
  const command =
    '(while [ ! -e over ]; do echo on; sleep 0.02; done; touch ended) & until [ -e go ]; do touch go; done';
  await terminalTool.run(
    { command },
    contextOf(folder, (_, text) => heard.push(text)),
  );
  const count = heard.length;
  // Time for about ten more lines from the loop.
  await wait(200);
  writeFileSync(join(folder, 'over'), '');
  // Only when the loop has ended is it certain that nothing more could have been heard.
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
  const left = await use(terminalTool, folder, { command: 'sleep 30 & echo $!' });
  assert.match(left, /^\d+\n\n\[Goes on .*: sleep 30\]$/);
  // The answer begins with the process id that "echo $!" printed, and parseInt stops behind its
  // digits. Without this the sleeping process would outlive the test.
  process.kill(Number.parseInt(left, 10), 'SIGKILL');
});

test('a stop ends all of a command at once, also where processes are listed late or never', { skip }, async () => {
  const folder = emptyFolder();
  // A "ps" that takes half a second and then fails. Whoever waits for its list before stopping
  // anything lets the loop below write on meanwhile.
  writeFileSync(join(folder, 'ps'), '#!/bin/sh\nsleep 0.5; exit 127', { mode: 0o755 });
  const { PATH } = process.env;
  // Has to come before contextOf, which copies the environment, so that the tool and its commands
  // both find this "ps" first.
  process.env.PATH = `${folder}:${PATH}`;
  try {
    const stop = new AbortController();
    // The subshell ends at once and leaves its loop without its parent, so it can't be found by
    // going down from the shell. "cat" waits as long as the loop holds the pipe.
    const command = '(while :; do echo on >> log; sleep 0.02; done &) | cat; sleep 60';
    const run = terminalTool.run({ command }, { ...contextOf(folder), signal: stop.signal });
    while (!existsSync(join(folder, 'log'))) await wait(20);
    stop.abort();
    // Short against the half second of "ps", but enough for signals to arrive. If the loop lived
    // on, the 100 milliseconds further down would let it add several lines to the log.
    await wait(20);
    const { size } = statSync(join(folder, 'log'));
    await assert.rejects(run);
    await wait(100);
    assert.equal(statSync(join(folder, 'log')).size, size);
  } finally {
    // The tests after this one need the real "ps".
    process.env.PATH = PATH;
  }
});

test('a server that a command leaves in the background is on the list of those that go on', { skip }, async () => {
  const folder = emptyFolder();
  // No process has so high a number, so this entry must be gone from the list when the new ones
  // are added.
  writeFileSync(join(folder, 'processes.json'), '[{"pid":99999999}]');
  // The output of both goes to a file, so nothing holds the tool's own output open. The "true"
  // inside keeps "sh" from turning into its last command, which would change the name on the list.
  const command = 'sh -c "sleep 30; true" > log 2>&1 & sleep 40 > log & true';
  const output = await use(terminalTool, folder, { command });
  const listed: Loose[] = JSON.parse(readFileSync(join(folder, 'processes.json'), 'utf8'));
  assert.deepEqual(
    listed.map((entry) => [entry.command, entry.conversation_session_id, entry.cwd]),
    [
      ['sh -c sleep 30; true', 's1', folder],
      ['sleep 40', 's1', folder],
    ],
  );
  for (const { pid } of listed) {
    // The model must also learn from the answer how to end each of them.
    assert.match(output, new RegExp(`"kill ${pid}"`));
    process.kill(Number(pid), 'SIGKILL');
  }
});
