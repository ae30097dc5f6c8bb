// What speech models write is cleaned of their marks and stray blanks. Where several listened, the one that knows the
// language has the word.

const CHINESE = /[\u3400-\u9fff]/g;
const BLANKS_AMONG_CHINESE = /(?<=[\u3400-\u9fff])\s+(?=[\u3400-\u9fff])/g;
const LATIN_WORD = /[a-z]+/g;
const ARABIC_LETTER = /[\u0600-\u06ff]/g;
const UNKNOWN = /<unk>/gi;

/** Less Arabic than this is noise in the ear of a model that knows nothing else. */
const FEWEST_ARABIC_LETTERS = 3;
const ARABIC_SHARE = 0.6;
const FEWEST_LATIN_WORDS = 2;

const countOf = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;
const withSingleBlanks = (text: string) => text.replace(/\s+/g, ' ').trim();

function tidied(text: string): string {
  const lowered = text.replace(/[A-Z]+/g, (capitals) => capitals.toLowerCase());
  return withSingleBlanks(lowered.replace(BLANKS_AMONG_CHINESE, ''));
}

export interface FinalText {
  readonly text: string;
  readonly language?: 'zh' | 'en';
}

/** The text of the final pass: tags such as "<|zh|>" say how something was spoken. */
export function cleanFinalText(raw: string | undefined): FinalText {
  const text = tidied((raw ?? '').replace(/<\|[^|]*\|>/g, ' '));
  const [characters, words] = [countOf(text, CHINESE), countOf(text, LATIN_WORD)];
  if (characters > 0 && characters >= words) return { text, language: 'zh' };
  return words > 0 ? { text, language: 'en' } : { text };
}

export interface StreamingText {
  readonly text: string;
  readonly model: 'dolphin-ar' | 'zipformer-bilingual' | 'zipformer-ctc-zh';
}

/** `heard` has a text for each model that listened, even an empty one; the language may be empty, too. */
export function pickStreamingText(heard: ReadonlyMap<string, string>, language: string): StreamingText | undefined {
  const written = <Model extends StreamingText['model']>(id: string, model: Model, clean = tidied) => {
    const raw = heard.get(id);
    return raw === undefined ? undefined : { text: clean(raw.replace(UNKNOWN, ' ')), model };
  };
  const arabic = written('asr-stream-ar', 'dolphin-ar', withSingleBlanks);
  const bilingual = written('asr-stream-zh-en', 'zipformer-bilingual');
  const chinese = written('asr-stream-zh', 'zipformer-ctc-zh');

  const wanted = language.slice(0, 2).toLowerCase();
  if (wanted === 'ar') return arabic;
  if (wanted === 'en') return bilingual;
  if (wanted !== '' && wanted !== 'zh') return undefined;
  if (wanted === '') {
    if (arabic && isArabic(arabic.text, heard.get('asr-stream-ar') ?? '')) return arabic;
    if (bilingual && isEnglish(bilingual.text)) return bilingual;
  }
  return chinese ?? bilingual;
}

function isArabic(text: string, raw: string): boolean {
  const letters = countOf(text, ARABIC_LETTER);
  const spoken = raw.replace(/[\s\p{P}]/gu, '').length;
  return letters >= FEWEST_ARABIC_LETTERS && letters >= ARABIC_SHARE * spoken;
}

function isEnglish(text: string): boolean {
  const words = countOf(text, LATIN_WORD);
  return words >= FEWEST_LATIN_WORDS && words >= countOf(text, CHINESE);
}
