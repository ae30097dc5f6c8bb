// The words by which a sentence tells where it wants to go, in the five languages of the application. Chinese has no blanks
// and is found anywhere; in other languages whole words count. Texts come through `asWritten` first, and so do these words.

import { plainArabic } from '../../../../base/texts/plainArabic.ts';

const LETTER = String.raw`[\p{L}\p{M}\p{N}_]`;

export const asWritten = (input: string): string => plainArabic(input.normalize('NFC')).trim();

/** Whole words only. */
export const whole = (...words: readonly string[]): string => `(?<!${LETTER})(?:${words.join('|')})(?!${LETTER})`;
export const pattern = (...alternatives: readonly string[]): RegExp =>
  new RegExp(plainArabic(alternatives.join('|')), 'iu');

export const HAN = /[\u4e00-\u9fff]/;
/** What says nothing of the matter. */
export const EMPTY_MARKS = /[\s\p{P}\p{S}]+/gu;
const CLAUSE_BREAK = String.raw`[，,。.!！?？؟；;،؛\n]`;

/** Between what is to be done and what it is to be done with; the colon of "9:30" is none. */
export const INSTRUCTION_END = /：|\n|(?<!\d):|:(?!\d)/;

/** May stand before a request without changing it. */
const LEAD = [
  '请|麻烦你?|帮我|帮忙|给我|替我|我要|我想|你|您|直接|先|再|能不能|可以|可不可以|能否|那就?|现在',
  whole('please|pls|kindly|can you|could you|would you|help me|i want to|i want you to|i need to|i need you to'),
  whole("i'd like to|i would like to|just|now|then|let's|hey|hi|ok|okay"),
  whole(
    'من فضلك|رجاء|لو سمحت|هل يمكنك|ممكن|أريد أن|أريد|الآن',
    'làm ơn|vui lòng|hãy|bạn|giúp tôi|tôi muốn|cho tôi|nhờ bạn',
  ),
  whole('tolong|sila|boleh|boleh awak|bantu saya|saya mahu|saya nak|saya ingin|sekarang'),
].join('|');
/** The text before a verb that stands at the start of its clause. */
export const AT_CLAUSE_START = new RegExp(plainArabic(String.raw`(?:^|${CLAUSE_BREAK})(?:[\s\p{P}]|${LEAD})*$`), 'iu');
export const POLITE = new RegExp(
  plainArabic(`${LEAD}|一下|${whole('thanks|thank you|شكرا|cảm ơn|terima kasih')}|谢谢`),
  'giu',
);

export const QUESTION = pattern(
  '怎么|为什么|为啥|如何|是什么|什么是|什么$|什么好处|几楼|有没有|是否|能不能|可不可以|可以吗|[吗呢](?=[?？。]?$)|[?？؟]',
  `^${whole('how|why|what|when|where|which|who|is|are|do|does|did|can|could|should|would|will')}`,
  `^${whole('كيف|لماذا|ما|ماذا|متى|أين|من|هل|كم')}`,
  `^${whole('tại sao|vì sao|làm sao|có nên|khi nào|ở đâu|ai')}|${whole('là gì|thế nào|như thế nào|được không|phải không|bao nhiêu')}`,
  `^${whole('bagaimana|kenapa|mengapa|apa|apakah|bila|adakah|siapa|berapa|di mana|macam mana')}`,
);

/** Whoever asks how something is done does it themselves. */
export const HOW_TO = pattern(
  '怎么|如何|怎样',
  whole('what (?:should|can|do) (?:i|we) (?:do|say|answer)|thế nào|làm sao|apa (?:patut|perlu) saya'),
  `^${whole('how (?:do|can|should) (?:i|we|you)|how to|كيف|làm sao|làm thế nào|bagaimana|macam mana')}`,
);

export const NEGATION = pattern(
  '(?<!要)不要|(?<!用)不用|(?<!想)不想|(?<!需)不需要|无需|不必|没必要|不再|取消|停止|停掉|关掉|删掉|删除',
  '(?<![特区分类级告识辨性派离鉴差个组])别(?![人家处的])',
  whole("don't|dont|don’t|do not|never|without|no need(?: to)?|stop|cancel"),
  whole(
    'لا|بدون|لا داعي|توقف عن|ألغ',
    'đừng|không cần|không|ngừng|hủy',
    'jangan|tidak perlu|tak perlu|tanpa|henti|batalkan',
  ),
);
/** The same, right before what it denies. */
export const NEGATED = new RegExp(`(?:${NEGATION.source})\\s*$`, 'iu');

export const COMPARISON = pattern(
  '哪个|哪一个|哪家|有什么区别|有啥区别|有什么不同|区别是|好用吗',
  whole(
    'which|difference|compared? (?:to|with)',
    'الفرق|أيهما|أفضل من',
    'khác nhau|khác gì|cái nào',
    'perbezaan|beza|mana satu',
  ),
);

const WEEKDAY = 'monday|tuesday|wednesday|thursday|friday|saturday|sunday';
export const SCHEDULE = {
  period: pattern(
    String.raw`每\s*(?:隔\s*[\d一二两三四五六七八九十半]+\s*个?(?:小时|钟头|分钟|天|周|星期|礼拜|月)|个?工作日|(?:[天日晚早周]|星期|礼拜|个?月)(?:[一二三四五六日天末]|\d{1,2}[号日])?)`,
    String.raw`每\s*[\d一二两三四五六七八九十半]+\s*个?(?:小时|钟头|分钟|天|周)|每个?小时|每逢`,
    whole(
      String.raw`every\s+(?:\d+\s+(?:minutes?|mins?|hours?|hrs?|days?|weeks?)|other day|hour|day|morning|evening|afternoon|night|weekday|week|month|${WEEKDAY})`,
      `each (?:day|morning|evening|night|weekday|week|month|${WEEKDAY})`,
    ),
    // The weekly report is a thing, not a time.
    `${whole('daily|weekly|hourly|monthly')}(?=\\s*(?:$|[,.;]|${whole('at|on|to|by|and|from')}))`,
    whole(
      'كل (?:يوم|صباح|مساء|ليلة|أسبوع|شهر|ساعة|[\\d٠-٩]+ (?:دقائق|دقيقة|ساعات|أيام)|أحد|اثنين|ثلاثاء|أربعاء|خميس|جمعة|سبت)',
      'يوميا|أسبوعيا|شهريا',
    ),
    whole(
      '(?:mỗi|hàng|hằng) (?:ngày|sáng|tối|đêm|tuần|tháng|giờ|thứ (?:hai|ba|tư|năm|sáu|bảy)|chủ nhật|\\d+ (?:phút|giờ|ngày))',
    ),
    whole(
      '(?:setiap|tiap-tiap|tiap) (?:hari|pagi|petang|malam|minggu|bulan|jam|isnin|selasa|rabu|khamis|jumaat|sabtu|ahad|\\d+ (?:minit|jam|hari))',
    ),
  ),
  /** What somebody is told to do at that time, said after it. Chinese says the time first. */
  zhAction:
    /提醒|推送|推给|推一|发给|发到|发送|发一|给我|帮我|生成|整理|汇总|统计|检查|备份|同步|抓取|爬取|自动|执行|运行|跑一|重跑|通知|告诉我|播报|巡检|监控/,
  zhLead: /^(?:请|麻烦)?\s*(?:定时|提醒我?|设个提醒|设置提醒|设一个提醒)/,
  /** The same where the sentence begins with it, or only the time stands before. */
  lead: pattern(
    whole(
      'remind|send|post|email|generate|compile|summari[sz]e|check|back up|backup|sync|notify|report|push|fetch|scrape|run|rerun',
    ),
    whole('schedule|set up a reminder|tell me|give me|prepare|update|review|collect|export|print'),
    whole('ذكرني|ذكرنا|أرسل|لخص|أنشئ|تحقق|افحص|شغل|راجع|جهز|اجمع|أخبرني|أبلغني|أعد تشغيل|انسخ'),
    whole('nhắc|gửi|tổng hợp|tóm tắt|kiểm tra|chạy|chạy lại|tạo|sao lưu|đồng bộ|thông báo|báo cáo|lấy|chuẩn bị'),
    whole('ingatkan|hantar|jana|semak|jalankan|sandarkan|segerakkan|beritahu|ringkaskan|kumpul|sediakan|cetak'),
  ),
  /** A habit that is told, not an order: 我每天 9 点上班. */
  zhHabit: /(?:我们?|[他她]们?|你们?|大家|孩子|老板|公司)(?:都|也|会|要|得|总是|一直)?\s*$/,
  /** 每天的销售数据 */
  zhAttributive: /^\s*(?:\d{1,2}\s*[点:：时]\s*\d{0,2}\s*分?)?\s*的/,
  /** Whoever wants a program that does it wants the program. */
  build: pattern(
    '写一个|写个|做一个|做个|开发|搭建|设计一个|编写|实现一个|脚本|程序|插件|机器人|网站',
    whole('script|app|program|bot|website|build|develop|write an?|make an?'),
    whole('برنامج|تطبيق|موقع|سكربت', 'chương trình|ứng dụng|trang web|viết một', 'skrip|aplikasi|laman web|program'),
  ),
} as const;

/** Work on a text that stands behind the instruction; `trade` finds an employee who does that for a living. */
export const TEXT_WORK = [
  {
    kind: 'translate',
    trade: '翻译 translator مترجم dịch penterjemah',
    words: pattern('翻译|译成|译为|翻成', whole('translate|translation|ترجم|ترجمة|dịch|terjemah|terjemahkan')),
  },
  {
    kind: 'rewrite',
    trade: '润色 editor محرر biên editor',
    words: pattern(
      '润色|改写|重写|精简|扩写|缩写|换个说法|改得更',
      whole('polish|rewrite|rephrase|paraphrase|shorten|simplify|أعد صياغة|أعد كتابة|اختصر'),
      whole('viết lại|trau chuốt|rút gọn|diễn đạt lại|tulis semula|pendekkan|permudahkan'),
    ),
  },
  {
    kind: 'summarize',
    trade: '总结',
    words: pattern(
      '总结|摘要|概括|归纳|提炼要点|提炼一下',
      whole('summari[sz]e|summary|tl;dr|tldr|لخص|ملخص|تلخيص|tóm tắt|ringkaskan|rumuskan|ringkasan'),
    ),
  },
  {
    kind: 'explain',
    trade: '解释',
    words: pattern('解释|讲解|解读', whole('explain|اشرح|وضح|giải thích|terangkan|jelaskan')),
  },
  {
    kind: 'proofread',
    trade: '校对 proofreader مدقق',
    words: pattern(
      '纠错|校对|改错|错别字|语法错误|检查语法',
      whole('proofread|(?:fix|correct)(?: the)? (?:grammar|typos?|spelling)|دقق|صحح'),
      whole('soát lỗi|sửa lỗi chính tả|sửa chính tả|semak ejaan|betulkan ejaan|betulkan tatabahasa'),
    ),
  },
  {
    kind: 'title',
    trade: '标题',
    words: pattern(
      '起标题|起个标题|取个标题|拟标题|拟个标题|想个标题|起个名字|取个名字',
      whole('(?:titles?|headlines?) for|suggest (?:a )?(?:title|headline)|اقترح عنوانا'),
      whole('đặt tiêu đề|gợi ý tiêu đề|cadangkan tajuk'),
    ),
  },
] as const;

/** The instruction asks for more than one thing. */
export const FURTHER_WISH = pattern(
  '并|然后|再|之后|同时|接着|还要|顺便',
  whole('and then|then|also|and send|and email|ثم|وأرسل|rồi|sau đó|và gửi|kemudian|lalu|dan hantar'),
);

export const REPLY_FORMAT = pattern(
  '只[需要]?(?:回复|回答|回|答|说|输出|返回)|仅需?(?:回复|回答|输出|返回)|不要(?:调用|使用)(?:任何)?工具',
  whole(
    '(?:reply|respond|answer) (?:only|with only|with just|just)|(?:only|just) (?:reply|respond|answer|say|output|return)',
  ),
  whole('أجب فقط|فقط أجب', 'chỉ trả lời|chỉ cần trả lời', 'jawab sahaja|hanya jawab'),
);

export const FACT_QUESTION = {
  ask: pattern(
    '[是为](?:什么|多少|谁|哪些|哪个|哪位|哪天|哪一天|几)|多少钱|有哪些|有几|多少|几个|几号|几点|什么时候|在哪|哪里|哪儿|[干做]什么',
    whole(
      "what (?:is|are|was|were)|what's|who (?:is|are|was|were)|how much|how many|when (?:is|are|was|were)|where (?:is|are)",
    ),
    whole(
      'ما هو|ما هي|من هو|من هي|كم|متى|أين',
      'là gì|là ai|bao nhiêu|khi nào|ở đâu|mấy giờ',
      'apa itu|apakah|siapa|berapa|bila|di mana',
    ),
  ),
  /** At the same time something is to be done. */
  work: pattern(
    '写|做|制作|策划|设计|开发|搭建|制定|生成|撰写|规划|起草|出一|出份|出个|出套|整理成|汇总成|合并成|输出|调研|分工|派给|谁来做|各负责|安排|同时推进|并行',
    whole(
      'write|make|create|draft|plan|design|build|develop|prepare|produce|generate|research|assign|review|analy[sz]e',
    ),
    whole(
      'اكتب|أنشئ|صمم|جهز|حضر|أعد|خطط|حلل|راجع',
      'viết|soạn|tạo|thiết kế|lập|chuẩn bị|nghiên cứu|phân tích|làm giúp',
    ),
    whole('tulis|buat|buatkan|reka|sediakan|rancang|kaji|analisis|semak|hasilkan'),
  ),
} as const;

export const isFactQuestion = (input: string): boolean =>
  FACT_QUESTION.ask.test(input) && !FACT_QUESTION.work.test(input);

export const SMALL_TALK = pattern(
  '^(?:你好|您好|嗨|哈喽|在吗|早上好|早安|下午好|晚上好|晚安|谢谢你?|多谢|好的|收到|辛苦了|再见|你是谁|你会(?:做|干)?什么|你能(?:做|干|帮我做)什么)',
  `^${whole('hi|hello|hey|good (?:morning|afternoon|evening|night)|thanks|thank you|bye|who are you|what can you do|how are you|ok|okay|test|ping')}`,
  `^${whole('مرحبا|أهلا|السلام عليكم|صباح الخير|مساء الخير|شكرا|من أنت|ماذا يمكنك أن تفعل|كيف حالك')}`,
  `^${whole('xin chào|chào|chào bạn|cảm ơn|tạm biệt|bạn là ai|bạn làm được gì|bạn có thể làm gì')}`,
  `^${whole('hai|helo|salam|selamat (?:pagi|petang|malam|tengah hari)|terima kasih|siapa awak|apa khabar|apa yang awak boleh buat')}`,
);
