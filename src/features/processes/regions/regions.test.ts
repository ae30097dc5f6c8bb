/*
 * Checks how rules of regions are chosen, filled into texts, watched for their end and shown to
 * readers. The shared sample rules have several versions of one VAT rate for different countries,
 * and each test picks among them by day and country. The dictionaries registered at the top are
 * shared by the whole module and must be there before a clause is translated.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerDictionary } from '../../../base/texts/translate.ts';
import { purchase, rules } from '../testing/purchase.ts';
import { processApplies } from './applicability.ts';
import { localizeClause } from './clauses.ts';
import { issuerDisplay, regionRuleDisplay, regulationDisplay } from './display.ts';
import { expiredRuleRefs, expiringRules, fillRuleRefs, type RegionRule, resolveRule } from './rules.ts';

/**
 * Fixed, so that days in force and days left don't depend on when the tests run.
 */
const today = '2026-03-10';
registerDictionary('en-US', { '法规第 {p0} 条': 'Article {p0}' });
registerDictionary('vi', { '法规第 {p0} 条': 'Điều {p0}' });

test('of the versions in force the highest counts, by its number', () => {
  const versionFor = (jurisdiction: string, day = today) =>
    resolveRule(rules, 'vat.rate', { today: day, jurisdiction: [jurisdiction] })?.version;
  // As texts "9" would come after "10", so the versions must be compared as numbers. For SA
  // version 10 isn't in force yet in June 2020, and QA has no rule at all.
  assert.deepEqual(
    [versionFor('SA'), versionFor('SA', '2020-06-30'), versionFor('AE'), versionFor('QA')],
    ['10', '9', '11', undefined],
  );
});

test('a process applies in its countries and within its days', () => {
  const applies = (regions: string[], days = {}) => processApplies({ ...purchase, ...days }, { today, regions });
  assert.deepEqual([applies(['QA', 'SA']), applies(['QA']), applies([])], [true, false, false]);
  assert.equal(applies(['SA'], { effectiveTo: '2026-03-09' }), false);
  // Both ends belong to the time in force, so a process may start and end today.
  assert.equal(applies(['SA'], { effectiveFrom: today, effectiveTo: today }), true);
  // Without countries of its own, a process applies even to a company without regions.
  assert.equal(applies([], { jurisdiction: [] }), true);
});

test('a text keeps references to rules that there aren’t', () => {
  const { text, used, missing } = fillRuleRefs('[[rule:x]] [[rule:vat.rate]] [[rule:x]]', rules, { today });
  // The unknown rule stands in the text twice but is reported once. With no country given, the
  // highest version in force is taken, which is 11.
  assert.deepEqual([used, missing], [{ 'vat.rate': '11' }, ['x']]);
  assert.match(text, /^\[\[rule:x\]\] 5 %（.*v11） \[\[rule:x\]\]$/);
});

test('a text for several countries has the rule of each', () => {
  const { text } = fillRuleRefs('[[rule:vat.rate]]', rules, { today, jurisdiction: ['SA', 'AE', 'QA'] });
  // Each country's rule has its code in front. QA has no such rule and is left out of the text.
  assert.match(text, /^SA: 15 %（.*v10）；AE: 5 %（.*v11）$/);
});

test('tells which rules end soon, unless the next version is there', () => {
  const ending = (id: string, effectiveTo: string, jurisdiction = 'SA', effectiveFrom = '2020-01-01') =>
    ({ ...rules[0], id, effectiveTo, jurisdiction, effectiveFrom }) as RegionRule;
  // "later" ends in 31 days, too far off to be told. "followed" has a next version that starts the
  // day after it ends. The next version of "unlike" is for another country and doesn't count, and
  // "nonsense" has no day that could be read.
  const all = [
    ending('today', today),
    ending('gone', '2026-03-07'),
    ending('later', '2026-04-10'),
    ending('followed', '2026-03-31'),
    ending('followed', '2030-03-31', 'SA', '2026-04-01'),
    ending('unlike', '2026-03-31'),
    ending('unlike', '2030-03-31', 'AE', '2026-04-01'),
    ending('nonsense', 'soon'),
  ];
  const found = expiringRules(all, { today }).map(({ rule, daysLeft, expired }) => [rule.id, daysLeft, expired]);
  // The most urgent comes first. A rule still holds on its last day: 0 days left is not expired,
  // while 7 March is 3 days past on 10 March.
  assert.deepEqual(found, [
    ['gone', -3, true],
    ['today', 0, false],
    ['unlike', 21, false],
  ]);
  assert.deepEqual(expiredRuleRefs({ ruleRefs: ['gone', 'today'], jurisdiction: ['SA'] }, all, today), ['gone']);
});

// Chinese readers get the clause as written, only trimmed. A mix of digits and Chinese numerals
// gives no number, so it stays as it is, like a clause that is no article.
for (const [clause, locale, shown] of [
  ['第十二条', 'en-US', 'Article 12'],
  [' 第 12 条', 'zh-CN', '第 12 条'],
  ['article 7', 'vi', 'Điều 7'],
  ['Article 7', 'zh-CN', 'Article 7'],
  ['第1百条', 'en-US', '第1百条'],
  ['Annex B', 'en-US', 'Annex B'],
] as const) {
  test(`shows the clause "${clause}" in ${locale}`, () => assert.equal(localizeClause(clause, locale), shown));
}

test('shows a rule in the language of the reader', () => {
  const [rule] = rules;
  assert.ok(rule);
  // An original in Arabic and a title in Vietnamese, so that each reader below takes another way
  // to the title.
  const source = { ...rule.source, originalText: 'نظام', translations: { vi: 'Luật' } };
  const shown = (locale: string) =>
    regionRuleDisplay({ ...rule, source, translations: { vi: { label: 'VAT' } } }, locale);
  // Only the label has a translation, so the value is the rule's own. The original keeps issuer
  // and clause untranslated.
  assert.deepEqual(shown('vi'), {
    label: 'VAT',
    value: '5 %',
    source: `${issuerDisplay('ZATCA', 'vi')} · Luật · Điều 12`,
    sourceOriginal: 'ZATCA · نظام\nVAT Law · 第十二条',
  });
  // Arabic is the regulation's own language, so its original text takes the place of the title.
  assert.match(shown('ar').source, / · نظام · /);
  assert.equal(issuerDisplay(' ZATCA '), '沙特天课、税务和海关总局');
  // No dictionary here has French, so the name comes back as given and not as the Chinese key.
  assert.equal(issuerDisplay('ZATCA', 'fr'), 'ZATCA');
});

test('shows no translation to those who read the original', () => {
  // The Arabic entry is there to show that it is passed over for a reader of Arabic.
  const regulation = { issuer: 'ZATCA', title: 'VAT', language: 'ar', translations: { ar: 'x', 'en-US': 'VAT Law' } };
  assert.equal(regulationDisplay(regulation, 'ar').translation, undefined);
  assert.equal(regulationDisplay(regulation, 'en-US').translation, 'VAT Law');
});
