/*
 * Follows a right click from raw input to the visible menu, without opening a window. Hand-made
 * clicks, paths and page answers go through contextMenuItems, and labelsOf flattens the result
 * into strings that one comparison can cover. Further tests check the steps around that: a page's
 * answer is cut down, a path is looked up on the real disk, and a picture gets a proposed file
 * name. Expected labels are the Chinese wording that the source passes to t.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ContextClick } from '../../host/index.ts';
import { resolveLocalPath } from './contextMenu.ts';
import { type ContextMenuInput, contextMenuItems } from './items.ts';
import { defaultMediaFileName } from './mediaFile.ts';
import { sanitizeContextMenuTarget } from './pageTarget.ts';

const nothing: ContextClick = { x: 0, y: 0, selection: '', isEditable: false, canUndo: false, canRedo: false };
/** "-" is a line, brackets stand around what can't be chosen. */
const labelsOf = (input: Partial<ContextMenuInput>) =>
  contextMenuItems({ click: nothing, ...input }).map((item) => {
    if (item === 'separator') return '-';
    // Link, media and copy items leave enabled out, so only an explicit false puts brackets around
    // a label.
    return item.enabled === false ? `(${item.label})` : item.label;
  });
const link = (address: string, text: string) => ({ click: { ...nothing, link: { address, text } } });
const picture = (address: string) => ({ click: { ...nothing, media: { kind: 'image' as const, address } } });
/**
 * Outside an editable field, with nothing selected, copying is shown but can't be chosen. Rows
 * with a path lack both labels, as a path shortens the edit group.
 */
const plainEdit = ['(复制)', '全选'];

for (const [what, input, expected] of [
  ['nothing special', {}, plainEdit],
  [
    'a web link',
    link('https://a.example/', 'A'),
    ['在浏览器中打开链接', '复制链接地址', '复制链接文字', '-', ...plainEdit],
  ],
  ['an e-mail address', link('mailto:a%40b.example?subject=x', ''), ['发送邮件', '复制邮箱地址', '-', ...plainEdit]],
  ['a link of ours', link('http://quorvane.localhost/', 'A'), plainEdit],
  ['a picture made by the page', picture('blob:x'), ['复制图片', '-', ...plainEdit]],
  ['a program', { path: { path: '/a/setup.EXE', state: 'file' } }, ['打开所在位置', '复制文件路径', '复制文件名']],
  ['a folder', { path: { path: '/a/b', state: 'dir' } }, ['打开文件夹', '打开所在位置', '复制文件夹路径']],
  [
    'a file that is gone',
    { path: { path: '/a/b.txt', state: 'missing' } },
    ['(文件已不在原来的位置)', '(打开文件)', '(打开所在位置)', '复制文件路径', '复制文件名'],
  ],
] as const satisfies readonly (readonly [string, Partial<ContextMenuInput>, readonly string[]])[]) {
  test(`the menu for ${what}`, () => assert.deepEqual(labelsOf(input), expected));
}

test('what a page offers is cut to size, with lines only between items', () => {
  const line = { type: 'separator' };
  // Sixteen entries survive the cut: these six and ten of the twenty Bs. The entry without an id
  // is then dropped, which leaves three lines in a row for the menu to reduce to one.
  const items = [line, { id: 'a', label: ` Pin\n ${'x'.repeat(80)}` }, line, line, { id: '', label: 'no id' }, line];
  const target = sanitizeContextMenuTarget({
    token: 't',
    items: [...items, ...Array(20).fill({ id: 'b', label: 'B' })],
  });
  const labels = labelsOf({ target });
  // "Pin " takes four of the 60 characters allowed, which leaves 56 for the x's.
  assert.deepEqual(labels, [`Pin ${'x'.repeat(56)}`, '-', ...Array(10).fill('B')]);
  for (const answer of [undefined, 'text', { token: 't' }, { items: [{ id: 'a', label: 'no token' }] }]) {
    assert.equal(sanitizeContextMenuTarget(answer), undefined);
  }
});

test('a path counts only when it is whole', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'menu-'));
  writeFileSync(join(folder, 'a.txt'), '');
  assert.deepEqual(await resolveLocalPath(` ${folder} `), { path: folder, state: 'dir' });
  assert.equal((await resolveLocalPath(join(folder, 'a.txt')))?.state, 'file');
  // A leading ~ counts as whole, while the bare file name below gives undefined instead of
  // 'missing'.
  assert.equal((await resolveLocalPath('~/none-of-this'))?.state, 'missing');
  assert.equal(await resolveLocalPath('a.txt'), undefined);
});

for (const [url, mimeType, expected] of [
  ['data:image/svg+xml;base64,x', 'image/svg+xml', '图片.svg'],
  ['https://a.example/my%20photo.jpeg?x=1', '', 'my photo.jpeg'],
  ['https://a.example/a%3Ab', 'image/jpeg', 'a_b.jpg'],
  ['https://a.example/', '', '图片.png'],
] as const) {
  test(`a picture from ${url} is called ${expected}`, () =>
    assert.equal(defaultMediaFileName(url, 'image', mimeType), expected));
}
