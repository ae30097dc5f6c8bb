/*
 * Exercises the attachment reader on files that each test makes for itself. The paths go into a
 * message as attachment lines, and the tests check the text, the unread names and the warnings
 * that come back. The last test stores an extracted text in a folder twice and expects one file.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { test } from 'node:test';
import { fileWith, pdfWith } from '../../../base/documents/testing/documents.ts';
import { attachmentLine } from '../../../bridge/vocabulary/attachments.ts';
import { readAttachmentTexts, spillExtractedText } from './attachments.ts';

/**
 * The name is the last part of the path, so headings and `unread` show plain file names.
 */
const lineFor = (path: string) =>
  attachmentLine({ kind: 'file', name: path.split('/').at(-1) ?? '', detail: '1 kB', path });

test('a message carries the texts of its files, and says which have none', async () => {
  const files = [
    fileWith('notes.md', '# Plan'),
    fileWith('contract.pdf', pdfWith([['Payment is due within 30 days.']])),
    fileWith('photo.png', 'x'),
    fileWith('scan.pdf', pdfWith([[]])),
    '/nowhere/lost.txt',
  ];
  const message = `Summarise:\n${files.map(lineFor).join('\n')}`;
  const { text, unread, warnings } = await readAttachmentTexts(message);
  const blocks = [
    '## 附件：notes.md\n```\n# Plan\n```',
    '## 附件：contract.pdf\n```\n[第 1 页]\nPayment is due within 30 days.\n```',
  ];
  assert.equal(text, [message, ...blocks].join('\n\n'));
  assert.deepEqual(unread, ['photo.png', 'scan.pdf', 'lost.txt']);
  // Only the scan warns: an ending that isn't supported and a path that doesn't exist yield no
  // warning. The pattern allows no second 附, so another warning of that form would fail it.
  assert.match(warnings?.join() ?? '', /^附件「scan.pdf」无法自动提取文字：这份 PDF 几乎没有文字层[^附]*$/);
  // Strict comparison: `warnings` must be absent here, not just undefined.
  assert.deepEqual(await readAttachmentTexts('Hello'), { text: 'Hello', unread: [] });
});

// The zero byte becomes 0xff, which valid UTF-8 never contains, so it decodes to one U+FFFD while
// its neighbours stay whole.
test('a damaged byte costs a text no more than itself', async () => {
  const path = fileWith(
    'log.txt',
    Buffer.from('付款方式\0：合同签订后七日内支付。').map((byte) => byte || 0xff),
  );
  const { text } = await readAttachmentTexts(lineFor(path));
  assert.match(text, /付款方式\ufffd：合同签订后七日内支付。/);
});

test('files that are too much together are cut, and the rest is left to be read in parts', async () => {
  // Against a total of 12,000,000, `a` takes 8,000,000, `b` keeps 4,000,000 and `c` gets nothing.
  const files = ['a', 'b', 'c'].map((name) => fileWith(`${name}.txt`, name.repeat(8_000_000)));
  const { text, unread, warnings } = await readAttachmentTexts(files.map(lineFor).join('\n'));
  // The tail is 100 characters longer than what is kept of `b`, just enough to show its heading.
  assert.match(text.slice(-4_000_100), /## 附件：b.txt（已按上限截断）\n```\nb/);
  assert.ok(text.length < 12_001_000);
  // Both `b` and `c` raise the same sentence, which is kept once.
  assert.deepEqual([unread, warnings?.length], [['c.txt'], 1]);
});

test('the same text is kept once', () => {
  const folder = dirname(fileWith('x', ''));
  const path = spillExtractedText(folder, 'report: 1.pdf', 'Text', 'chat');
  assert.equal(readFileSync(path ?? '', 'utf8'), 'Text');
  // The colon becomes an underscore and `.pdf` is dropped.
  assert.match(path ?? '', /att-report_ 1-[\da-f]{12}\.txt$/);
  assert.equal(spillExtractedText(folder, 'report: 1.pdf', 'Text', 'chat'), path);
});
