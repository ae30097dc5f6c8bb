// The practice model at work in a step of a workflow: it says what it is and leaves a text of the right shape, so that people
// see how employees hand work on. A file that was asked for is written by the last one before the summary.

import { type Phrases, phrasesFor } from '../phrases.ts';
import { OWN_WORDS, type Wish } from '../wishes.ts';

export interface BriefedStep {
  readonly name: string;
  readonly goal: string;
  /** Only the project manager's summary follows. */
  readonly isLast: boolean;
}

const RULE = /^═{20,}$/m;
const HEADING = /^(?:【[^】]+】|\[[^\]]+\])$/;
/** What people add while the run goes on stands behind this line. */
const ADDITIONS = /^———$/m;
/** A blank line and two sentences stand behind the goal. */
const LINES_BEHIND = 3;

/** Reads the briefing with which steps begin, whatever its language. */
export function briefedStep(message: string): BriefedStep | undefined {
  const [, briefing = ''] = /^═{5,} .+ ═{5,}\n([\s\S]*)/m.exec(message) ?? [];
  const [body = '', end] = briefing.split(RULE, 2);
  if (end === undefined) return undefined;
  const [asked = ''] = body.split(ADDITIONS, 1);
  const lines = asked === body ? body.trimEnd().split('\n').slice(0, -LINES_BEHIND) : asked.trimEnd().split('\n');
  const employed = lines.flatMap((line) => {
    const [, mark, name] = /^ {2}([✓▶○]) \d+\. (.*) \[[^\]]+\]/.exec(line) ?? [];
    return mark && name ? [{ mark, name }] : [];
  });
  const current = employed.findIndex(({ mark }) => mark === '▶');
  return {
    name: employed[current]?.name ?? '',
    goal: lines.slice(lines.findLastIndex((line) => HEADING.test(line)) + 1).join('\n'),
    isLast: current === Math.max(0, employed.length - 2),
  };
}

/** A file that was asked for is written once. It holds the result unless somebody said what to write. */
export const wishesOfStep = (step: BriefedStep, asked: readonly Wish[]): readonly Wish[] =>
  asked.flatMap((wish) => {
    if (wish.tool !== 'write_file') return wish;
    const { content } = wish.input;
    const result = `${resultOfStep(step)}\n`;
    return step.isLast
      ? { ...wish, input: { ...wish.input, content: content === `${OWN_WORDS}\n` ? result : content } }
      : [];
  });

export const resultOfStep = ({ name, goal }: BriefedStep): string =>
  `# ${name}\n\n${results[phrasesFor(goal).language]}`;

const results: Readonly<Record<Phrases['language'], string>> = {
  en: `This step was done by the built-in practice model. It shows how employees hand their work on; a real model fills in the contents.

## Main points
- Purpose: answer every point of the request, in the order in which it was made.
- Readers: people who see the matter for the first time.
- Form: the conclusion first, then what it rests on, then what comes next.

## Result
The structure stands, and the next reader can go on from here. For real contents, add your own model key under Settings → AI models, then run this again.`,
  zh: `这一步由内置的练习模型完成：它演示几位员工怎样一步步交接工作，真正的内容要由真正的模型来写。

## 要点
- 目的：按提出的先后，逐条回应要求，一条也不漏掉。
- 读者：第一次接触这件事的人，不需要任何背景就能看懂。
- 写法：先说结论，再写依据，最后写接下来要做什么，每一部分都不超过半页。

## 结果
结构已经排好，后面的人可以直接从这里接着做。想得到真正的内容，请到「设置 → AI 模型」填入你自己的模型密钥，然后重新运行一次。到时每一步都会换成真正的资料、提纲和正文，交接的方式和现在看到的一样。`,
  ar: `أنجز هذه الخطوة نموذج التدريب المدمج، وهو يوضح كيف يسلّم الموظفون العمل بعضهم لبعض، أما المحتوى الحقيقي فيكتبه نموذج حقيقي.

## النقاط الرئيسية
- الغرض: الإجابة عن كل نقطة في الطلب بالترتيب الذي وردت به.
- القراء: من يطّلعون على الموضوع لأول مرة.
- الشكل: الخلاصة أولًا، ثم ما تستند إليه، ثم ما يأتي بعدها.

## النتيجة
البنية جاهزة ويمكن المتابعة من هنا. للحصول على محتوى حقيقي أضف مفتاح نموذجك في الإعدادات ← نماذج الذكاء الاصطناعي ثم شغّل المهمة من جديد.`,
  vi: `Bước này do mô hình luyện tập có sẵn thực hiện. Nó cho thấy các nhân viên bàn giao công việc ra sao; nội dung thật do mô hình thật viết.

## Ý chính
- Mục đích: đáp ứng từng ý của yêu cầu, theo đúng thứ tự.
- Người đọc: những người lần đầu tiếp cận việc này.
- Cách viết: kết luận trước, rồi căn cứ, rồi việc cần làm tiếp theo.

## Kết quả
Cấu trúc đã sẵn sàng, người tiếp theo có thể làm tiếp từ đây. Để có nội dung thật, hãy thêm khóa mô hình của bạn trong Cài đặt → Mô hình AI rồi chạy lại.`,
  ms: `Langkah ini dibuat oleh model latihan terbina dalam. Ia menunjukkan cara pekerja menyerahkan kerja; kandungan sebenar ditulis oleh model sebenar.

## Perkara utama
- Tujuan: menjawab setiap perkara dalam permintaan, mengikut susunannya.
- Pembaca: mereka yang melihat perkara ini buat kali pertama.
- Bentuk: kesimpulan dahulu, kemudian asasnya, kemudian apa yang seterusnya.

## Hasil
Strukturnya sudah siap dan orang seterusnya boleh menyambung dari sini. Untuk kandungan sebenar, tambah kunci model anda di Tetapan → Model AI, kemudian jalankan semula.`,
};
