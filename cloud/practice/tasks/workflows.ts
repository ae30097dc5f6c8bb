// The practice model plans every request alike, and well enough to try it: two employees prepare it side by side, one writes,
// one checks. What was asked for stands in each step, so additions are in the finished workflow too.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';
import { type Phrases, phrasesFor } from '../phrases.ts';
import { demandsIn } from './requirements.ts';

/**
 * The goal ends in a colon because what was asked for is put right behind it.
 */
type StepWords = readonly [name: string, goal: string, deliverable: string];

/**
 * `result` becomes the description of the whole workflow. The other entries are wordings of single
 * steps, and `more` serves supplementReply alone.
 */
interface PlanWords {
  readonly result: string;
  readonly facts: StepWords;
  readonly outline: StepWords;
  readonly draft: StepWords;
  readonly check: StepWords;
  /** Does what no other step sees to. */
  readonly more: StepWords;
}

/**
 * The key type demands an entry for each language that Phrases knows, so a language added there
 * does not compile until its plan stands here.
 */
const words: Readonly<Record<Phrases['language'], PlanWords>> = {
  en: {
    result: 'A finished text, checked against the request.',
    facts: ['Gather the facts', 'Gather reliable facts for this, each with its source:', 'Facts with sources'],
    outline: ['Plan the structure', 'Decide who will read it, what they need to know, and in which order:', 'Outline'],
    draft: ['Write the draft', 'Write it, using the facts and the outline:', 'Full draft'],
    check: ['Check and finish', 'Compare the draft with every point of the request and correct it:', 'Final version'],
    more: ['See to what is missing', 'Do what no other step does yet:', 'Addition'],
  },
  zh: {
    result: '一份对照要求核对过的成稿。',
    facts: ['收集资料', '为下面的要求收集可靠的资料，每条都注明出处：', '带出处的资料清单'],
    outline: ['拟定提纲', '想清楚给谁看、他们要知道什么、按什么顺序讲：', '提纲'],
    draft: ['写出初稿', '根据资料和提纲写出全文：', '完整初稿'],
    check: ['核对定稿', '逐条对照要求检查初稿并改好：', '定稿'],
    more: ['补上缺的部分', '完成其他步骤还没有做的事：', '补充内容'],
  },
  ar: {
    result: 'نص جاهز تمت مراجعته وفق الطلب.',
    facts: ['جمع المعلومات', 'اجمع معلومات موثوقة لهذا الطلب مع ذكر مصدر كل منها:', 'معلومات مع مصادرها'],
    outline: ['وضع المخطط', 'حدّد من سيقرأه وما الذي يحتاج إلى معرفته وبأي ترتيب:', 'مخطط'],
    draft: ['كتابة المسودة', 'اكتب النص اعتمادًا على المعلومات والمخطط:', 'مسودة كاملة'],
    check: ['المراجعة النهائية', 'قارن المسودة بكل نقطة في الطلب وصحّحها:', 'النسخة النهائية'],
    more: ['إكمال الناقص', 'أنجز ما لم تنجزه الخطوات الأخرى بعد:', 'إضافة'],
  },
  vi: {
    result: 'Một văn bản hoàn chỉnh, đã đối chiếu với yêu cầu.',
    facts: ['Thu thập tư liệu', 'Thu thập tư liệu đáng tin cho yêu cầu này, ghi rõ nguồn:', 'Tư liệu có nguồn'],
    outline: ['Lập dàn ý', 'Xác định ai sẽ đọc, họ cần biết gì và theo thứ tự nào:', 'Dàn ý'],
    draft: ['Viết bản nháp', 'Viết toàn bộ dựa trên tư liệu và dàn ý:', 'Bản nháp đầy đủ'],
    check: ['Kiểm tra và hoàn thiện', 'Đối chiếu bản nháp với từng ý của yêu cầu và sửa lại:', 'Bản cuối'],
    more: ['Bổ sung phần còn thiếu', 'Làm những việc chưa bước nào làm:', 'Phần bổ sung'],
  },
  ms: {
    result: 'Teks siap yang sudah disemak dengan permintaan.',
    facts: [
      'Kumpul maklumat',
      'Kumpul maklumat yang boleh dipercayai untuk ini, dengan sumbernya:',
      'Maklumat bersumber',
    ],
    outline: ['Rangka kandungan', 'Tentukan siapa pembacanya, apa yang perlu diketahui dan susunannya:', 'Rangka'],
    draft: ['Tulis draf', 'Tulis keseluruhannya berdasarkan maklumat dan rangka:', 'Draf penuh'],
    check: ['Semak dan siapkan', 'Bandingkan draf dengan setiap perkara dalam permintaan dan betulkan:', 'Versi akhir'],
    more: ['Lengkapkan yang kurang', 'Buat perkara yang belum dibuat oleh langkah lain:', 'Tambahan'],
  },
};

/**
 * Counted in UTF-16 units, as `length` and `slice` do. The ellipsis comes on top, so a shortened
 * title can have 49.
 */
const TITLE_CHARS = 48;

/** Ids of those that the prompt lists behind its last heading. */
const employeesIn = (prompt: string): readonly string[] => {
  // Without that heading lastIndexOf gives -1 and only the last character is searched, which
  // yields no ids.
  const list = prompt.slice(prompt.lastIndexOf('(id | name'));
  // An id starts its line and has " | " behind it. The heading itself is passed over because it
  // begins with a bracket.
  return Array.from(list.matchAll(/^([^\s(]\S*) \| /gm), ([, id = '']) => id);
};

/** Ends with a whole word, where there are blanks between words. */
function titleOf(sentence: string): string {
  if (sentence.length <= TITLE_CHARS) return sentence;
  const short = sentence.slice(0, TITLE_CHARS);
  // The greedy match goes back to the last blank that has at least 20 characters before it.
  // "Please write a report about the history of tea in China" is cut at 48 within "in" and becomes
  // "Please write a report about the history of tea…". Without such a blank, as in Chinese, the
  // hard cut stays.
  return `${/^.{20,}(?=\s)/s.exec(short)?.[0] ?? short}…`;
}

/**
 * The request alone decides the language, not the prompt around it. The reply is JSON text whose
 * nodes name their successors by id.
 */
export function workflowReply(request: ModelRequest): string {
  const prompt = lastText(request);
  const asked = /<request>\n([\s\S]*?)\n<\/request>/.exec(prompt)?.[1]?.trim() ?? '';
  const { result, facts, outline, draft, check } = words[phrasesFor(asked).language];
  const employees = employeesIn(prompt);
  // A prompt that states no limit gets one employee for all steps.
  const quota = Number(/At most (\d+)/.exec(prompt)?.[1] ?? 1);
  // Places go round among the employees allowed. With a limit of 2 and three employees, places 0,
  // 1, 2, 0 go to the first, second, first and first. The lower bound of 1 avoids a remainder by
  // zero; with no employees the result is undefined, and JSON.stringify leaves roleId out.
  const employeeAt = (place: number) => employees[place % Math.max(1, Math.min(quota, employees.length))];
  const step = (id: string, place: number, [name, goal, deliverable]: StepWords, next: readonly string[]) => ({
    ...{ id, type: 'llm_call', name, roleId: employeeAt(place) },
    ...{ goal: `${goal}\n\n${asked}`, deliverable, next },
  });
  const isSmall = prompt.includes('One step of work is enough');
  // Facts and outline both lead to the draft, which is where the two branches meet. The check has
  // place 0 again, so it goes to whoever gathered the facts.
  const steps = isSmall
    ? [step('work', 0, [asked, '', ''], ['end'])]
    : [
        step('facts', 0, facts, ['draft']),
        step('outline', 1, outline, ['draft']),
        step('draft', 2, draft, ['check']),
        step('check', 0, check, ['end']),
      ];
  // The ids in `next` must be those of the steps above, so this choice has to follow the same
  // `isSmall`.
  const nodes = [
    { id: 'start', type: 'start', next: isSmall ? ['work'] : ['facts', 'outline'] },
    ...steps,
    { id: 'end', type: 'end', next: [] },
  ];
  // A Latin full stop ends the sentence only with a blank behind it, so "Fill notes.txt today"
  // stays whole.
  const [name = ''] = asked.split(/\n|[。！？]|[.!?] /, 1);
  const lines = nodes.map((node) => `  ${JSON.stringify(node)}`).join(',\n');
  // The outer object is put together by hand to give each node a line of its own; every inserted
  // value still passes through JSON.stringify, which escapes quotes and line breaks.
  return `{"name": ${JSON.stringify(titleOf(name))}, "description": ${JSON.stringify(result)}, "nodes": [\n${lines}\n]}`;
}

/** One step for all that is missing, at the end of the work. */
export function supplementReply(request: ModelRequest): string {
  const prompt = lastText(request);
  const demands = demandsIn(prompt);
  // The language follows the missing demands themselves, since the prompt around them may be in
  // another one.
  const asked = demands.map(({ text }) => text).join('\n');
  const [name, goal, deliverable] = words[phrasesFor(asked).language].more;
  const covers = demands.map(({ id }) => id);
  // `covers` carries the ids of all demands, so that this one step answers for each of them. It
  // always goes to the first employee listed.
  const step = { id: 'more', name, roleId: employeesIn(prompt)[0], goal: `${goal}\n${asked}`, deliverable, covers };
  return JSON.stringify({ nodes: [step] });
}
