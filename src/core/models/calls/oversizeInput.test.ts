/*
 * Cuts texts that are too long for a model and checks what stays, what is saved and which files
 * are deleted later. The tests work on real files in fresh temporary folders, so they share
 * nothing on disk. Lengths are checked with estimateTokens, the same estimate that guides the cut.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { inputSpillDir, OVERSIZE_INPUT_DIR, pruneStaleInputSpills } from './inputFiles.ts';
import { fitMessagesForModel, fitOversizeInput, lineCut } from './oversizeInput.ts';
import { estimateTokens } from './tokenEstimate.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'input-'));
const lines = Array.from({ length: 5000 }, (_, index) => `${index}: 一行字 of mixed text 🙂`).join('\n');

test('a long text keeps whole lines of both ends, and the file that the marker names holds it all', () => {
  const options = { budgetChars: 3000, spillDir: emptyFolder(), scope: 'conv/1', label: 'message' };
  const { text, spilled } = fitOversizeInput(lines, options);
  assert.ok(estimateTokens(text) <= 3000);
  const [head = '', marker = '', tail = ''] = text.split('\n\n');
  assert.ok(lines.startsWith(`${head}\n`) && lines.endsWith(`\n${tail}`));
  // The omitted count includes the line break at each cut: the head ends before one and the tail
  // begins after one.
  assert.equal(head.length + tail.length + (spilled?.omittedChars ?? 0), lines.length);
  assert.ok(spilled?.path && marker.includes(spilled.path));
  assert.equal(readFileSync(spilled.path, 'utf8'), lines);
  // The file's name comes from the label and a hash of the text, so a second call finds the same
  // file.
  assert.deepEqual(fitOversizeInput(lines, options).spilled, spilled);
  assert.equal(readdirSync(dirname(spilled.path)).length, 1);
});

test('without a file the text is cut all the same', () => {
  const notAFolder = join(emptyFolder(), 'file');
  writeFileSync(notAFolder, '');
  // A file can't hold a folder, so saving fails and leaves no path; the budget of 1 is raised to
  // 800.
  const { text, spilled } = fitOversizeInput(lines, { budgetChars: 1, spillDir: notAFolder, label: 'context' });
  assert.ok(estimateTokens(text) <= 800);
  assert.equal(spilled?.path, undefined);
});

test('a text with fewer characters than the budget stays as it is', () => {
  // 400 emoji are 800 UTF-16 units, exactly the smallest budget, to which 0 is raised.
  const text = '🙂'.repeat(400);
  assert.deepEqual(fitOversizeInput(text, { budgetChars: 0, label: 'oneshot' }), { text });
});

test('a cut never halves a character', () => {
  const smiles = '🙂'.repeat(300);
  // Index 301 lies inside an emoji and moves back to 300 on either side; 300 lies between two
  // emoji and stays.
  assert.deepEqual(
    [lineCut(smiles, 301, false), lineCut(smiles, 301, true), lineCut(smiles, 300, true)],
    [300, 300, 300],
  );
});

test('of two equally long messages the first is cut', () => {
  // 25,000 characters at 3.5 per token make 7,143 tokens; two exceed 10,000, so the first must fit
  // into the remaining 2,857.
  const long = 'word '.repeat(5000);
  const messages = [long, long].map((content) => ({ role: 'user', content }) as const);
  const fitted = fitMessagesForModel(messages, 10_000);
  assert.ok(fitted.clipped);
  assert.deepEqual(
    fitted.messages.map(({ content }) => content === long),
    [false, true],
  );
});

test('files that nobody needs any more go', () => {
  const root = join(emptyFolder(), OVERSIZE_INPUT_DIR);
  const now = Date.now();
  const put = (path: string, daysOld: number) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), '');
    const time = new Date(now - daysOld * 86_400_000);
    utimesSync(join(root, path), time, time);
    // The folder's time comes last, because writing a file into the folder renews it.
    utimesSync(dirname(join(root, path)), time, time);
  };
  put('loose-old.md', 31);
  put('loose-new.md', 29);
  put('finished/a.md', 31);
  put('active/old.md', 91);
  put('active/older-than-a-month.md', 31);
  put('active/deeper/new.md', 0);
  pruneStaleInputSpills(root, now);
  const left = readdirSync(root, { recursive: true }).map(String).toSorted();
  const kept = ['active', 'active/deeper', 'active/deeper/new.md', 'active/older-than-a-month.md', 'loose-new.md'];
  assert.deepEqual(
    left,
    kept.map((path) => join(path)),
  );
});

test("a link in a working folder doesn't lead to the deletion of other files", () => {
  const [work, documents] = [emptyFolder(), emptyFolder()];
  const letter = join(documents, 'letter.txt');
  writeFileSync(letter, '');
  // One second into 1970, so old enough to go if pruning followed the link.
  utimesSync(letter, 1, 1);
  symlinkSync(documents, join(work, OVERSIZE_INPUT_DIR));
  assert.throws(() => inputSpillDir(work));
  assert.ok(existsSync(letter));
});
