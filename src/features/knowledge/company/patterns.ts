// Facts that are known by their look: codes, addresses of the net, phone numbers, names of companies.
// No pattern may look through a long text again and again: what repeats has an end, or begins only where nothing like it
// stands before.

import { trimCompanyName } from './companyName.ts';
import { CREDIT_CODE_FORM } from './creditCode.ts';
import { lineAround, type RuleFact } from './ruleFact.ts';
import { cleanValue, plausibleValue } from './values.ts';

interface Pattern {
  readonly field: string;
  readonly form: RegExp;
  readonly confidence: number;
  /** Leaves out what precedes the value; the end stays. */
  readonly trim?: (found: string) => string;
}

const ADDRESS_END = String.raw`\s<>"'，。）)`;
/** What runs on to the end of a web address; a sentence's own marks are no part of it. */
const ADDRESS_REST = `[^${ADDRESS_END}]*[^${ADDRESS_END}.,;:!?、；：！？]`;
const MOBILE = String.raw`(?:\+?86[- ]?)?1[3-9]\d{9}`;
const FIXED_LINE = String.raw`0\d{2,3}[- ]?\d{7,8}`;
const SERVICE_LINE = String.raw`400[- ]?\d{3}[- ]?\d{4}`;
const ENGLISH_FORM =
  /Co\.,? *Ltd\b\.?|Ltd\b\.?|Limited\b|LLC\b|L\.L\.C\.|Inc\.|Corporation\b|Corp\.|FZ-?LLC\b|FZE\b|Sdn\.? Bhd\b\.?|GmbH\b/
    .source;
const BARE_FORM_RE = /^(?:股份有限|有限责任|有限)公司$/;

const PATTERNS: readonly Pattern[] = [
  { field: 'uscc', confidence: 0.95, form: new RegExp(`(?<![\\dA-Z])${CREDIT_CODE_FORM}(?![\\dA-Z])`, 'g') },
  { field: 'email', confidence: 0.7, form: /(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g },
  {
    field: 'website',
    confidence: 0.6,
    form: new RegExp(String.raw`https?:\/\/${ADDRESS_REST}|\bwww\.[\w-]+\.${ADDRESS_REST}`, 'gi'),
  },
  {
    field: 'phone',
    confidence: 0.55,
    form: new RegExp(String.raw`(?<!\d)(?:${MOBILE}|${FIXED_LINE}|${SERVICE_LINE})(?!\d)`, 'g'),
  },
  {
    field: 'company_name',
    confidence: 0.5,
    // Two names in a row are joined by a word that is no part of the second.
    form: /(?!(?<=公司)[和与及或])[\u4E00-\u9FA5（）()A-Za-z\d·]{2,40}?(?:股份有限公司|有限责任公司|有限公司)/g,
    trim: (found) => trimCompanyName(found).replace(BARE_FORM_RE, ''),
  },
  {
    field: 'english_name',
    confidence: 0.5,
    form: new RegExp(String.raw`\b[A-Z][A-Za-z\d&.,' -]{2,60}?\b(?:${ENGLISH_FORM})`, 'g'),
    trim: trimEnglishName,
  },
];

export const patternFacts = (text: string): readonly RuleFact[] =>
  PATTERNS.flatMap(({ field, form, confidence, trim = (found) => found }) =>
    Array.from(text.matchAll(form), ({ 0: found, index }) => {
      const kept = trim(found);
      const offset = index + found.length - kept.length;
      return { field, value: cleanValue(field, kept), offset, evidence: lineAround(text, offset), confidence };
    }).filter(({ value }) => plausibleValue(field, value)),
  );

/** Names are written with capitals: of "The seller is Acme Trading Limited" only the end is one. */
function trimEnglishName(found: string): string {
  return found.replace(/^.*(?<![\w'-])(?!(?:of|and|for|de|al|el|bin)\b)[a-z]+,? +(?=[A-Z\d])/, '');
}
