// What the practice model says, in the language in which it was asked. `{it}` is what a step is about: a file, a command.

interface StepWords {
  /**
   * A whole sentence with its own stop, because it is the entire text beside the call. The one for
   * afterwards has none, since outcome adds a colon or a stop.
   */
  readonly before: string;
  /** What it has brought may follow behind a colon. */
  readonly after: string;
}

/**
 * A new language needs all of these and an entry in signs, without which phrasesFor never chooses
 * it.
 */
export interface Phrases {
  readonly language: 'en' | 'zh' | 'ar' | 'vi' | 'ms';
  /** By tool. */
  readonly steps: Readonly<Record<string, StepWords>>;
  /**
   * This and the stop bring their own blank where the language wants one, since outcome puts the
   * parts together without any.
   */
  readonly colon: string;
  readonly stop: string;
  /** Behind "I've searched for it." */
  readonly nothing: string;
  /** What a step has brought is long. */
  readonly seeAbove: string;
  /**
   * No stop at the end: the colon and the first line of the error follow.
   */
  readonly failed: string;
  /**
   * Stands alone as a whole sentence, without the error that led to it.
   */
  readonly refused: string;
  /** The mode of the conversation allows none of what was asked for. */
  readonly withheld: string;
  /** It lacks a connector. */
  needs(connector: string): string;
  /**
   * Goes out together with each call on the way into the connector, so it may be said several
   * times in one chat.
   */
  looksInto(connector: string): string;
  /** Above what documents say to the question. */
  readonly known: string;
  /** To everything that it can't do, which is nearly everything. */
  honest(question: string): string;
}

/**
 * Also serves every question that shows no sign of another language. The keys of the steps must be
 * the tools' exact names; a tool without an entry is told by its bare subject. The heading for
 * documents ends with a line break and the model joins with another, which leaves a blank line
 * below it.
 */
const english: Phrases = {
  language: 'en',
  steps: {
    write_file: { before: "I'll write {it}.", after: '{it} is written' },
    edit_file: { before: "I'll change {it}.", after: '{it} is changed' },
    read_file: { before: "I'll read {it}.", after: "I've read {it}" },
    list_directory: { before: "I'll look into the folder.", after: "I've looked into the folder" },
    search_files: { before: "I'll search for {it}.", after: "I've searched for {it}" },
    terminal: { before: "I'll run {it}.", after: '{it} has run' },
  },
  colon: ': ',
  stop: '. ',
  nothing: 'Nothing there.',
  seeAbove: 'Open the step above to see what came out.',
  failed: "That didn't work",
  refused: 'All right, I left that out.',
  withheld: 'I may only look at things at the moment. To let me do this, choose “Ask when needed” below your message.',
  // The model puts the marker with the connector's id behind this, so the sentence only has to
  // name it for the person.
  needs: (name) => `I need “${name}” for this.`,
  looksInto: (name) => `I'll look into “${name}”.`,
  known: 'Your documents say:\n',
  // The question arrives trimmed and cut to 200 characters. The three suggestions match the steps
  // for write_file, terminal and list_directory, and the blank line before them is needed for
  // Markdown to show a list in any case.
  honest: (question) =>
    `You wrote: “${question}”\n\nI'm the built-in practice model, not a real AI model, so I can't give you a real answer. ` +
    'What I can do is show how an AI employee works. Try one of these:\n\n' +
    '- Write a file hello.txt with the text “Hello!”\n- Run `git --version`\n- List the files in this folder\n\n' +
    'For real answers, add your own model key under Settings → AI models.',
};

/**
 * The colon and stop are full-width and carry no blank. A terminal result “ok” for `ls` reads
 * “`ls` 运行完了：`ok`。”, and the model takes out the blank that joining several such sentences would
 * leave.
 */
const chinese: Phrases = {
  language: 'zh',
  steps: {
    write_file: { before: '我来写 {it}。', after: '{it} 写好了' },
    edit_file: { before: '我来修改 {it}。', after: '{it} 改好了' },
    read_file: { before: '我来读 {it}。', after: '{it} 读完了' },
    list_directory: { before: '我看一下文件夹。', after: '文件夹看过了' },
    search_files: { before: '我来找 {it}。', after: '{it} 找过了' },
    terminal: { before: '我来运行 {it}。', after: '{it} 运行完了' },
  },
  colon: '：',
  stop: '。',
  nothing: '什么也没有。',
  seeAbove: '展开上面的步骤可以看到结果。',
  failed: '没有成功',
  refused: '好的，这一步不做了。',
  withheld: '我现在只能看，不能动手。想让我来做，请在输入框下方选择「需要时问我」。',
  needs: (name) => `这件事要用到「${name}」。`,
  looksInto: (name) => `我去「${name}」里看看。`,
  known: '资料里是这样写的：\n',
  // The file name and the command stay as in English, while the text to write is translated and
  // set in quotes.
  honest: (question) =>
    `你说的是：“${question}”\n\n我是内置的练习模型，不是真正的 AI 模型，没法真正回答你。不过我可以演示 AI 员工怎样干活，试试：\n\n` +
    '- 写一个文件 hello.txt，内容是“你好！”\n- 运行 `git --version`\n- 列出当前文件夹里的文件\n\n' +
    '想得到真正的回答，请到「设置 → AI 模型」填入你自己的模型密钥。',
};

/**
 * The strings are stored in reading order, so an editor that mixes directions may show {it} or a
 * stop in an odd place though the characters are in the right sequence.
 */
const arabic: Phrases = {
  language: 'ar',
  steps: {
    write_file: { before: 'سأكتب {it}.', after: 'تمت كتابة {it}' },
    edit_file: { before: 'سأعدّل {it}.', after: 'تم تعديل {it}' },
    read_file: { before: 'سأقرأ {it}.', after: 'قرأتُ {it}' },
    list_directory: { before: 'سألقي نظرة على المجلد.', after: 'اطّلعتُ على المجلد' },
    search_files: { before: 'سأبحث عن {it}.', after: 'بحثتُ عن {it}' },
    terminal: { before: 'سأشغّل {it}.', after: 'تم تشغيل {it}' },
  },
  colon: ': ',
  stop: '. ',
  nothing: 'لا يوجد شيء.',
  seeAbove: 'افتح الخطوة أعلاه لترى النتيجة.',
  failed: 'لم ينجح ذلك',
  refused: 'حسنًا، لن أنفّذ هذه الخطوة.',
  withheld: 'لا يُسمح لي حاليًا إلا بالاطّلاع. لأتمكن من تنفيذ ذلك، اختر «اسألني عند الحاجة» أسفل رسالتك.',
  needs: (name) => `أحتاج إلى «${name}» لهذا.`,
  looksInto: (name) => `سأبحث في «${name}».`,
  known: 'هذا ما تقوله مستنداتك:\n',
  // The arrow between the settings points left, because the path is read from right to left and
  // arrows aren't mirrored by the text direction.
  honest: (question) =>
    `كتبتَ: «${question}»\n\nأنا نموذج التدريب المدمج ولست نموذج ذكاء اصطناعي حقيقيًا، لذلك لا أستطيع أن أعطيك إجابة حقيقية. ` +
    'لكن يمكنني أن أريك كيف يعمل الموظف الذكي. جرّب مثلًا:\n\n' +
    '- اكتب ملف hello.txt بمحتوى «مرحبًا!»\n- شغّل `git --version`\n- اعرض الملفات في هذا المجلد\n\n' +
    'للحصول على إجابات حقيقية، أضف مفتاح نموذجك من الإعدادات ← نماذج الذكاء الاصطناعي.',
};

/**
 * The sentences for afterwards end with {it} where they name a subject, so the result follows it
 * directly: “Đã đọc xong `a.txt`: `ok`.”
 */
const vietnamese: Phrases = {
  language: 'vi',
  steps: {
    write_file: { before: 'Tôi sẽ viết {it}.', after: 'Đã viết xong {it}' },
    edit_file: { before: 'Tôi sẽ sửa {it}.', after: 'Đã sửa xong {it}' },
    read_file: { before: 'Tôi sẽ đọc {it}.', after: 'Đã đọc xong {it}' },
    list_directory: { before: 'Tôi sẽ xem thư mục.', after: 'Đã xem thư mục' },
    search_files: { before: 'Tôi sẽ tìm {it}.', after: 'Đã tìm {it}' },
    terminal: { before: 'Tôi sẽ chạy {it}.', after: 'Đã chạy xong {it}' },
  },
  colon: ': ',
  stop: '. ',
  nothing: 'Không có gì.',
  seeAbove: 'Mở bước ở trên để xem kết quả.',
  failed: 'Không thành công',
  refused: 'Được, tôi sẽ bỏ qua bước này.',
  withheld: 'Hiện tôi chỉ được xem. Để tôi làm việc này, hãy chọn “Hỏi khi cần” bên dưới ô tin nhắn.',
  needs: (name) => `Việc này cần “${name}”.`,
  looksInto: (name) => `Tôi sẽ xem trong “${name}”.`,
  known: 'Tài liệu của bạn viết:\n',
  // Here, too, the list needs its line breaks inside the strings, as the pieces are joined with
  // nothing between them.
  honest: (question) =>
    `Bạn viết: “${question}”\n\nTôi là mô hình luyện tập có sẵn, không phải mô hình AI thật, nên không thể trả lời bạn thực sự. ` +
    'Nhưng tôi có thể cho bạn thấy nhân viên AI làm việc thế nào. Hãy thử:\n\n' +
    '- Tạo tệp hello.txt với nội dung “Xin chào!”\n- Chạy `git --version`\n- Liệt kê các tệp trong thư mục này\n\n' +
    'Để có câu trả lời thật, hãy thêm khóa mô hình của bạn trong Cài đặt → Mô hình AI.',
};

/**
 * These sentences use “saya”, which is also a sign of the language, but signs are looked for in
 * the question only, never in a reply.
 */
const malay: Phrases = {
  language: 'ms',
  steps: {
    write_file: { before: 'Saya akan tulis {it}.', after: '{it} sudah ditulis' },
    edit_file: { before: 'Saya akan ubah {it}.', after: '{it} sudah diubah' },
    read_file: { before: 'Saya akan baca {it}.', after: '{it} sudah dibaca' },
    list_directory: { before: 'Saya akan lihat folder itu.', after: 'Folder sudah dilihat' },
    search_files: { before: 'Saya akan cari {it}.', after: '{it} sudah dicari' },
    terminal: { before: 'Saya akan jalankan {it}.', after: '{it} sudah dijalankan' },
  },
  colon: ': ',
  stop: '. ',
  nothing: 'Tiada apa-apa.',
  seeAbove: 'Buka langkah di atas untuk melihat hasilnya.',
  failed: 'Itu tidak berjaya',
  refused: 'Baik, langkah itu saya tinggalkan.',
  withheld:
    'Buat masa ini saya hanya boleh melihat. Untuk membenarkan saya membuatnya, pilih “Tanya jika perlu” di bawah mesej anda.',
  // Connector names are put in as they are, in curly quotes, so the sentence around them must not
  // depend on their form.
  needs: (name) => `Saya perlukan “${name}” untuk ini.`,
  looksInto: (name) => `Saya akan lihat dalam “${name}”.`,
  known: 'Dokumen anda menyatakan:\n',
  // The question is quoted in the person's own words; only the text around it is in this language.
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
  [/[ăđơưạảấầẩẫậắằẳẵặẹẻẽếềểễệỉịọỏốồổỗộớờởỡợụủứừửữựỳỵỷỹ]|(?<!\p{L})này(?!\p{L})/iu, vietnamese],
  [
    /\b(?:saya|awak|anda|apa|apakah|tolong|sila|buat|tulis|baca|cari|jalankan|senaraikan|boleh|dengan|dalam|yang|terima kasih|selamat)\b/i,
    malay,
  ],
];

/**
 * The order of signs decides for mixed text: one Chinese character is enough, even among
 * Vietnamese words. “Tolong baca hello.txt” gives Malay, while “café” stays English, since é isn't
 * among the Vietnamese signs. An empty question gives English as well. The patterns have no g
 * flag, so test keeps no position from one question to the next.
 */
export const phrasesFor = (question: string): Phrases => signs.find(([sign]) => sign.test(question))?.[1] ?? english;
