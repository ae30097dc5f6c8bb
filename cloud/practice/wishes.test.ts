import assert from 'node:assert/strict';
import { test } from 'node:test';
import { wishesIn } from './wishes.ts';

const write = (path: string, content: string) => ['write_file', { path, content: `${content}\n` }] as const;
const run = (command: string) => ['terminal', { command }] as const;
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
  ['How do I run a company?'],
  ['Write me a poem about reading'],
  ['帮我写一份周报'],
] as const) {
  test(`"${question}" asks for ${wishes.length} tools`, () => {
    assert.deepEqual(
      wishesIn(question),
      wishes.map(([tool, input]) => ({ tool, input })),
    );
  });
}
