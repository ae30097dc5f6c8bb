// Tells by its letters whether a text is written in a language of the interface, or has to be translated into it. What is
// the same in every language (code, links, paths) doesn't count.

import { mapOsLocale, SUPPORTED_LOCALES } from '../../../base/texts/uiLocale.ts';
import { protectVerbatim, withoutPlaceholders } from './verbatim.ts';

export type TranslationLanguage = 'zh' | 'en' | 'ar' | 'vi' | 'ms';

/** A Chinese character says as much as several Latin letters. */
const ZH_SHARE = 0.2;
const MIN_LETTERS = 3;
const ARABIC_SHARE = 0.3;
const FOREIGN_ARABIC_SHARE = 0.2;

const vietnameseLetter =
  /[ăđơưĂĐƠƯạảấầẩẫậắằẳẵặẹẻẽếềểễệỉịĩọỏốồổỗộớờởỡợụủũứừửữựỳỵỷỹẠẢẤẦẨẪẬẮẰẲẴẶẸẺẼẾỀỂỄỆỈỊĨỌỎỐỒỔỖỘỚỜỞỠỢỤỦŨỨỪỬỮỰỲỴỶỸ]/;
/** Words that neither Malay nor Vietnamese has. */
const englishWord = new RegExp(
  `(?<!\\p{L})(?:${[
    'the|and|of|to|is|are|was|were|be|been|it|its|this|that|these|those|with|for|from|in|on|at|by|as|or|if|not|no|an',
    'you|your|we|our|they|their|he|she|his|her|can|could|will|would|should|must|may|has|have|had|do|does|did|done|all|any',
    'what|which|who|when|where|how|why|there|here|then|than|but|so|into|about|after|before|between|each|new|more|most|some',
    'create|write|read|make|add|update|check|review|find|get|set|use|run|open|save|send|show|list|search|delete|remove',
    'report|file|files|task|tasks|user|users|page|table|summary|draft|plan|step|result|results|test|tests|error|done|hello',
  ].join('|')})(?!\\p{L})`,
  'giu',
);
const malayWord =
  /(?<!\p{L})(?:dan|yang|untuk|di|ini|itu|dengan|adalah|ialah|ke|dari|daripada|pada|tidak|tiada|anda|saya|kami|kita|akan|boleh|telah|sudah|dalam|atau|oleh|sila|semua|setiap|lebih|juga|perlu|fail|laporan|baharu|satu)(?!\p{L})/giu;

/** Nothing for a locale that the interface doesn't have. */
export const langOfLocale = (locale: unknown): TranslationLanguage | undefined =>
  SUPPORTED_LOCALES.some((one) => one === locale)
    ? (mapOsLocale(locale).split('-', 1)[0] as TranslationLanguage)
    : undefined;

function lettersOf(text: string) {
  const count = (letter: RegExp) => text.match(letter)?.length ?? 0;
  const [han, arabic, latin] = [/\p{Script=Han}/gu, /\p{Script=Arabic}/gu, /\p{Script=Latin}/gu].map(count) as [
    number,
    number,
    number,
  ];
  const letters = han + arabic + latin;
  return { letters, arabic, isChinese: han > 0 && han >= ZH_SHARE * letters };
}

export function needsTranslation(text: string, language: TranslationLanguage): boolean {
  const prose = withoutPlaceholders(protectVerbatim(text).text);
  const { letters, arabic, isChinese } = lettersOf(prose);
  if (letters < MIN_LETTERS) return false;
  const isForeign = isChinese || arabic > FOREIGN_ARABIC_SHARE * letters;
  switch (language) {
    case 'zh':
      return !isChinese;
    case 'ar':
      return arabic < ARABIC_SHARE * letters;
    case 'en':
      return isForeign;
    case 'vi':
      return isForeign || (!vietnameseLetter.test(prose) && looksEnglish(prose));
    case 'ms':
      return isForeign || looksEnglish(prose);
  }
}

/** Whether a model's answer is in the language that it was asked for. */
export function inTargetLanguage(text: string, language: TranslationLanguage): boolean {
  const { letters, arabic, isChinese } = lettersOf(text);
  if (letters === 0) return false;
  if (language === 'zh') return isChinese;
  if (language === 'ar') return arabic >= ARABIC_SHARE * letters;
  return !isChinese && arabic <= FOREIGN_ARABIC_SHARE * letters;
}

function looksEnglish(prose: string): boolean {
  const english = prose.match(englishWord)?.length ?? 0;
  return english > (prose.match(malayWord)?.length ?? 0);
}
