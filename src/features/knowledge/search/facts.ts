// Which of the company's facts a text speaks of.

import { literally } from '../../../base/literally.ts';
import { keywordHitRatio } from '../../../base/textAnalysis/keywords.ts';
import { FIELDS } from '../company/fields.ts';
import { type Fact, MEMO } from '../graphs/facts.ts';
import { rankFacts, trustIn } from '../graphs/trust.ts';
import { queryTerms } from './search.ts';

/**
 * The cut comes after fields and memos are joined, so memos are the first to fall away.
 */
const MOST_MATCHES = 20;
const MOST_INSERTABLE = 80;
const SHORTEST_NAME = 2;
/** A shorter one is part of too many words, and many mean something else as well. */
const SHORTEST_LATIN_NAME = 5;
const MEMO_MATCH = 0.5;

/** What somebody wants to know who asks for the company itself. */
const ABOUT_US = [
  ...['company_name', 'company_short_name', 'brand', 'address', 'phone', 'email', 'website', 'main_business', 'intro'],
  'slogan',
];
/**
 * In the first pattern 们 may be missing, so 我公司 counts as well as 我们的公司. The Arabic one ends with
 * a lookahead because \b knows only ASCII letters and would not see where an Arabic word ends.
 */
const selves = [
  /(?:我们?|咱们?|本|敝|自己)的?(?:公司|企业|单位|集团|品牌|工厂|机构)|我司|我方|公司(?:介绍|简介|信息|资料|抬头)/,
  /\b(?:our|my|this) (?:own )?(?:company|business|firm|organi[sz]ation|brand)\b|\bwho (?:we are|are we)\b/i,
  /\b(?:syarikat|perniagaan) (?:kami|kita|saya|ini)\b/i,
  /(?:شركت|مؤسست)(?:نا|ي)(?!\p{L})/u,
  /công ty (?:(?:của )?(?:chúng (?:tôi|ta)|mình|tôi)|này)/i,
];
/**
 * Lookarounds instead of \b let a digit or underscore touch the word: "logo_2" counts, "logotype"
 * doesn't.
 */
const logos = [
  /(?<![a-z])logos?(?![a-z])/i,
  /徽标|(?:公司|企业|品牌)的?(?:标志|标识|图标)/,
  /شعار(?:نا| الشركة| شركتنا)/,
];

const mentionsSelf = (text: string): boolean => selves.some((words) => words.test(text));
export const mentionsLogo = (text: string): boolean => logos.some((words) => words.test(text));

/**
 * Built once, when the module loads. Latin names must stand as whole words, so "brand" isn't found
 * in "brandy", and those under five letters are left out altogether. Names in other scripts are
 * found anywhere in the text, as these often have no spaces between words.
 */
const finders = FIELDS.map(({ key, synonyms }) => {
  const latin = synonyms.filter((name) => /^[a-z0-9 .-]+$/.test(name));
  const whole = latin.filter((name) => name.length >= SHORTEST_LATIN_NAME).map(literally);
  const others = synonyms.filter((name) => !latin.includes(name) && name.length >= SHORTEST_NAME);
  // Without names the alternation would be empty and match at any word boundary, so such a field
  // gets no pattern.
  const words = whole.length > 0 ? new RegExp(`\\b(?:${whole.join('|')})\\b`) : undefined;
  return { key, isIn: (text: string) => words?.test(text) || others.some((name) => text.includes(name)) };
});

/** In the catalogue's order. */
export function mentionedFields(text: string): readonly string[] {
  const searched = text.toLowerCase();
  return finders.filter(({ isIn }) => isIn(searched)).map(({ key }) => key);
}

/**
 * Gives the best value of each field that is meant, then the memos. The set keeps a field that is
 * both named and part of ABOUT_US from appearing twice.
 */
export function matchFacts(facts: readonly Fact[], text: string): readonly Fact[] {
  const fields = new Set([...mentionedFields(text), ...(mentionsSelf(text) ? ABOUT_US : [])]);
  const { best } = trustIn(facts);
  const searched = text.toLowerCase();
  const terms = queryTerms(text);
  // A memo is meant when the text holds its label, or when label and value together reach half of
  // the text's keywords. The least length matters: an empty label is contained in any text.
  const isMeant = ({ field, label = '', value }: Fact) =>
    field === MEMO &&
    ((label.length >= SHORTEST_NAME && searched.includes(label.toLowerCase())) ||
      keywordHitRatio(terms, `${label} ${value}`) >= MEMO_MATCH);
  return [...[...fields].flatMap((field) => best.get(field) ?? []), ...facts.filter(isMeant)].slice(0, MOST_MATCHES);
}

const ORDER = new Map(FIELDS.map(({ key }, at) => [key, at]));
/**
 * Puts fields that the catalogue doesn't know behind the others, as long as it has at most 99 of
 * them.
 */
const LAST = 99;

/** What can be put into a text: one value of each field, in the catalogue's order, then memos. */
export function insertableFacts(facts: readonly Fact[]): readonly Fact[] {
  const isMemo = ({ field }: Fact) => field === MEMO;
  const placeOf = ({ field }: Fact) => ORDER.get(field) ?? LAST;
  // The later sort is stable, so facts with the same place keep the order of this ranking.
  const ofFields = rankFacts([...trustIn(facts).best.values()], facts);
  return [
    ...ofFields.toSorted((one, other) => placeOf(one) - placeOf(other)),
    ...rankFacts(facts.filter(isMemo), facts),
  ].slice(0, MOST_INSERTABLE);
}
