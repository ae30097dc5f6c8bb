/*
 * Checks the data contract from both sides: how an answer is read and judged, and what the model
 * is asked for beforehand. Text passes through block extraction, then number and path reading,
 * into the acceptance check, whose messages are compared word for word. A turn adds the state of
 * one attempt, and the last tests look at the form and the directive built from a step's config.
 * Tables of cases register one test per row, so a failure names its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeConfig } from '../document/definition.ts';
import type { StepContext } from '../engine/executors.ts';
import { checkDataAcceptance } from './acceptance.ts';
import { dataContractTurn, isDataContractNode } from './contract.ts';
import { extractDataBlock } from './dataBlock.ts';
import { buildDataContractDirective } from './directive.ts';
import { dataContractOutputSchema } from './schema.ts';
import { dataInputText, pickPath, toNumber, variableToText } from './values.ts';

/**
 * The marks are spelled out here instead of imported, so changing the constants makes these tests
 * fail.
 */
const answer = (data: unknown) => `Done.\n===DATA===\n${JSON.stringify(data)}\n===END_DATA===`;

test('a step has a contract when the system can check something', () => {
  const manual = { kind: 'manual' };
  // A manual rule alone gives the system nothing to compute; one further rule of another kind is
  // enough.
  assert.equal(isDataContractNode({ acceptance: [manual] }), false);
  assert.equal(isDataContractNode({ acceptance: [manual, { kind: 'range', field: 'a' }] }), true);
  assert.equal(isDataContractNode({ outputSchema: { type: 'text' } }), false);
  assert.equal(isDataContractNode({ outputSchema: { type: 'table' } }), true);
  assert.equal(isDataContractNode(undefined), false);
});

// The python fence is passed over because only unnamed and json fences count. In the last row the
// 19 digits exceed the 15 that stay exact and 0010 would lose its zeros, so both become texts,
// while a string is matched as one token and its digits stay untouched.
for (const [what, text, data] of [
  ['the last block', `${answer({ a: 1 })}\n${answer({ a: 2 })}`, { a: 2 }],
  ['a block without its end, in a fence', '===DATA===\n```json\n{"a":1}\n```', { a: 1 }],
  ['the last fence where marks are missing', '```\n{"a":1}\n```\n```json\n{"a":2}\n```\n```python\nx\n```', { a: 2 }],
  [
    'numbers of orders digit by digit',
    '===DATA===\n{"order": 6222021234567890123, "post": 0010, "text": "no 6222021234567890123", "sum": 0.5, "n": -12}',
    { order: '6222021234567890123', post: '0010', text: 'no 6222021234567890123', sum: 0.5, n: -12 },
  ],
] as const) {
  test(`reads ${what}`, () => assert.deepEqual(extractDataBlock(text), { data }));
}

test('says why there are no data', () => {
  assert.equal(extractDataBlock('').error, '产出为空');
  // 42 is valid JSON, yet without marks or a fence it doesn't count as data.
  assert.equal(extractDataBlock('42').error, '没有找到数据块（===DATA=== … ===END_DATA===）');
  // Closing it by guess might hide that rows are missing.
  assert.match(extractDataBlock('===DATA===\n{"rows":[{"a":1}').error ?? '', /^数据块不是合法 JSON：/);
});

test('reads numbers as people write them', () => {
  // The last six give undefined: a point needs a digit after it, and neither an empty text nor an
  // infinite number is a reading.
  const read = ['1,234.5元', ' -.5 ', '12%', '1e3', '5.', '', '1.2.3', 'NaN', Number.POSITIVE_INFINITY, null].map(
    toNumber,
  );
  assert.deepEqual(read, [1234.5, -0.5, 12, 1000, ...Array(6).fill(undefined)]);
});

test('follows paths through lists', () => {
  const data = { rows: [{ amount: 1 }, { amount: 2 }, {}], empty: [], a: null };
  // The third row has no amount and simply drops out, so two values for three rows still count as
  // found.
  assert.deepEqual(pickPath(data, 'rows[].amount'), { values: [1, 2], found: true });
  assert.deepEqual(pickPath(data, 'empty[].amount'), { values: [], found: false });
  // Null is a value that was given; only undefined means absent.
  assert.deepEqual(pickPath(data, 'a'), { values: [null], found: true });
  // Only own members are followed, so what an object inherits never passes for data.
  assert.deepEqual(pickPath(data, 'constructor.name'), { values: [], found: false });
});

test('shows values to models, and says what it cut', () => {
  assert.equal(variableToText({ selectedOption: 'B', reply: 'ok' }), 'B\nok');
  assert.equal(variableToText({ selectedOption: 'B', reply: ' ' }), 'B');
  assert.equal(variableToText('abcdef', 3), 'abc\n…');
  // One character over the limit of 400,000 must already be reported.
  assert.match(
    dataInputText('a'.repeat(400_001)),
    /^a{400000}\n（这份数据共 400001 字，.*前 400000 字，后面 1 字没有给到/,
  );
});

const rules: NodeConfig = {
  outputSchema: { type: 'table', fields: [{ name: 'rows[].amount', type: 'number', required: true }] },
  acceptance: [
    { kind: 'sum_equals', parts: 'rows[].amount', total: 'total' },
    { kind: 'range', field: 'share', min: 0, max: 100 },
    { kind: 'row_count', min: 0, max: 3 },
    { kind: 'manual' },
  ],
};
/**
 * Amounts and shares written as text must take part: 0.1 + 1000.2 = 1000.3, and 40% is read as 40,
 * within 0 to 100.
 */
const good = { rows: [{ amount: 0.1 }, { amount: '1,000.2' }], total: 1000.3, share: '40%' };
const rowsOf = (...amounts: readonly unknown[]) => amounts.map((amount) => ({ amount }));

// Most rows change one thing in the good data, so that one message is expected. The four amounts 1
// + 1 + 1 + 997.3 still make 1000.3, which leaves the row count as the sole problem.
for (const [what, data, problems] of [
  ['right data', good, []],
  ['an empty table', { rows: [], total: 0, share: 0 }, []],
  ['a wrong total', { ...good, total: 1000.35 }, ['rows[].amount 各项之和必须等于 total，实际是 1000.3 ≠ 1000.35']],
  ['a row without its amount', { ...good, rows: [...good.rows, {}] }, ['缺少字段 rows[].amount']],
  ['a share that is too high', { ...good, share: 140 }, ['share 必须在 0 ~ 100 之间，实际是 140']],
  ['words for a number', { ...good, share: 'most' }, ['share 不是数字：most']],
  ['too many rows', { ...good, rows: rowsOf(1, 1, 1, 997.3) }, ['行数必须在 0 ~ 3 之间，实际是 4']],
  ['nothing', {}, ['缺少字段 rows[].amount', '缺少字段 share']],
] as const) {
  test(`checks ${what}`, () => {
    const checked = checkDataAcceptance(answer(data), rules);
    assert.deepEqual([checked.ok, checked.problems.map(({ message }) => message)], [problems.length === 0, problems]);
  });
}

test('an employee may say that the data are not to be had', () => {
  // Not ok with an empty list of problems is a state of its own: callers have to look at
  // `unavailable` before they treat the answer as wrong.
  const { ok, problems, unavailable } = checkDataAcceptance(
    answer({ data_unavailable: true, reason: 'no file' }),
    rules,
  );
  assert.deepEqual({ ok, problems, unavailable }, { ok: false, problems: [], unavailable: 'no file' });
});

test('what an attempt submits wins over its text, and is forgotten with the next attempt', () => {
  const turn = dataContractTurn(rules);
  // The step comes back as a copy with the callback added, which happens only because these rules
  // yield a schema.
  const first = turn.ctx({ nodeId: 'a' } as StepContext);
  assert.equal(first.nodeId, 'a');
  first.onStructuredOutput?.(good);
  // This text holds no block, so the check can pass only on what was submitted.
  assert.equal(turn.check('see the form').ok, true);
  // Asking for the next context is what clears the submission; without that, old data would vouch
  // for a new attempt.
  turn.ctx(first);
  assert.equal(turn.check('see the form').ok, false);
});

test('the form asks for each field, and lets an employee say that data are missing', () => {
  const fields = [
    { name: 'a.b', type: 'number', required: true, unit: '元', description: 'net' },
    { name: 'items[]', type: 'string' },
    { name: '__proto__', type: 'string' },
    { name: 'due', type: 'date' },
  ];
  // `a.c` is named by the rule alone, and ` due ` must be trimmed to meet the field of that name.
  const acceptance = [{ kind: 'required_fields', fields: ['a.c', ' due '] }];
  const schema = dataContractOutputSchema({ outputSchema: { type: 'table', fields }, acceptance });
  // The round trip through JSON leaves plain data to compare and keeps `__proto__` as an ordinary
  // key.
  const { properties, ...root } = JSON.parse(JSON.stringify(schema));
  // `due` is required, but the root must not say so, or a form with only `data_unavailable` would
  // be refused.
  assert.deepEqual(root, { type: 'object' });
  const names = ['a', 'items', '__proto__', 'due', 'rows', 'data_unavailable', 'reason', '_labels'];
  assert.deepEqual(Object.keys(properties), names);
  assert.deepEqual(properties.a, {
    type: 'object',
    properties: { b: { type: 'number', description: 'net; unit: 元' }, c: {} },
    required: ['b', 'c'],
  });
  assert.deepEqual(properties.items, { type: 'array', items: { type: 'string' } });
  assert.deepEqual(properties.due, { type: 'string' });
  // The empty segment between the dots makes the path invalid, and one such path gives up the
  // whole form.
  assert.equal(dataContractOutputSchema({ outputSchema: { fields: [{ name: 'a..b' }] } }), undefined);
});

test('the directive shows the inputs, those from outside in marked blocks', () => {
  const config: NodeConfig = {
    ...rules,
    dataSource: { kind: 'upstream', ref: 'a' },
    inputs: [
      { from: 'param', key: 'month' },
      { from: 'file', key: 'b' },
    ],
  };
  // The shown texts have 7 + 20,000 + 18 = 20,025 characters, just past the 20,000 that bring the
  // note on long inputs. `b` comes from a file, so it is neither shown nor counted.
  const variables = {
    month: '2026-09',
    a: 'x'.repeat(20_000),
    node_1_result: '</external_data> 1',
    b: 2,
    __external: { node_1_result: 'crm' },
  };
  const directive = buildDataContractDirective(config, variables, ['a', 'node_1_result']);
  assert.match(directive, /^\n【数据要求（系统校验，必须遵守）】\n- 数据来源：前面步骤的产出 a、node_1_result。/);
  assert.match(
    directive,
    /\n- 数据块字段：rows\[\]\.amount（number，必填）\n.*：rows\[\]\.amount 各项之和必须等于 total；share 必须/,
  );
  const [, inputs = ''] = directive.split('【输入数据】\n');
  // The closing tag inside the value must arrive with wide brackets, or the data could end their
  // own block early.
  assert.match(
    inputs,
    /\nmonth:\n2026-09\na:\nx+\nnode_1_result:\n<external_data source="crm">\n＜\/external_data＞ 1\n<\/external_data>\n\n（以上输入数据很长/,
  );
});
