/*
 * Follows a model's reply from raw text to an object. The first table gives whole replies to
 * objectInReply, where undefined means that no object was found; the tests after it call
 * extraction, repair and scanning on their own, so a failure points to the step. Rows of a table
 * become separate tests named by their first entry. The last test limits the time that long
 * repeated marks may take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { extractFirstJsonObject, objectInReply, scanJsonObjects } from './extract.ts';
import { repairAlmostJson } from './repair.ts';

const fenced = (body: string) => `\`\`\`json\n${body}\n\`\`\``;

// These rows also fix which object is chosen: the first one wins though a later one is longer, but
// when the first doesn't parse, as with {x}, the longest wins, so {"a":2,"b":3} beats {"a":1}.
for (const [what, reply, object] of [
  ['the first of two objects, though the second is longer', 'A {"a":1} or {"a":2,"b":3}', { a: 1 }],
  ['an object in a fence behind a placeholder', `Fill {name} in:\n${fenced('{"a":{"b":[1]}}')}`, { a: { b: [1] } }],
  ['the longest when the first is none', '{x} {"a":1} {"a":2,"b":3}', { a: 2, b: 3 }],
  ['one with a brace and an escaped quote in a text', 'So: {"a":"} \\" {"} done', { a: '} " {' }],
  ['one behind thoughts', '<think>\nMaybe {"a":0}?\n</think>\n\n{"a":1}', { a: 1 }],
  ['one behind thoughts whose opening tag is missing', 'Maybe {"a":0}?\n</think>\n{"a":1}', { a: 1 }],
  ['one that speaks of the tags', '{"a":"`<think>` to `</think>`"}', { a: '`<think>` to `</think>`' }],
  ['one of Chinese punctuation', '好的：{“名称”：“采购 "A" 组”，“数量”：3，}', { 名称: '采购 "A" 组', 数量: 3 }],
  [
    'one in the manner of Python',
    "{'path': 'C:\\Users\\New', 'say': 'it\\'s', }",
    { path: 'C:\\Users\\New', say: "it's" },
  ],
  ['one with comments', '{"a": 1, // one, "b": 2\n /* "c": 3 */ "d": "http://x/*y*/"}', { a: 1, d: 'http://x/*y*/' }],
  ['one with raw line breaks in a text', '{"a":"x\r\n\ty\f"}', { a: 'x\r\n\ty\f' }],
  ['an element of a list', '[{"a":1},{"a":2}]', { a: 1 }],
  ['nothing in thoughts that go on', '<think>Maybe {"a":0}', undefined],
  ['nothing in a reply that was cut off', '{"a":{"b":1}', undefined],
  ['nothing in prose', 'I can\'t say "that"}.', undefined],
  ['nothing where names have no quotes', '{a: 1}', undefined],
] as const) {
  test(`finds ${what}`, () => assert.deepEqual(objectInReply(reply), object));
}

test('gives the first object as it stands when nothing parses', () => {
  assert.equal(extractFirstJsonObject('x {a: 1} {b: 2, c: 3}'), '{a: 1}');
});

// Texts are compared exactly and not parsed. A name cut off before its colon is merely closed, so
// {"a":1,"b"} is expected though it is no JSON. Behind a colon, the name goes together with the
// comma before it.
for (const [what, almost, json] of [
  ['in a text', '{"a": [{"b": "half', '{"a": [{"b": "half"}]}'],
  ['in an escape', '{"a":"x\\', '{"a":"x"}'],
  ['in the number of a character', '{"a":"x\\u00e', '{"a":"x"}'],
  ['behind a written backslash', '{"a":"x\\\\', '{"a":"x\\\\"}'],
  ['behind a name', '{"a":1, "b" : ', '{"a":1}'],
  ['behind the only name', '{"a":', '{}'],
  ['within a name', '{"a":1,"b', '{"a":1,"b"}'],
  ['behind a comma', '[1, 2, \n', '[1, 2]'],
  ['in a comment', '[1, /* two', '[1]'],
] as const) {
  test(`closes what was cut off ${what}`, () => assert.equal(repairAlmostJson(almost), json));
}

test('a text ends only with a quote of its own kind', () => {
  // The straight quote in “c"d” is content and needs a backslash in JSON; the curly ones inside
  // other quotes stay as they are.
  assert.equal(repairAlmostJson('["a”b", “c"d”, ‘e“f’]'), '["a”b", "c\\"d", "e“f"]');
});

test('lists the objects around a lost quote, and the one that is still open', () => {
  // The brace behind "lost" still counts as text, the one on the next line closes the object.
  const text = '} {"a":{"b":1}}\n{"c":"lost}\n}\n{"d":"\\"}"} {"e":';
  assert.deepEqual(scanJsonObjects(text), {
    objects: ['{"a":{"b":1}}', '{"c":"lost}\n}', '{"d":"\\"}"}'],
    tail: '{"e":',
  });
});

// A search that begins anew at each of these marks would take minutes.
const marks = [
  '{',
  '[',
  '{}',
  ',',
  '"',
  "'",
  '\\',
  '\n',
  ' ',
  '```',
  '/*',
  '{"a":',
  '<think>',
  '</think> ',
  '{a},',
  '[1 ,  ]',
];
test('reads 200 kB of any marks at once', () => {
  for (const mark of marks) {
    // The count may be a fraction, which repeat cuts off: the nine characters of '</think> ' go in
    // 22222 times.
    const text = mark.repeat(200_000 / mark.length);
    const start = workedTime();
    extractFirstJsonObject(`${text}}`);
    extractFirstJsonObject(`{${text}}`);
    repairAlmostJson(text);
    assert.ok(workedTime() - start < 5000, `slow for ${JSON.stringify(mark)}`);
  }
});
