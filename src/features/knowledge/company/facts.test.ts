/*
 * Runs the rule-based reading of company facts over whole sample papers, and then its helpers one
 * by one. The papers go through extractRuleFacts; labels, credit codes, plausible values, company
 * names and form labels are tested directly, so a failing paper can be traced to the step below
 * it. Where cases stand in a table, a loop makes one test of each row and names it after its
 * input. The last test is about time, not results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { trimCompanyName } from './companyName.ts';
import { isValidUscc } from './creditCode.ts';
import { resolveFieldKey } from './fields.ts';
import { labeledPairs } from './labels.ts';
import { extractRuleFacts } from './rules.ts';
import { papers } from './testing/papers.ts';
import { cleanValue, plausibleValue } from './values.ts';

for (const { what, text, facts } of papers) {
  test(`reads ${what}`, () => {
    const found = extractRuleFacts(text);
    // Values of one field keep the order in which they were found, so the lists in the sample
    // papers depend on that order.
    const byField = Object.groupBy(found, ({ field }) => field);
    const values = Object.entries(byField).map(([field, same = []]) => [field, same.map(({ value }) => value)]);
    assert.deepEqual(Object.fromEntries(values), facts);
    for (const { field, value, offset, evidence } of found) {
      // The offset points into the raw text while the value is cleaned, so the raw character is
      // cleaned too before the two are compared.
      assert.equal(cleanValue(field, text.slice(offset, offset + 1)), value.charAt(0), `${field} begins elsewhere`);
      assert.ok(evidence !== '' && text.includes(evidence));
    }
  });
}

test('a value that is found again is surer', () => {
  // The address stands here three times, once with a capital A, and is expected as a single fact.
  const paper = '邮箱：a@b.example\n写信到 a@b.example 或 A@b.example\n税号：91110000000000000E\nc@d.example';
  const confidences = extractRuleFacts(paper).map(({ value, confidence }) => [value, confidence]);
  assert.deepEqual(confidences, [
    ['a@b.example', 0.98],
    ['91110000000000000E', 0.98],
    ['c@d.example', 0.7],
  ]);
});

test('a heading takes the paragraph below, a text the rest of its line', () => {
  const values = (paper: string) => labeledPairs(paper).map(({ value }) => value);
  assert.deepEqual(values('公司简介：\n\n我们生产工业机器人。\n\n电话：010-62881234'), [
    '我们生产工业机器人',
    '010-62881234',
  ]);
  assert.deepEqual(values('公司简介：我们生产工业机器人\n别的事情写在这里'), ['我们生产工业机器人']);
  // "机床" is shorter than the eight characters of a text, but no paragraph stands between it and
  // the next label, so the line itself is taken.
  assert.deepEqual(values('主营业务：机床\n联系电话：010-62881234'), ['机床', '010-62881234']);
  assert.deepEqual(values('公司简介\n主营业务\n联系我们'), []);
});

test('a credit code is checked by its last character', () => {
  assert.ok(isValidUscc('91110000000000000e'));
  // One changed digit, one character too few, and an I, which the code's alphabet lacks.
  for (const wrong of ['91110000000000001E', '9111000000000000E', '9111000000000000IE']) assert.ok(!isValidUscc(wrong));
});

for (const [field, value, isPlausible] of [
  ['address', '无锡市长江路', true],
  ['contact', 'Nancy', true],
  ['address', '无。', false],
  ['contact', 'N/A', false],
  ['legal_rep', '（盖章）', false],
  ['slogan', '详见附件', false],
  ['uscc', '440301103097413', true],
  ['uscc', '4403-0110', false],
  ['phone', '12 34 56 78', false],
  ['website', 'https://a.example/x y', false],
  ['bank_account', 'GB33BUKB20201555555555', true],
  ['company_name', '我们公司很好。欢迎', false],
] as const) {
  test(`"${value}" is ${isPlausible ? 'a' : 'no'} ${field}`, () => {
    assert.equal(plausibleValue(field, value), isPlausible);
  });
}

for (const [candidate, name] of [
  ['兹证明我司为深圳市宏图精密机械有限公司', '深圳市宏图精密机械有限公司'],
  ['由腾飞科技有限公司', '腾飞科技有限公司'],
  ['（以下简称甲方）华为技术有限公司', '华为技术有限公司'],
  ['北京云杉（集团）有限公司', '北京云杉（集团）有限公司'],
] as const) {
  test(`the company in "${candidate}"`, () => assert.equal(trimCompanyName(candidate), name));
}

for (const [label, field] of [
  ['公司注册地址（必填）', 'address'],
  ['Website address *', 'website'],
  ['联系人电话', 'phone'],
  ['Tel. No.', 'phone'],
  ['名称', 'company_name'],
  ['产品名称', undefined],
  ['Hotel', undefined],
  ['bank_account', 'bank_account'],
  ['رقم الهاتف:', 'phone'],
  [' * ', undefined],
] as const) {
  test(`a form's label "${label}" asks for ${field ?? 'nothing known'}`, () => {
    assert.equal(resolveFieldKey(label), field);
  });
}

// A search that begins anew at each of these would take minutes.
test('100 kB of anything are read at once', () => {
  // Blanks, labels without values and beginnings of addresses, each of which could start a search
  // over and over.
  const pieces = [
    '\n',
    ' ',
    '公司简介\n',
    '电话\t',
    '电话：',
    '有限公司',
    'a.',
    'a@',
    'A ',
    'www.',
    'http://.',
    '1',
    '（',
  ];
  for (const piece of pieces) {
    const text = piece.repeat(100_000 / piece.length);
    const start = workedTime();
    extractRuleFacts(text);
    assert.ok(workedTime() - start < 5000, JSON.stringify(piece));
  }
});
