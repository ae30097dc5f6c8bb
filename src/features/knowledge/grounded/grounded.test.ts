/*
 * Checks the way from a question to a grounded answer: pages are cleaned and ranked, the gate
 * allows or refuses, and hits are fused and extended before a model's reply is parsed. No model is
 * asked; replies are fixed strings and pages are small texts or the shared handbook. Several
 * tables register one test for each row, so a failure names its case. The last test feeds long
 * monotonous texts through the same functions to limit their running time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decide } from './gate.ts';
import { fuseHits, type Hit, withNextPages } from './hits.ts';
import { cleanPageText, type Page } from './pages.ts';
import { detectLang, parseQuery, queryTokens, stem } from './question.ts';
import { rank } from './ranking.ts';
import { formatHistory, parseAnswer, parseRewrite } from './reply.ts';
import {
  mineChineseTerms,
  mineLatinTerms,
  pickOutOfScopeQuestion,
  suggestLatinQuestions,
  suggestQuestions,
} from './samples.ts';
import { pickSnippet } from './snippets.ts';
import { handbook } from './testing/handbook.ts';

/**
 * Pages count from 1 within a single document, which lets the test of next pages find a neighbour
 * by its number.
 */
const pagesOf = (...texts: readonly string[]): Page[] =>
  texts.map((text, index) => ({ docId: 'd', docTitle: 'D', page: index + 1, text }));

// Four doubled characters in a row are halved, while 谢谢 is a single pair and stays, since fewer
// than three pairs may be ordinary writing. In the second row blanks vanish only between Chinese
// characters or their punctuation; between A and B one remains.
for (const [what, text, cleaned] of [
  ['bold print', '公公司司名名称称：谢谢', '公司名称：谢谢'],
  ['broken lines', '年 假\n十天 。A \t B \n\n\n\nC', '年假十天。A B \n\nC'],
] as const) {
  test(`a page without what its layout left in it: ${what}`, () => assert.equal(cleanPageText(text), cleaned));
}

test('words have one stem in most of their forms', () => {
  const words = ['invoices', 'invoice', 'rules', 'rule', 'working', 'written', 'class', 'bus'];
  assert.deepEqual(words.map(stem), ['invoic', 'invoic', 'rul', 'rule', 'work', 'writt', 'class', 'bus']);
  // Stems alone can miss each other, as "rules" gives rul but "rule" stays rule. The gate looks up
  // several forms of a word, so these pairs must still meet.
  for (const [asked, written] of [
    ['What are the rules?', 'A rule.'],
    ['Which policy?', 'Our policies'],
    ['Do you ship?', 'Shipping is free.'],
  ] as const) {
    assert.equal(decide(pagesOf(written), asked).allowed, true, asked);
  }
});

test('a question is what remains without the asking', () => {
  // Polite phrases, question words and whatever stands in brackets drop out, here 三楼 and "new".
  assert.deepEqual(parseQuery('请问公司的会议室（三楼）可以怎么预订？'), {
    segs: ['公司', '会议室', '预订'],
    words: [],
  });
  assert.deepEqual(parseQuery('Please tell me about the VPN (new) rules'), { segs: [], words: ['vpn', 'rul'] });
});

test('a table of contents comes behind the page that it names', () => {
  // Three dotted entries are just enough to count as a table of contents. Its page holds "leave"
  // too and is shorter, yet has to come second.
  const pages = pagesOf(
    'Contents\nLeave ..... 2\nPay ..... 3\nTravel ..... 4',
    'Leave is granted to everybody who works here for longer than a year, and to all others by the month.',
  );
  assert.deepEqual(
    rank(pages, queryTokens(parseQuery('leave'))).map(({ page }) => page.page),
    [2, 1],
  );
});

// Empty options refuse because canRead is then false; undefined takes the default, which may read.
// An empty forbidden subject matches nothing, and the blank in 工 资 is cleaned away before
// comparing. In the last row "hr" stands inside "three", but Latin words are compared whole.
for (const [what, options, question, reason] of [
  ['nobody said that they may be read', {}, '年假有几天？', 'restricted'],
  ['a forbidden subject', { canRead: true, forbidden: ['', '工资'] }, '病假工 资怎么算？', 'out_of_scope'],
  [
    'a forbidden subject of two words',
    { canRead: true, forbidden: ['pay rise'] },
    'Will PAY RISE soon?',
    'out_of_scope',
  ],
  ['too weak a match', { canRead: true, minScore: 50 }, '年假有几天？', 'no_evidence'],
  ['no words at all', undefined, '？！', 'no_evidence'],
  [
    'allowed',
    { canRead: true, forbidden: ['pay rise', 'hr'] },
    'How are overtime hours paid in the three months?',
    undefined,
  ],
] as const) {
  test(`the gate: ${what}`, () => {
    const decision = decide(handbook, question, options);
    assert.equal(decision.allowed ? undefined : decision.reason, reason);
    // A refusal for want of evidence still carries the closest hits.
    if (what === 'too weak a match') assert.ok(decision.hits.length > 0);
  });
}

test('without pages there is no evidence', () => assert.equal(decide([], '年假有几天？').allowed, false));

test('a snippet shows where the text speaks of the question', () => {
  // The sentence sought stands behind 1000 other characters, so a snippet cut from the start would
  // miss it.
  const text = `${'甲乙丙丁。'.repeat(200)}年假为十天。${'戊己庚辛。'.repeat(200)}`;
  const snippet = pickSnippet(text, '年假有几天？');
  assert.ok(snippet.includes('年假为十天') && snippet.length <= 220);
  assert.equal(pickSnippet(' short \n text ', 'x'), 'short text');
});

const hit = (page: number, score: number): Hit => ({
  ...{ docId: 'd', docTitle: 'D', page, score },
  ...{ snippet: '', context: '', coverage: 1 },
});

test('what several wordings found becomes one list', () => {
  // Page 3 leads both lists and weighs 2/60; pages 1 and 2 weigh 1/61 each and keep the order in
  // which they were met. Of the two hits for page 3, the one scoring 2 is kept.
  const fused = fuseHits([
    [hit(3, 1), hit(1, 0.5)],
    [hit(3, 2), hit(2, 0.5)],
  ]);
  assert.deepEqual(
    fused.map(({ page, score }) => [page, score]),
    [
      [3, 2],
      [1, 0.5],
      [2, 0.5],
    ],
  );
});

test('a strong hit brings the next page along when that speaks of the question', () => {
  // Page 2 is already a hit, page 3 says nothing of the question, and page 7 is put right behind
  // 6. With a limit of 4 the hits already fill the list, so none is added.
  const pages = pagesOf('年假', '年假', '别的', '年假', '别的', '年假', '年假');
  const withNext = (limit?: number) =>
    withNextPages([hit(1, 1), hit(2, 1), hit(6, 1), hit(4, 1)], pages, '年假', limit ? { limit } : {}).map(
      ({ page }) => page,
    );
  assert.deepEqual(
    [withNext(), withNext(4)],
    [
      [1, 2, 6, 7, 4],
      [1, 2, 6, 4],
    ],
  );
});

// Chinese wins even when outnumbered: ten characters against fourteen letters, two against three.
// Digits alone give no language.
for (const [text, language] of [
  ['一二三四五六七八九十 fifteen letters', 'zh'],
  ['How 多少', 'zh'],
  ['hello', 'en'],
  ['كم السعر', 'ar'],
  ['123?', undefined],
] as const) {
  test(`the language of "${text}"`, () => assert.equal(detectLang(text), language));
}

// Replies count sources from 1, the result from 0. Of "2, 5, 2" with three sources, 5 is out of
// range and the second 2 a duplicate, which leaves [1]. A source line without numbers means all
// three, and NO_ANSWER outweighs any sources named with it.
for (const [reply, answer] of [
  ['## 答案\n**十天**。\n\n\n\n见第二章。\nSOURCES: 2, 5, 2', { text: '答案\n十天。\n\n见第二章。', used: [1] }],
  ['Ten days.\n**Sources：**', { text: 'Ten days.', used: [0, 1, 2] }],
  ['Ten days.\nsources: 3、1', { text: 'Ten days.', used: [0, 2] }],
  ['no_answer。', { noAnswer: true, text: '', used: [] }],
  ['NO_ANSWER\nSOURCES: 1', { noAnswer: true, text: '', used: [] }],
  [' ', { noAnswer: true, text: '', used: [] }],
] as const) {
  test(`a reply is read: ${JSON.stringify(reply)}`, () =>
    assert.deepEqual(parseAnswer(reply, 3), { noAnswer: false, ...answer }));
}

test('a rewrite is read as far as it holds texts', () => {
  // The number, the empty text and the one of 41 characters are dropped. Ten keywords remain, of
  // which the first eight are kept.
  const keywords = [' 年假 ', 7, '', 'x'.repeat(41), ...'abcdefghi'];
  assert.deepEqual(parseRewrite(`Sure: ${JSON.stringify({ en: 'leave', zh: ' 年假 ', keywords })} Done.`), {
    queries: ['年假', 'leave'],
    keywords: ['年假', ...'abcdefg'],
  });
  // Braces in the wrong order and JSON that breaks off must give empty lists instead of throwing.
  for (const reply of ['', '}{', '{"zh": ']) assert.deepEqual(parseRewrite(reply), { queries: [], keywords: [] });
});

test('the conversation so far is told in short', () => {
  // Of seven entries the last six are told. An answer is cut after 300 characters, here 答, a blank
  // and 298 times x; an empty one is shown as refused.
  const entries = [...'1234567'].map((question) => ({
    question,
    answer: question === '7' ? '' : `答 \n ${'x'.repeat(400)}`,
  }));
  const history = formatHistory(entries);
  assert.match(history, /^用户：2\n助手：答 x{298}…\n\n用户：3\n/);
  assert.match(history, /\n\n用户：7\n助手：（已拒答）$/);
});

test('sample questions are about what the pages speak of', () => {
  const [chinese, english] = ['zh', 'en'].map((doc) => handbook.filter(({ docId }) => docId === doc));
  assert.deepEqual(suggestQuestions(chinese ?? []), [
    '什么是工资？',
    '什么是人力资源部？',
    '什么是报销？',
    '什么是试用期？',
  ]);
  // Photosynthesis stands on both pages, Isaac Newton on only one.
  const lesson = pagesOf('Photosynthesis feeds plants.', 'In Photosynthesis plants use light. Isaac Newton did not.');
  assert.deepEqual(suggestQuestions(lesson, 1), ['What is Photosynthesis?']);
  assert.deepEqual(suggestLatinQuestions(chinese ?? []), []);
  assert.equal(pickOutOfScopeQuestion(english ?? [], 'en'), "What is today's stock market price?");
  // These pages do speak of the stock market, so the question about it would be in scope and the
  // one about the weather is taken.
  assert.equal(pickOutOfScopeQuestion(pagesOf('今天的股市行情。'), 'zh'), '明天本地天气如何？');
  assert.deepEqual([suggestQuestions([]), suggestQuestions(pagesOf('。'))], [[], []]);
});

test('terms are whole, and neither rare nor everywhere', () => {
  // 甲醛 stands on three pages and the longer term on two, so lowering the last number from 4 to 2
  // drops only 甲醛. Fragments such as 检测仪 occur only within the longer term and aren't listed.
  const pages = pagesOf('甲醛检测仪', '甲醛检测仪，甲醛', '甲醛', '别的');
  assert.deepEqual(mineChineseTerms(pages, 2, 4), ['甲醛检测仪', '甲醛']);
  assert.deepEqual(mineChineseTerms(pages, 2, 2), ['甲醛检测仪']);
  assert.deepEqual(mineLatinTerms(pagesOf('The Red Cross. Red Cross', 'Red\nCross'), 2, 2), ['Red Cross']);
});

test('a page of 100 kB is no trouble', () => {
  // Each piece repeats something that the patterns look for, such as dots, blanks, brackets or
  // headings, because long runs of these are where a regular expression may backtrack without end.
  for (const piece of ['字', '。。', '. ', '.', 'a', ' ', '目录 ', 'Aa ', '年 ', '（', '**', 'SOURCES:']) {
    const text = piece.repeat(100_000 / piece.length);
    // CPU time, in microseconds, is measured instead of the clock, so waiting for a busy machine
    // doesn't count towards the five seconds.
    const start = process.cpuUsage();
    const pages = pagesOf(cleanPageText(text), text);
    decide(pages, `年假 leave ${text.slice(0, 1000)}`);
    suggestQuestions(pages);
    parseAnswer(text, 3);
    assert.ok(process.cpuUsage(start).user < 5_000_000, JSON.stringify(piece));
  }
});
