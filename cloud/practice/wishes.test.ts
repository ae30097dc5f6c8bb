/*
 * Holds wishesIn to a table of requests in five languages, each row giving a question and the tool
 * calls expected from it, in order. Every row becomes a test of its own, so a failure names the
 * question. The helpers build the expected calls in the same shape as the rules do. A last test
 * bounds the time that very long texts may take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../src/base/testing/workedTime.ts';
import { OWN_WORDS, wishesIn } from './wishes.ts';

/**
 * The line break is added here because wishesIn ends each written file with one.
 */
const write = (path: string, content: string) => ['write_file', { path, content: `${content}\n` }] as const;
const run = (command: string) => ['terminal', { command }] as const;
/**
 * The path "." is the answer when the words name no particular folder.
 */
const listing = ['list_directory', { path: '.' }] as const;

for (const [question, ...wishes] of [
  ['Write a file hello.txt with the text “Hello!”', write('hello.txt', 'Hello!')],
  ['写一个文件 hello.txt，内容是“你好！”', write('hello.txt', '你好！')],
  ['اكتب ملف hello.txt بمحتوى «مرحبًا!»', write('hello.txt', 'مرحبًا!')],
  ['Tạo tệp hello.txt với nội dung “Xin chào!”', write('hello.txt', 'Xin chào!')],
  ['Tulis fail hello.txt dengan kandungan “Helo!”', write('hello.txt', 'Helo!')],
  ['create notes.md containing: buy milk and run home', write('notes.md', 'buy milk and run home')],
  ['运行 npm test，告诉我结果', run('npm test')],
  ['شغّل `git status`', run('git status')],
  ['Chạy `git status`', run('git status')],
  ['Jalankan `git status`', run('git status')],
  ['列出当前文件夹里的文件', listing],
  ['Senaraikan fail dalam folder ini', listing],
  ['请读取 notes/a.md 然后运行 ls', ['read_file', { path: 'notes/a.md' }], run('ls')],
  ['write a.sh with the text "then run away", then run sh a.sh.', write('a.sh', 'then run away'), run('sh a.sh')],
  [
    'write a file notes.txt with the words hello team, then run ls -la',
    write('notes.txt', 'hello team'),
    run('ls -la'),
  ],
  ['Please write hello team to notes.txt and run ls -la for me', write('notes.txt', 'hello team'), run('ls -la')],
  [
    'Create todo.txt that says milk, bread and eggs. Then run ls.',
    write('todo.txt', 'milk, bread and eggs'),
    run('ls'),
  ],
  ['写一个文件notes.txt，写上大家好，再运行ls -la看看', write('notes.txt', '大家好'), run('ls -la')],
  ['把大家好写进 notes.txt，然后列出文件', write('notes.txt', '大家好'), listing],
  ['اكتب ملف notes.txt بالكلمات مرحبا بالفريق، ثم شغّل ls -la', write('notes.txt', 'مرحبا بالفريق'), run('ls -la')],
  ['اكتب مرحبا بالفريق في ملف notes.txt وشغّل الأمر ls', write('notes.txt', 'مرحبا بالفريق'), run('ls')],
  [
    'tạo tệp notes.txt với dòng chữ xin chào cả nhóm, rồi chạy ls -la',
    write('notes.txt', 'xin chào cả nhóm'),
    run('ls -la'),
  ],
  ['ghi xin chào vào notes.txt, sau đó chạy lệnh ls giúp tôi', write('notes.txt', 'xin chào'), run('ls')],
  [
    'tulis fail notes.txt dengan perkataan helo semua, kemudian jalankan ls -la',
    write('notes.txt', 'helo semua'),
    run('ls -la'),
  ],
  ['Tulis helo semua ke dalam fail notes.txt dan jalankan ls', write('notes.txt', 'helo semua'), run('ls')],
  ['write notes.txt with the words say "hi" to all', write('notes.txt', 'say "hi" to all')],
  ["What's in this folder?", listing],
  ['这个文件夹里有什么？', listing],
  ['How do I run npm test?'],
  ['Run the company better'],
  ['Write a report and save it as report.md', write('report.md', OWN_WORDS)],
  ['Write me a poem about reading'],
  ['帮我写一份周报'],
] as const) {
  test(`"${question}" asks for ${wishes.length} tools`, () => {
    // The strict comparison also fails on a call too many, a wrong order or an extra input field.
    assert.deepEqual(
      wishesIn(question),
      wishes.map(([tool, input]) => ({ tool, input })),
    );
  });
}

test('a long text, with or without pauses, holds nobody up', () => {
  const start = workedTime();
  // Both texts have 60,001 characters with the leading verb. The first has no pause at all; the
  // second has 20,000, each piece with a verb of its own. Neither names a file, so reading has no
  // object and no wish may result.
  for (const text of ['长'.repeat(60_000), '读长，'.repeat(20_000)]) assert.deepEqual(wishesIn(`读${text}`), []);
  // The clock starts before the loop, so the bound holds for both texts together.
  assert.ok(workedTime() - start < 15_000);
});
