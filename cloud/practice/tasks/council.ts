// The practice model in a council. Its prompts have no tag; they are known by their first sentence.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';
import { type Phrases, phrasesFor } from '../phrases.ts';

/**
 * Recognises the prompts of a council by fixed English sentences and replies in the language of
 * the question inside them. `councilReply` tries the patterns in turn on the last text of the
 * request and returns undefined if none fits, which tells its caller that this was no council
 * prompt. `practiceAnswer` tests nothing and gives a member's answer to whatever it gets.
 */
interface CouncilWords {
  readonly answer: (model: string) => string;
  readonly summary: string;
}

const words: Readonly<Record<Phrases['language'], CouncilWords>> = {
  en: {
    answer: (model) => `This is how ${model} would answer. It is a practice model, so this is no real advice.`,
    summary: 'The practice models agree: for a real answer, ask real models.',
  },
  zh: {
    answer: (model) => `这是 ${model} 的回答。它是练习模型，给不出真正的建议。`,
    summary: '几位练习模型意见一致：要真正的答案，请换成真正的模型。',
  },
  ar: {
    answer: (model) => `هكذا سيجيب ${model}. إنه نموذج تدريب، فهذه ليست نصيحة حقيقية.`,
    summary: 'تتفق نماذج التدريب: للحصول على إجابة حقيقية، اسأل نماذج حقيقية.',
  },
  vi: {
    answer: (model) => `Đây là câu trả lời của ${model}. Đó là mô hình luyện tập nên đây không phải lời khuyên thật.`,
    summary: 'Các mô hình luyện tập đều đồng ý: muốn có câu trả lời thật, hãy hỏi mô hình thật.',
  },
  ms: {
    answer: (model) => `Beginilah ${model} akan menjawab. Ia model latihan, jadi ini bukan nasihat sebenar.`,
    summary: 'Model latihan bersetuju: untuk jawapan sebenar, tanya model sebenar.',
  },
};

/**
 * The question may run over several lines and ends at the first blank line that is followed by
 * "Provide your individual". If the wording of the prompt changes, this no longer matches.
 */
const answering =
  /^You are a council member evaluating the following request:\n\n([\s\S]*?)\n\nProvide your individual/;
const ranking = /^You are evaluating different responses to the following question:/;
/**
 * Takes only the first line of the original question, as `.` stops at a line break; that line
 * alone then decides the language.
 */
const concluding = /^You are the Chairman of an LLM Zedeved\.[\s\S]*?\nOriginal Question: (.*)/;

export function councilReply(request: ModelRequest): string | undefined {
  const prompt = lastText(request);
  const [, question] = answering.exec(prompt) ?? [];
  if (question !== undefined) return words[phrasesFor(question).language].answer(request.model);
  // The ranking is copied from the prompt itself: the first "FINAL RANKING:" with numbered single
  // capitals directly below it, such as "1. B" and "2. A". An earlier mention of the heading
  // without such lines is passed over.
  if (ranking.test(prompt))
    return `All are equally short.\n\n${/FINAL RANKING:\n(?:\d+\. [A-Z]\n)+/.exec(prompt)?.[0]}`;
  const [, concluded] = concluding.exec(prompt) ?? [];
  return concluded === undefined ? undefined : words[phrasesFor(concluded).language].summary;
}

/** Of one among several models that advise another one. */
export function practiceAnswer(request: ModelRequest): string {
  return words[phrasesFor(lastText(request)).language].answer(request.model);
}
