// What the practice model says, in the language in which it was asked.

export interface Phrases {
  /** Before a tool call. */
  calling(tool: string): string;
  returned(tool: string, output: string): string;
  returnedNothing(tool: string): string;
  /** To everything that it can't do, which is nearly everything. */
  honest(question: string): string;
}

const english: Phrases = {
  calling: (tool) => `Sure, I'll use \`${tool}\` for that.`,
  returned: (tool, output) => `\`${tool}\` answered:\n\n${output}`,
  returnedNothing: (tool) => `\`${tool}\` is done and had nothing to report.`,
  honest: (question) =>
    `You wrote: “${question}”\n\nI'm the built-in practice model, not a real AI model, so I can't give you a real answer. ` +
    'What I can do is show how an AI employee works. Try one of these:\n\n' +
    '- Write a file hello.txt with the text “Hello!”\n- Run `git --version`\n- List the files in this folder\n\n' +
    'For real answers, add your own model key under Settings → AI models.',
};

const chinese: Phrases = {
  calling: (tool) => `好的，我用 \`${tool}\` 来做。`,
  returned: (tool, output) => `\`${tool}\` 返回的结果：\n\n${output}`,
  returnedNothing: (tool) => `\`${tool}\` 已完成，没有返回内容。`,
  honest: (question) =>
    `你说的是：“${question}”\n\n我是内置的练习模型，不是真正的 AI 模型，没法真正回答你。不过我可以演示 AI 员工怎样干活，试试：\n\n` +
    '- 写一个文件 hello.txt，内容是“你好！”\n- 运行 `git --version`\n- 列出当前文件夹里的文件\n\n' +
    '想得到真正的回答，请到「设置 → AI 模型」填入你自己的模型密钥。',
};

const arabic: Phrases = {
  calling: (tool) => `حسنًا، سأستخدم \`${tool}\` لذلك.`,
  returned: (tool, output) => `نتيجة \`${tool}\`:\n\n${output}`,
  returnedNothing: (tool) => `انتهى \`${tool}\` دون أي مخرجات.`,
  honest: (question) =>
    `كتبتَ: «${question}»\n\nأنا نموذج التدريب المدمج ولست نموذج ذكاء اصطناعي حقيقيًا، لذلك لا أستطيع أن أعطيك إجابة حقيقية. ` +
    'لكن يمكنني أن أريك كيف يعمل الموظف الذكي. جرّب مثلًا:\n\n' +
    '- اكتب ملف hello.txt بمحتوى «مرحبًا!»\n- شغّل `git --version`\n- اعرض الملفات في هذا المجلد\n\n' +
    'للحصول على إجابات حقيقية، أضف مفتاح نموذجك من الإعدادات ← نماذج الذكاء الاصطناعي.',
};

const vietnamese: Phrases = {
  calling: (tool) => `Được, tôi sẽ dùng \`${tool}\` để làm việc này.`,
  returned: (tool, output) => `Kết quả của \`${tool}\`:\n\n${output}`,
  returnedNothing: (tool) => `\`${tool}\` đã xong và không trả về nội dung nào.`,
  honest: (question) =>
    `Bạn viết: “${question}”\n\nTôi là mô hình luyện tập có sẵn, không phải mô hình AI thật, nên không thể trả lời bạn thực sự. ` +
    'Nhưng tôi có thể cho bạn thấy nhân viên AI làm việc thế nào. Hãy thử:\n\n' +
    '- Tạo tệp hello.txt với nội dung “Xin chào!”\n- Chạy `git --version`\n- Liệt kê các tệp trong thư mục này\n\n' +
    'Để có câu trả lời thật, hãy thêm khóa mô hình của bạn trong Cài đặt → Mô hình AI.',
};

const malay: Phrases = {
  calling: (tool) => `Baik, saya akan guna \`${tool}\` untuk itu.`,
  returned: (tool, output) => `Hasil \`${tool}\`:\n\n${output}`,
  returnedNothing: (tool) => `\`${tool}\` sudah selesai tanpa sebarang output.`,
  honest: (question) =>
    `Anda menulis: “${question}”\n\nSaya model latihan terbina dalam, bukan model AI sebenar, jadi saya tidak dapat memberi jawapan sebenar. ` +
    'Namun saya boleh tunjukkan cara pekerja AI bekerja. Cuba:\n\n' +
    '- Tulis fail hello.txt dengan kandungan “Helo!”\n- Jalankan `git --version`\n- Senaraikan fail dalam folder ini\n\n' +
    'Untuk jawapan sebenar, tambah kunci model anda sendiri di Tetapan → Model AI.',
};

/** The first that matches; English otherwise. */
const signs: readonly (readonly [RegExp, Phrases])[] = [
  [/\p{Script=Han}/u, chinese],
  [/\p{Script=Arabic}/u, arabic],
  [/[ăđơưạảấầẩẫậắằẳẵặẹẻẽếềểễệỉịọỏốồổỗộớờởỡợụủứừửữựỳỵỷỹ]/iu, vietnamese],
  [
    /\b(?:saya|awak|anda|apa|apakah|tolong|sila|fail|buat|tulis|baca|jalankan|senaraikan|boleh|dengan|dalam|yang|terima kasih|selamat|hai)\b/i,
    malay,
  ],
];

export const phrasesFor = (question: string): Phrases => signs.find(([sign]) => sign.test(question))?.[1] ?? english;
