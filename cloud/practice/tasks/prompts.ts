// The practice model on the panel of the prompt studio: it fills the sections that are still empty with what fits every
// request, and asks one question.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';
import { phrasesFor } from '../phrases.ts';

/**
 * Reads the person's request, the draft and the answers so far out of a prompt, then replies with
 * stock texts in the language of the request. `readDraft` does the reading for both replies:
 * `roleReply` only suggests a constraint, while `hostReply` returns the sections with the gaps
 * filled. The texts in `polish` also serve the members of a group.
 */
interface Polish {
  readonly advice: string;
  readonly constraints: string;
  readonly deliverables: string;
  readonly acceptance: string;
  readonly question: string;
  readonly summary: string;
}

export const polish: Readonly<Record<string, Polish>> = {
  en: {
    advice: 'Say how long it may be.',
    constraints: 'At most one page, in plain words. Facts only from what you were given.',
    deliverables: 'One finished text that can be sent as it is.',
    acceptance: 'Every point of the request is covered, and nothing is made up.',
    question: 'Who is going to read it?',
    summary: 'The practice model has filled in the empty sections.',
  },
  zh: {
    advice: '写明篇幅。',
    constraints: '不超过一页，用平常的话。只用已经给出的事实。',
    deliverables: '一份可以直接发出去的成稿。',
    acceptance: '要求的每一点都写到，没有编造的内容。',
    question: '这是写给谁看的？',
    summary: '练习模型补上了空着的部分。',
  },
  ar: {
    advice: 'اذكر الطول المطلوب.',
    constraints: 'صفحة واحدة على الأكثر وبكلمات بسيطة. الحقائق مما أُعطي فقط.',
    deliverables: 'نص جاهز يمكن إرساله كما هو.',
    acceptance: 'كل نقطة في الطلب مغطاة ولا شيء مختلق.',
    question: 'من سيقرأه؟',
    summary: 'أكمل نموذج التدريب الأقسام الفارغة.',
  },
  vi: {
    advice: 'Nêu rõ độ dài.',
    constraints: 'Tối đa một trang, lời lẽ đơn giản. Chỉ dùng dữ kiện đã cho.',
    deliverables: 'Một văn bản hoàn chỉnh có thể gửi ngay.',
    acceptance: 'Mọi ý trong yêu cầu đều có, không bịa thêm.',
    question: 'Ai sẽ đọc văn bản này?',
    summary: 'Mô hình luyện tập đã điền các phần còn trống.',
  },
  ms: {
    advice: 'Nyatakan panjangnya.',
    constraints: 'Paling banyak satu halaman, dengan bahasa mudah. Fakta hanya daripada yang diberi.',
    deliverables: 'Satu teks siap yang boleh terus dihantar.',
    acceptance: 'Setiap perkara dalam permintaan ada, dan tiada yang direka.',
    question: 'Siapa yang akan membacanya?',
    summary: 'Model latihan telah mengisi bahagian yang kosong.',
  },
};

function readDraft(prompt: string) {
  const request = /【用户原话】\n([\s\S]*?)\n\n【/.exec(prompt)?.[1] ?? '';
  // The draft begins at `[goal]`, so a section placed before it would be lost. It ends before a
  // blank line followed by `【`, or else at the end of the prompt.
  const draft = /\[goal\][\s\S]*?(?=\n\n【|$)/.exec(prompt)?.[0] ?? '';
  // The lookahead splits in front of each head without consuming it, so every piece still starts
  // with its own `[name]`. A line of the text that itself begins with a lower-case word in
  // brackets would start a new section.
  const sections = draft.split(/^(?=\[[a-z]+\])/m).map((section) => {
    const [head = '', ...lines] = section.trimEnd().split('\n');
    const text = lines.join('\n');
    // The mark for an empty section becomes an empty string, because `hostReply` finds the gaps by
    // testing whether a section is falsy.
    return [/^\[([a-z]+)\]/.exec(head)?.[1] ?? '', text === '（空）' ? '' : text] as const;
  });
  const answers = Array.from(prompt.matchAll(/^A: (.+)$/gm), ([, answer = '']) => answer);
  return { texts: polish[phrasesFor(request).language] as Polish, sections: Object.fromEntries(sections), answers };
}

/**
 * The suggestion is the same whatever the draft holds; only its language depends on the prompt.
 */
export function roleReply(request: ModelRequest): string {
  const { advice } = readDraft(lastText(request)).texts;
  return JSON.stringify({ suggestions: [{ section: 'constraints', text: advice }], revised: {}, questions: [] });
}

export function hostReply(request: ModelRequest): string {
  const { texts: polish, sections, answers } = readDraft(lastText(request));
  const { constraints, deliverables, acceptance, summary, question } = polish;
  // These keys must be the section names of the draft. The person's answers become the background,
  // one per line; the goal isn't among them, so an empty goal stays empty.
  const filled = Object.entries({ constraints, deliverables, acceptance, background: answers.join('\n') });
  const empty = Object.fromEntries(filled.filter(([key]) => !sections[key]));
  // The question is asked only while there is no answer yet and the constraints are empty. As this
  // very reply fills the constraints, a next round that brings them back in the draft asks nothing
  // more.
  const questions = answers.length > 0 || sections.constraints ? [] : [question];
  // `empty` comes second in the spread, but holds only keys whose section was empty or absent, so
  // nothing that was written is replaced. With constraints "One page" and no deliverables, the
  // first stays and the second gets the stock text.
  return JSON.stringify({ sections: { ...sections, ...empty }, summary, changes: [], questions });
}
