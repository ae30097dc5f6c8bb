/*
 * Checks how texts are cut into words, sentences and chunks, and how they become vectors and
 * keywords. Each stage is tested on its own with small inputs in Chinese, English, Malay and
 * Arabic, most of them in tables that yield one test a row. The closeness tests join embedding and
 * cosine, and the last test puts long, monotonous texts through chunking, embedding and keywords
 * together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../testing/workedTime.ts';
import { chunkText, sentenceSpans } from './chunks.ts';
import { cosine, localEmbed } from './embedding.ts';
import { extractKeywords, keywordHitRatio } from './keywords.ts';
import { contentTokens, plainWords, tokenize } from './words.ts';

// These rows need a Node with `Intl.Segmenter`: without it, `tokenize` falls back to `plainWords`,
// which would return the first text as a single word.
for (const [what, text, words] of [
  ['names stay whole, stop words stand alone', '我们的税号和开户行', ['我们', '的', '税号', '和', '开户行']],
  ['versions and short forms stay whole', "Don't use V1.2", ["don't", 'use', 'v1.2']],
  ['marks and blanks are no words', ' ，\n… ', []],
] as const) {
  test(`words: ${what}`, () => assert.deepEqual(tokenize(text), words));
}

test('words without language data: runs of one script', () => {
  // The lone "é" belongs to none of the scripts in the pattern and is dropped, while "-" and "."
  // hold "ab-12.3x" together.
  assert.deepEqual(plainWords('合同编号AB-12.3x é العقد'), ['合同编号', 'ab-12.3x', 'العقد']);
});

test('content words leave out how something is asked, in any language', () => {
  const questions = [
    '请问你们的退货政策是什么？',
    'What is the refund policy?',
    'Apakah polisi pulangan?',
    'ما هي سياسة الإرجاع؟',
  ];
  assert.deepEqual(questions.map(contentTokens), [
    ['退货', '政策'],
    ['refund', 'policy'],
    ['polisi', 'pulangan'],
    ['سياسة', 'الإرجاع'],
  ]);
});

test('sentences cover the whole text', () => {
  const text = '\n甲。乙！！\n\nOne. Two; 三三三三三三三三三三三';
  const spans = sentenceSpans(text, 10);
  const sentences = spans.map(({ start, end }) => text.slice(start, end));
  // Joined, the spans give the text back, line breaks included. The full stop in "One. Two;" ends
  // no sentence here, and the last run is cut at the limit: a blank and nine characters make 10,
  // two are left over.
  assert.deepEqual(sentences, ['\n', '甲。', '乙！！', '\n\n', 'One. Two;', ' 三三三三三三三三三', '三三']);
});

/**
 * Each sentence is exactly `length` long, its full stop included, so the expected offsets are
 * multiples of it.
 */
const sentences = (count: number, length: number) => `${'字'.repeat(length - 1)}。`.repeat(count);
// Without options a chunk holds up to 600. With sentences of 50, the second chunk starts at 550,
// repeating one sentence; with sentences of 100 nothing is repeated. In the fifth row a repeated
// sentence of 10 and the next one of 600 would make 610, so the chunk starts at 80 without it.
for (const [what, text, options, covered] of [
  ['blank text', ' \n ', {}, []],
  ['one long sentence', 'x'.repeat(1500), {}, ['0-600', '600-1200', '1200-1500']],
  ['sentences too long to repeat', sentences(10, 100), {}, ['0-600', '600-1000']],
  ['short sentences, of which one is repeated', sentences(24, 50), {}, ['0-600', '550-1150', '1100-1200']],
  ['nothing new fits behind a repetition', `${sentences(8, 10)}${sentences(1, 600)}`, {}, ['0-80', '80-680']],
  ['options out of range', sentences(4, 50), { size: 50, overlap: -1 }, ['0-100', '100-200']],
] as const) {
  test(`chunks: ${what}`, () => {
    const chunks = chunkText(text, options);
    assert.deepEqual(
      chunks.map(({ start, end }) => `${start}-${end}`),
      covered,
    );
  });
}

const papers = [
  '付款方式：合同签订后七日内支付百分之三十预付款，验收合格后付清余款。',
  '员工每年享有十天带薪年假，请假须提前三天在系统中申请。',
  'The warranty covers defects in material and workmanship for 24 months after delivery.',
  'Invoices are payable within 30 days; late payments bear interest of 1% per month.',
  'Bayaran hendaklah dibuat dalam tempoh tiga puluh hari selepas invois diterima.',
  'يستحق الموظف إجازة سنوية مدفوعة الأجر مدتها ثلاثون يوما.',
];
// The number is the index in `papers` of the text that answers the question, so the order of
// `papers` matters.
for (const [question, answer] of [
  ['合同的付款条件是什么？', 0],
  ['年假有几天？', 1],
  ['How long is the guarantee for defective materials?', 2],
  ['What happens if we pay an invoice late?', 3],
  ['Bilakah invois perlu dibayar?', 4],
  ['كم يوم إجازة للموظفين؟', 5],
] as const) {
  test(`the vector of "${question}" lies closest to its answer`, () => {
    // The ranking has to hold for the shorter vectors too, where more features must share a place.
    for (const dim of [512, 256]) {
      const asked = localEmbed(question, dim);
      const closeness = papers.map((paper) => cosine(localEmbed(paper, dim), asked));
      assert.equal(closeness.indexOf(Math.max(...closeness)), answer);
    }
  });
}

test('an empty text has a vector of zeros, which is close to nothing', () => {
  const empty = localEmbed('');
  assert.ok(empty.every((value) => value === 0));
  assert.equal(cosine(empty, localEmbed('合同')), 0);
  // The same text, but vectors of different lengths: they count as unrelated.
  assert.equal(cosine(localEmbed('合同', 256), localEmbed('合同')), 0);
});

test('keywords are those that occur often, and seldom elsewhere', () => {
  const text = '发票金额、发票日期和公司名称。公司的发票由公司开具。公司';
  // "公司" occurs four times and "发票" three times, so frequency alone puts "公司" first.
  assert.equal(extractKeywords(text, 1)[0]?.term, '公司');
  // Now "公司" is in 99 of 100 documents and "发票" is not listed in any, which outweighs the one
  // occurrence more.
  const elsewhere = { totalDocs: 100, docFreq: new Map([['公司', 99]]) };
  assert.equal(extractKeywords(text, 1, elsewhere)[0]?.term, '发票');
});

test('the hit ratio weighs longer terms more', () => {
  // Terms weigh as much as they are long: 2 for the one found, out of 2 + 4.
  assert.equal(keywordHitRatio(['合同', '付款条件'], '本合同'), 2 / 6);
  assert.equal(keywordHitRatio(['pdf'], 'A PDF file'), 1);
  assert.equal(keywordHitRatio([], 'x'), 0);
});

test('100 kB of anything are read at once', () => {
  for (const piece of ['。', '\n', '字', 'a', ' ', "a'", '张。 ', 'العقد ']) {
    // `repeat` drops the fraction, so pieces whose length doesn't divide 100,000 give a slightly
    // shorter text.
    const text = piece.repeat(100_000 / piece.length);
    const start = workedTime();
    chunkText(text);
    localEmbed(text);
    extractKeywords(text);
    // One limit for all three calls together. The piece is quoted as JSON so that a line break or
    // blank can be seen in the failure message.
    assert.ok(workedTime() - start < 5000, JSON.stringify(piece));
  }
});
