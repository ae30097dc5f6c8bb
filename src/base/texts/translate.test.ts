/*
 * Checks how a source text becomes the text shown: choice of dictionary, plural form, output
 * filter, framed values and stored messages. The translation module keeps its language,
 * dictionaries and hooks between calls, so a common setup resets most of them before each test.
 * The table covers single lookups, and the tests after it cover what depends on that state.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { isolated } from './direction.ts';
import { i18nMsg, renderI18nMsg } from './messages.ts';
import {
  registerDictionary,
  setLocale,
  setOutputFilter,
  setSolutionOverlay,
  setValueFrame,
  t,
  tIn,
} from './translate.ts';

/**
 * The order is fixed: zero, one, two, few, many, other. Some forms have no placeholder, so the
 * count is spoken by the word alone.
 */
const sixForms = 'لا شيء | ملف | ملفان | {p0} ملفات | {p0} ملفًا | {p0} ملف';

// The value frame and the vi and ms dictionaries aren't reset here, so a test that changes the
// frame has to put it back itself.
beforeEach(() => {
  setLocale('zh-CN');
  setOutputFilter();
  setSolutionOverlay(() => undefined);
  registerDictionary('en-US', {
    '你好，{name}': 'Hello {name}',
    '{p0} 个文件': '{p0} file | {p0} files',
    '{a} / {b}': 'one | many',
    竖线: "{'|'} left | right",
    写给: "Write to {'@'}{name}",
  });
  registerDictionary('ar', { '{p0} 个文件': sixForms, '{p0} 项': 'واحد | كثير' });
});

// Every object inherits "constructor"; a lookup that didn't ask for own keys would return a
// function.
test('an inherited member of a dictionary is no translation', () => {
  assert.equal(tIn('en-US', 'constructor'), 'constructor');
});

// A name that wasn't given keeps its braces, while one given as undefined becomes empty. With {
// p0: 5, count: 1 } the count chooses the singular and p0 is merely filled in, hence "5 file".
for (const [what, locale, key, values, shown] of [
  ['a source text', 'zh-CN', '你好，{name}', { name: '小明' }, '你好，小明'],
  ['a translation', 'en-US', '你好，{name}', { name: 'Ann' }, 'Hello Ann'],
  ['an unknown language', 'fr', '你好，{name}', { name: 'Ann' }, '你好，Ann'],
  ['braces and dollars inside a value', 'en-US', '你好，{name}', { name: '{p1}$&' }, 'Hello {p1}$&'],
  ['a value that was not given', 'en-US', '你好，{name}', {}, 'Hello {name}'],
  ['an absent value', 'en-US', '你好，{name}', { name: undefined }, 'Hello '],
  ['a source text with a separator', 'en-US', '甲 | 乙', undefined, '甲 | 乙'],
  ['a literal bar in the first form', 'en-US', '竖线', { n: 1 }, '| left'],
  ['a literal before a value', 'en-US', '写给', { name: 'ann' }, 'Write to @ann'],
  ['one', 'en-US', '{p0} 个文件', { p0: 1 }, '1 file'],
  ['a count written as text', 'en-US', '{p0} 个文件', { p0: '2.50' }, '2.50 files'],
  ['an explicit count before the implicit one', 'en-US', '{p0} 个文件', { p0: 5, count: 1 }, '5 file'],
  ['two placeholders, hence no count', 'en-US', '{a} / {b}', { a: 1, b: 1 }, 'one'],
  ['more than two forms ask for', 'ar', '{p0} 项', { p0: 12 }, 'كثير'],
] as const) {
  test(`shows ${what}`, () => assert.equal(tIn(locale, key, values), shown));
}

test('Arabic tells six counts apart', () => {
  const forms = sixForms.split(' | ');
  // Pairs each count with the index of its form. Above 99 the last two digits decide: 103 goes
  // with 3, but 100 takes the last form. The sign is ignored, so -2 is a dual.
  for (const [count, form] of [0, 1, 2, 5, 12, 100, 103, -2].map((n, index) => [n, [0, 1, 2, 3, 4, 5, 3, 2][index]])) {
    const expected = forms[form ?? -1]?.replace('{p0}', String(count));
    assert.equal(tIn('ar', '{p0} 个文件', { p0: count }), expected, `count ${count}`);
  }
});

test('a dictionary given as a function is read once, when its language is first used', () => {
  let reads = 0;
  registerDictionary('vi', () => {
    reads++;
    return { 保存: 'Lưu' };
  });
  // Operands are evaluated from left to right, so the counter is read after the translation. The
  // language is still Chinese, and the vi function hasn't been called.
  assert.equal(t('保存') + reads, '保存0');
  setLocale('vi');
  assert.equal(t('保存') + t('保存') + reads, 'LưuLưu1');
});

// The filter runs before placeholders are filled, so the "Hello" inside the path survives.
test('the output filter changes our words, not the names and paths in them', () => {
  setOutputFilter((text) => text.replace('Hello', 'Welcome'));
  assert.equal(tIn('en-US', '你好，{name}', { name: '/Hello/a' }), 'Welcome /Hello/a');
});

test('a value that is read the other way keeps its order', () => {
  registerDictionary('ar', { '删除 {name}': 'حذف {name}' });
  setValueFrame(isolated);
  const shown = ['C++', 'ملف', 12].map((name) => tIn('ar', '删除 {name}', { name }));
  const inEnglish = ['C++', 'ملف'].map((name) => tIn('en-US', '你好，{name}', { name }));
  // Put back before the assertions, so that a failing one can't leave the frame on for later
  // tests.
  setValueFrame((value) => value);
  // U+2068 and U+2069 isolate a value from the direction around it. In Arabic both words get them
  // and the number doesn't; in English only the Arabic word does.
  assert.deepEqual(shown, ['حذف \u2068C++\u2069', 'حذف \u2068ملف\u2069', 'حذف 12']);
  assert.deepEqual(inEnglish, ['Hello C++', 'Hello \u2068ملف\u2069']);
});

test('a stored message is rendered again in another language, with the messages inside it', () => {
  registerDictionary('ms', { '{who} 已完成': '{who} selesai', 任务: 'Tugas' });
  // The message holds source texts and values, not finished text, which is why the inner one can
  // change language as well.
  const message = i18nMsg('{who} 已完成', { who: i18nMsg('任务') });
  assert.equal(renderI18nMsg(message), '任务 已完成');
  setLocale('ms');
  // The parts of a list are joined without a separator, and the full stop has no translation, so
  // it stays.
  assert.equal(renderI18nMsg([message, i18nMsg('。')]), 'Tugas selesai。');
});
