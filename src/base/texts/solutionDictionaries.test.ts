/*
 * Pins down which solution translations are accepted, how a whole file is refused, and who wins
 * when several sources translate one key. The refusal texts are compared word for word, so
 * rewording one in the module fails here too. The last test works on state that the modules keep
 * between calls, and each of its steps builds on the one before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseSolutionDictText,
  removeSolutionDictionaries,
  SOLUTION_I18N_LIMITS,
  setSolutionDictionaries,
  solutionDictEntryProblem,
} from './solutionDictionaries.ts';
import { registerDictionary, tIn } from './translate.ts';

for (const [key, value, problem] of [
  ['你好', 'Hello', undefined],
  ['{a.b} 你好', "{a.b} {'|'} {'@'}", undefined],
  ['只有=号 on=1', 'on = 1', undefined],
  ['Save', 'Simpan', 'key 必须是中文原文（与代码里 t() 的参数一致）'],
  ['__proto__', 'x', 'key 不能是 __proto__'],
  ['字'.repeat(2001), 'x', 'key 超过 2000 字'],
  ['你好', ' ', '译文为空'],
  ['你好', 'one | two', "译文「@」「|」须写成 {'@'} / {'|'}"],
  ['你好', 'left {', "译文花括号只能用于 {占位符} 或 {'x'} 字面量"],
  ['{a}到{b}', '{a}', '占位符不一致（key {a}{b}，译文 {a}）'],
  ['你好', '{a}', '占位符不一致（key 无，译文 {a}）'],
  ['你好', '<b ONCLICK = x>', '含可执行标记（script / 事件属性 / javascript: 等）'],
  ['你好', '< / Script>', '含可执行标记（script / 事件属性 / javascript: 等）'],
  ['你好', 'data : text/html', '含可执行标记（script / 事件属性 / javascript: 等）'],
] as const) {
  test(`${key.slice(0, 20)} → ${value}: ${problem ?? 'accepted'}`, () => {
    assert.equal(solutionDictEntryProblem(key, value), problem);
  });
}

test('a file keeps its good entries; a whole file fails only by size, syntax or kind', () => {
  // The byte order mark is dropped before parsing, and "x" goes because it holds no Chinese,
  // without costing the entry beside it.
  assert.deepEqual(parseSolutionDictText('\uFEFF{"好":"good","x":"y"}').dict, { 好: 'good' });
  const { maxFileBytes } = SOLUTION_I18N_LIMITS;
  assert.deepEqual(parseSolutionDictText('{}', maxFileBytes).problems, []);
  // The size given is believed over the two bytes of text. One byte too many still rounds to
  // 2.0MB.
  assert.deepEqual(parseSolutionDictText('{}', maxFileBytes + 1).problems, ['文件 2.0MB，超过上限 2MB']);
  assert.match(parseSolutionDictText('{').problems[0] ?? '', /^不是合法 JSON：/);
  assert.deepEqual(parseSolutionDictText('[]').problems, ['词典必须是 JSON 对象（中文 key → 译文）']);
});

test('the application wins a key, then the solution that sorts first; a removed one makes room', () => {
  registerDictionary('ms', { 保存: 'Simpan' });
  // 保存 is translated by the application in ms only, yet that shadows it in ar as well. The fr
  // dictionary is ignored without a word.
  const later = setSolutionDictionaries('b', { ar: { 开始: 'من ب', 保存: 'x' }, fr: { 开始: 'x' } });
  assert.deepEqual([later.accepted, later.shadowedByApp, later.shadowedBySolution], [{ ar: 1 }, { ar: 1 }, {}]);
  setSolutionDictionaries('a', { ar: { 开始: 'من أ' } });
  assert.equal(tIn('ar', '开始'), 'من أ');
  // "b" is installed again but "a" still sorts first, so the new entry waits behind it.
  assert.deepEqual(setSolutionDictionaries('b', { ar: { 开始: 'من ب' } }).shadowedBySolution, { ar: 1 });
  removeSolutionDictionaries('a');
  assert.equal(tIn('ar', '开始'), 'من ب');
  // An empty set of dictionaries takes the owner out, which leaves the source text to be shown.
  setSolutionDictionaries('b', {});
  assert.equal(tIn('ar', '开始'), '开始');
});
