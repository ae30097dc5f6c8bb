/*
 * Checks word-based recall on the bundled skills' own metadata and on small made-up skills. The
 * shipped lines are parsed, turned into docs and indexed once; the requests in several languages
 * then search that shared index, and a best hit counts only from PICK_MIN_SCORE on. The other
 * tests cover ranking and penalty, the small-talk filter and the lenient reading of metadata
 * lines.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { docFromFrontmatter, docFromMeta, normalizeMetaRow, parseMetaJsonl } from './metadata.ts';
import { isRoutableQuery, PICK_MIN_SCORE, recallSkills } from './recall.ts';
import { buildIndexInSteps } from './searchIndex.ts';

const shipped = readFileSync(
  join(import.meta.dirname, '../../../../resources/bundled-skills/.routing/meta.jsonl'),
  'utf8',
);
/**
 * Kept as a promise that each request test awaits, so the index is built once for all of them.
 */
const shippedIndex = buildIndexInSteps(parseMetaJsonl(shipped).map(docFromMeta));

for (const [request, skill] of [
  ['帮我写一下这周的周报', 'weekly-report'],
  ['这份合同能签吗？帮我看看风险', 'contract-risks'],
  ['客户说我们发货太慢很生气，怎么回复', 'complaint-reply'],
  ['审核一下这些报销', 'expense-review'],
  ['Compare these three quotations and tell me which supplier to take', 'offer-comparison'],
  ['viết giúp tôi báo cáo tuần này', 'weekly-report'],
  ['اكتب لي التقرير الأسبوعي', 'weekly-report'],
  ['tolong bersihkan fail excel ini', 'spreadsheet-cleanup'],
  ['写一首关于春天的诗', undefined],
  ['帮我订一个会议室', undefined],
  ['翻译这段话成英文', undefined],
  ['fix the bug in my typescript code', undefined],
  ['Write a cover letter for my job application', undefined],
] as const) {
  test(`"${request}" calls for ${skill ?? 'no skill'}`, async () => {
    const [best] = recallSkills(await shippedIndex, request);
    // A best hit below the threshold counts as no skill, so the rows with undefined allow weak
    // hits as long as none would be recommended.
    assert.equal(best && best.score >= PICK_MIN_SCORE ? best.doc.name : undefined, skill);
  });
}

test('a skill that says it is not for this falls behind, and equals stand by their keys', async () => {
  // Without triggers there is no bonus, so score / base shows the penalty alone.
  const doc = { ...docFromFrontmatter({ name: 'x', description: 'Draws charts from sales tables' }), triggers: [] };
  // The three share one text and so one base. They go in as c, a, b: that b comes out before c
  // shows that the key breaks the tie, not the input order.
  const [c, a, b] = ['c', 'a', 'b'].map((key) => ({ ...doc, key, notFor: key === 'a' ? ['sales charts'] : [] }));
  const hits = recallSkills(await buildIndexInSteps([c, a, b].filter((one) => one !== undefined)), 'Draw sales charts');
  assert.deepEqual(
    hits.map(({ doc: { key }, penalized, score, base }) => [key, penalized, score / base]),
    [
      ['b', false, 1],
      ['c', false, 1],
      ['a', true, 0.3],
    ],
  );
});

for (const [query, isRoutable] of [
  ['你好啊', false],
  ['Thank you!', false],
  ['好的，继续吧', false],
  ['？！', false],
  ['继续写合同', true],
  ['hi, write a report', true],
] as const) {
  test(`"${query}" ${isRoutable ? 'may call for' : 'calls for no'} skill`, () => {
    assert.equal(isRoutableQuery(query), isRoutable);
  });
}

test('lines about skills are read leniently, and those that say nothing are left out', () => {
  const lines = [
    '\ufeff{"name":"a","path":"office\\\\a/SKILL.md","triggers":"one","contentHash":"sha256:12"}',
    '{"name":"a again","path":"/office/a/","summary":"later"}',
    '{broken',
    '[]',
    '{"name":"nothing to find it by","inputs":["pdf"]}',
    '{"name":"b","path":"../b","tags":["Foo","foo",7," bar "],"contentHash":"a b","consequence":"odd"}',
  ];
  // Two of six lines remain. The broken one and the array are no rows, inputs alone don't describe
  // a skill, and the second office/a yields to the first. A path that climbs out of the library
  // costs b its path but not its row.
  const rows = [...parseMetaJsonl(lines.join('\r\n'))];
  assert.deepEqual(
    rows.map(({ name, path, triggers, tags, contentHash, consequence }) => [
      ...[name, path, triggers, tags],
      ...[contentHash, consequence],
    ]),
    [
      ['a', 'office/a', ['one'], [], 'sha256:12', undefined],
      ['b', undefined, [], ['Foo', 'bar'], '', undefined],
    ],
  );
  const many = Array.from({ length: 30 }, (_, at) => `request ${at}`);
  assert.equal(normalizeMetaRow({ name: 'a', triggers: many })?.triggers.length, 20);
});
