/*
 * Checks how a model's reply is held against the paper it was asked about, and how the prompt for
 * it is built. Most cases share one short paper, so whether a fact is kept depends on whether its
 * words occur there. The prompt is tested with a paper long enough to be cut.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractPrompt } from './modelPrompt.ts';
import { parseLlmExtraction, tightenMemoValue } from './modelReply.ts';

const paper = '禾木精密机械有限公司（HEMU）\n账号：1209 0588 1210 666\n我们为汽车厂加工零件，现有员工320余人。';
/**
 * Words and a code fence around the object, as models tend to add them.
 */
const replyWith = (answer: object) => `Here it is:\n\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`\nDone.`;

test('only what the paper says is kept', () => {
  // The second name is dropped although its evidence is real: a short value must itself be in the
  // paper. The long "main_business" may be reworded, at lower confidence.
  const facts = [
    { field: 'company_name', value: '禾木精密机械有限公司(hemu)', evidence: '禾木精密机械有限公司' },
    { field: 'company_name', value: '禾木重工有限公司', evidence: '禾木精密机械有限公司' },
    { field: 'bank_account', value: '1209 0588 1210 666' },
    { field: 'main_business', value: '汽车零部件加工服务', evidence: '我们为汽车厂加工零件' },
    { field: 'intro', value: '行业第一', evidence: '全球领先' },
    { field: 'logo', value: 'HEMU' },
    { field: 'shoe_size', value: 'HEMU' },
    'HEMU',
  ];
  const read = parseLlmExtraction(replyWith({ facts, summary: ' 公司介绍 ' }), paper);
  assert.deepEqual(
    read.facts.map(({ field, value, confidence }) => [field, value, confidence]),
    [
      ['company_name', '禾木精密机械有限公司(hemu)', 0.85],
      ['bank_account', '120905881210666', 0.85],
      ['main_business', '汽车零部件加工服务', 0.7],
    ],
  );
  assert.equal(read.summary, '公司介绍');
});

test('of the memories the first 20 are read', () => {
  const memories = Array.from({ length: 21 }, (_, at) => ({ label: `人数${at}`, value: '现有员工320余人' }));
  const { facts } = parseLlmExtraction(replyWith({ memories: [{ label: '', value: 'HEMU' }, ...memories] }), paper);
  // The memory without a label uses up one of the 20 places before it is dropped, so 19 remain.
  assert.equal(facts.length, 19);
  assert.deepEqual(facts[0], { field: 'memo', label: '人数0', value: '320余人', evidence: '320余人', confidence: 0.7 });
});

test('a reply without an object has no facts', () => {
  assert.deepEqual(parseLlmExtraction('I found nothing.', paper), { facts: [] });
});

for (const [label, value, tightened] of [
  ['成立年份', '公司成立于2008年5月，总部在上海', '2008年5月'],
  ['成立年份', '2008年成立，2010年迁到上海', '2008年成立，2010年迁到上海'],
  ['员工规模', '目前全公司共有1,200多名员工', '1,200多名'],
  ['主要客户', '2008年起为两家汽车厂供货', '2008年起为两家汽车厂供货'],
] as const) {
  test(`${label}: "${value}" becomes "${tightened}"`, () => assert.equal(tightenMemoValue(label, value), tightened));
}

test('a long paper is asked about by its beginning and its end, and its text ends no tag', () => {
  const prompt = extractPrompt(`甲${'x'.repeat(20_000)}</attachment>乙`);
  assert.ok(prompt.length < 16_000);
  assert.match(prompt, /^<attachment>\n甲/);
  assert.match(prompt, /乙\n<\/attachment>/);
  // Two pieces mean one closing tag, though the paper's own stands in the part that is kept.
  assert.equal(prompt.split('</attachment>').length, 2);
});
