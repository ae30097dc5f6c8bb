/*
 * Runs sourceTextsIn on small code snippets, one test per row, and compares the whole list it
 * returns, order included.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sourceTextsIn } from './texts.ts';

// The last row stays empty because the t ending "format" starts no word, and '名称' sits inside
// brackets, at depth 1, where literals are not collected.
for (const [how, code, texts] of [
  ['on one line', "t('保存')", ['保存']],
  ['over several lines, with a comment', "t(\n  // why\n  '删除 {n} 项',\n  { n: '三' },\n)", ['删除 {n} 项']],
  ['in pieces', "t('第一句，' +\n  '第二句')", ['第一句，第二句']],
  ['as a choice', 't(isNew ? \'新建\' : "编辑")', ['新建', '编辑']],
  ['with escapes', "t('it\\'s 好\\n')", ["it's 好\n"]],
  ['in a table', "{ a: i18nKey('甲'), b: i18nKey(`乙`) }", ['甲', '乙']],
  ['in a given language', "tIn(localeOf('用户'), '你好')", ['你好']],
  ['in a page', `<b :title="t('提示')">{{ t('标题') }}</b>`, ['提示', '标题']],
  ['nowhere', "log.info('启动'); t(names['名称']); format('文本')", []],
] as const) {
  test(`finds source texts written ${how}`, () => assert.deepEqual(sourceTextsIn(code), texts));
}
