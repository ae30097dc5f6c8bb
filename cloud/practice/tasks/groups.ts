// The practice model in a group of employees. As the project manager it lets everybody speak once, then tells who said what.

import { jsonIn, list, record, text } from '../../../src/base/loose.ts';
import { lastText, type ModelRequest } from '../../forms/modelForm.ts';
import { type Phrases, phrasesFor } from '../phrases.ts';
import { polish } from './prompts.ts';

/**
 * Plays both the members and the manager of a group, mostly by reading marks and JSON out of the
 * prompt. `speakerReply` picks who is next until all have spoken, and `summaryReply` then lists
 * what was said. `memberReply` goes by marks in the system prompt instead, and `questionReply`
 * decides whether a message answers an open question.
 */
interface GroupWords {
  /** In place of a view of its own. */
  readonly view: string;
  readonly said: string;
  readonly toDecide: string;
  readonly decide: string;
}

const words: Readonly<Record<Phrases['language'], GroupWords>> = {
  en: {
    view: "I've read the question. As a practice model I have no view of my own on it; a real model would give you one here.",
    said: 'Who said what',
    toDecide: 'For you to decide',
    decide: 'Add a real model under Settings → AI models to get real advice.',
  },
  zh: {
    view: '问题我看过了。我是练习模型，给不出自己的看法；换成真正的模型，这里就是我的意见。',
    said: '谁说了什么',
    toDecide: '待你定',
    decide: '要得到真正的建议，请到「设置 → AI 模型」填入模型密钥。',
  },
  ar: {
    view: 'قرأتُ السؤال. أنا نموذج تدريب ولا رأي لي فيه، أما النموذج الحقيقي فسيعطيك رأيه هنا.',
    said: 'من قال ماذا',
    toDecide: 'القرار لك',
    decide: 'للحصول على نصائح حقيقية، أضف مفتاح نموذج من الإعدادات ← نماذج الذكاء الاصطناعي.',
  },
  vi: {
    view: 'Tôi đã đọc câu hỏi. Là mô hình luyện tập, tôi không có ý kiến riêng; mô hình thật sẽ cho bạn ý kiến ở đây.',
    said: 'Ai đã nói gì',
    toDecide: 'Bạn quyết định',
    decide: 'Để có lời khuyên thật, hãy thêm khóa mô hình trong Cài đặt → Mô hình AI.',
  },
  ms: {
    view: 'Saya telah membaca soalan itu. Sebagai model latihan, saya tiada pandangan sendiri; model sebenar akan memberinya di sini.',
    said: 'Siapa berkata apa',
    toDecide: 'Untuk anda putuskan',
    decide: 'Untuk nasihat sebenar, tambah kunci model di Tetapan → Model AI.',
  },
};

/** What a member says to a question that it can't answer; nothing outside of groups. */
export function memberReply({ system }: ModelRequest, { language }: Phrases, question: string): string | undefined {
  // The discussion mark is tested first, so it wins if a system prompt holds both. Without either
  // mark the result is undefined rather than an empty text, so a caller can tell that this is no
  // group.
  if (system.includes('【硬性约束 · 群聊讨论】')) return words[language].view;
  if (!system.includes('【硬性约束 · 提示词工坊】')) return undefined;
  // `polish` is keyed by plain strings, so a language without an entry is possible here; the
  // advice and constraints are then empty instead of the call failing.
  const { advice = '', constraints = '' } = polish[language] ?? {};
  return `${advice}\n\n\`\`\`prompt\n${question}\n\n- ${constraints}\n\`\`\``;
}

export function speakerReply(request: ModelRequest): string {
  const members = list(record(jsonIn(lastText(request))).members).map(record);
  // Anything but a plain `true` counts as not having spoken, a missing flag too. With A marked
  // true and B unmarked, B is next; with everybody marked, or no members, the reply is `finish`.
  const next = members.find(({ hasSpoken }) => hasSpoken !== true);
  // `next: 'roleId'` is the literal word that says how to go on; the chosen member's id stands in
  // `roleId`.
  return JSON.stringify(next ? { next: 'roleId', roleId: next.id } : { next: 'finish' });
}

export function summaryReply(request: ModelRequest): string {
  // Only what follows the last mark is summed up; if the mark is absent, `split` returns the whole
  // text as its one part.
  const fresh = lastText(request).split('[新增 transcript 段]\n').at(-1) ?? '';
  const lines = [...fresh.matchAll(/^\[([^\]\n]+)\] (.+)$/gm)].map(([, speaker = '', said = '']) => ({
    speaker,
    said,
  }));
  // The language is taken from what the speakers said, without their names and without the text of
  // the prompt around them, which could tip the choice.
  const { said: heading, toDecide, decide } = words[phrasesFor(lines.map(({ said }) => said).join('\n')).language];
  const told = lines.map(({ speaker, said }) => `- ${speaker}: ${said.slice(0, 120)}`);
  return [`## ${heading}`, ...told, '', `## ${toDecide}`, `- ${decide}`].join('\n');
}

/** Whatever isn't a question itself answers the only one that is open. */
export function questionReply(request: ModelRequest): string {
  const { input, questions } = record(jsonIn(lastText(request)));
  const [question, ...others] = list(questions).map(record);
  // A message counts as an answer unless it ends in a Latin, Chinese or Arabic question mark. With
  // two or more open questions it can't be told which one is meant, so the id is null; with none
  // there is no id to give, and it is null as well.
  const isAnswer = others.length === 0 && !/[?？؟]\s*$/.test(text(input));
  return JSON.stringify({ answeredQuestionId: isAnswer ? (question?.id ?? null) : null });
}
