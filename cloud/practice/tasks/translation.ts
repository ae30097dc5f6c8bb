// The practice model knows no languages. In place of a translation it says so in the language that was asked for, with
// every placeholder of the text.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

const words: Readonly<Record<string, string>> = {
  English: 'Practice translation, not a real one',
  'Simplified Chinese': '这是练习用的译文，不是真正的翻译',
  'Modern Standard Arabic': 'هذه ترجمة تجريبية وليست ترجمة حقيقية',
  Vietnamese: 'Đây là bản dịch luyện tập, không phải bản dịch thật',
  'Malay (Bahasa Melayu)': 'Ini terjemahan latihan, bukan terjemahan sebenar',
};

/** Such prompts are known by their first sentence. */
const message = /^You translate chat messages into (.+?) for a desktop app/;
const several = /^You translate short texts from a desktop app \(.*?\) into (.+?)\. /;

export function translationReply(request: ModelRequest): string | undefined {
  const prompt = lastText(request);
  const { system } = request;
  const language = message.exec(system)?.[1];
  if (language) return inPlaceOf(prompt, language);
  const languageOfAll = several.exec(system)?.[1];
  if (!languageOfAll) return undefined;
  return JSON.stringify((JSON.parse(prompt) as string[]).map((text) => inPlaceOf(text, languageOfAll)));
}

const inPlaceOf = (text: string, language: string): string =>
  [words[language] ?? words.English, ...(text.match(/⟦\d+⟧/g) ?? [])].join(' ');
