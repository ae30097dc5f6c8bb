/*
 * Follows a choice from the employee's reply to the person's answer. `detectChoiceGate` finds the
 * options in a reply, and `matchChoiceReply` takes that gate and finds the option an answer names.
 * The two checks on wishes and explicit requests look at a text alone. Tables hold the cases, with
 * near misses beside the hits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchChoiceReply } from './answers.ts';
import { detectChoiceGate, hasExplicitChoiceRequest } from './gate.ts';
import { userDelegatedChoice } from './wishes.ts';

/**
 * Offers no choice by itself; a question or a recommendation has to follow. It ends with a line
 * break so that added text starts a line of its own.
 */
const three = '### 方案一：稳健型\n慢慢来。\n### 方案二：激进型\n马上上线。\n### 方案三：折中型\n先试点。\n';
const ask = '请从中选择。';

const labels = (reply: string) => detectChoiceGate(reply)?.candidates.map(({ label }) => label);

// The fourth column counts from 0, so 方案二 is 1. Rows without it also check that nothing is
// recommended. The row with blanks without end is there for time: a pattern that backtracks over
// 200,000 blanks would hardly finish.
for (const [what, reply, found, recommended] of [
  ['headings and a question', three + ask, ['方案一 · 稳健型', '方案二 · 激进型', '方案三 · 折中型']],
  [
    'headings and a recommendation',
    `${three}推荐方案二。`,
    ['方案一 · 稳健型', '方案二 · 激进型', '方案三 · 折中型'],
    1,
  ],
  [
    'a starred heading',
    three.replace('激进型', '激进型（⭐️ 推荐）'),
    ['方案一 · 稳健型', '方案二 · 激进型', '方案三 · 折中型'],
    1,
  ],
  [
    'what it advises against',
    `${three}不推荐方案一，推荐方案三。`,
    ['方案一 · 稳健型', '方案二 · 激进型', '方案三 · 折中型'],
    2,
  ],
  ['headings alone', three, undefined],
  ['options that will all be done', `${three}推荐方案二。三个方案都会同时执行。`, undefined],
  ['numbers out of order', `方案一：甲\n方案三：丙\n方案二：乙\n${ask}`, ['方案一 · 甲', '方案二 · 乙']],
  [
    'English in bold',
    '**Option A** — Low cost\nCheap.\n**option B** — Fast\nQuick.\n\nWhich one do you prefer?',
    ['Option A · Low cost', 'option B · Fast'],
  ],
  ['numbers in brackets', `【选题 1】咖啡\n【选题 2：茶】\n${ask}`, ['选题1 · 咖啡', '选题2 · 茶']],
  ['code', `\`\`\`\n${three}\`\`\`\n${ask}`, undefined],
  [
    'an announced list',
    '以下是 3 个思路\n1. **快速上线**\n   1. 细节\n2. 慢慢打磨\n你更想选哪个？请选择。',
    ['思路1 · 快速上线', '思路2 · 慢慢打磨'],
  ],
  ['nine headings', `${[1, 2, 3, 4, 5, 6, 7, 8, 9].map((at) => `方案${at}`).join('\n')}\n${ask}`, undefined],
  ['a marked list', '===BRAINSTORM_OPTIONS===\n- 甲：便宜\n- 乙\n===END_BRAINSTORM_OPTIONS===', ['1. 甲', '2. 乙']],
  ['one marked option', '===BRAINSTORM_OPTIONS===\n- 甲\n===END_BRAINSTORM_OPTIONS===', undefined],
  ['blanks without end', `${three}推荐${' '.repeat(200_000)}x\n${'> '.repeat(100_000)}`, undefined],
] as const) {
  test(`the options of a reply: ${what}`, () => {
    assert.deepEqual(labels(reply), found);
    assert.equal(detectChoiceGate(reply)?.recommendedIndex, recommended);
  });
}

test('each option has what the reply says of it, and nothing of what follows the last one', () => {
  // The line with the reasons must neither join the last option's summary nor mark that option as
  // recommended.
  const gate = detectChoiceGate(`${three}**推荐理由：**便宜\n${ask}`);
  assert.deepEqual(gate?.candidates[2], {
    ...{ index: 2, label: '方案三 · 折中型', title: '折中型', summary: '先试点。' },
    ...{ raw: '### 方案三：折中型\n先试点。', recommended: false },
  });
});

/**
 * The fourth title contains the first one, so an answer with the longer title holds both and the
 * longer has to win.
 */
const gate = detectChoiceGate(`${three}### 方案四：稳健型加强版\n${ask}`);
// Indexes count from 0: 选B is the second option, so 1. 选9 points past the four candidates and 选一个
// leaves open which one, so both give nothing. In 不要稳健型，要激进型 the refusal stands right before the
// first title and rules out only that one. The last row holds a title but has 43 characters, over
// the limit of 40.
for (const [answer, index] of [
  ...([
    ['方案二 · 激进型', 1],
    ['折中型', 2],
    ['二', 1],
    ['选B', 1],
    ['我选方案二吧', 1],
    ['就第三个', 2],
  ] as const),
  ...([
    ['帮我选第二个', 1],
    ['帮我选一个', undefined],
    ['选一个', undefined],
    ['选9', undefined],
  ] as const),
  ...([
    ['就用稳健型加强版吧', 3],
    ['不要稳健型，要激进型', 1],
    ['', undefined],
    ['多少钱？', undefined],
  ] as const),
  [`激进型${'。'.repeat(40)}`, undefined],
] as const) {
  test(`the answer "${answer}" names ${index === undefined ? 'no option' : `option ${index + 1}`}`, () => {
    // Narrows the type, and fails here if no gate was found at all.
    assert.ok(gate);
    assert.equal(matchChoiceReply(gate, answer), index);
  });
}

test('who leaves the choice to the employee is not asked', () => {
  const leaves = [
    '你来选吧',
    '你决定就好',
    '帮我选一个',
    '不用问我',
    '直接用推荐',
    'Just pick one for me',
    "don't ask me",
  ];
  // These come close in wording but name a task or a certain option: 选题 is not 选, and 第二个 already
  // says which.
  const keeps = ['你来选题吧', '自动选品', '帮我选第二个', '写一份周报', 'Pick a colour'];
  // Filtering leaves the misjudged texts, so a failure shows which ones they are.
  assert.deepEqual(
    leaves.filter((text) => !userDelegatedChoice(text)),
    [],
  );
  assert.deepEqual(keeps.filter(userDelegatedChoice), []);
});

test('a recommendation alone asks nobody', () => {
  // The same reply does give a gate with a recommended option above; only the explicit request is
  // missing.
  assert.equal(hasExplicitChoiceRequest(`${three}推荐方案二。`), false);
  assert.equal(hasExplicitChoiceRequest(three + ask), true);
});
