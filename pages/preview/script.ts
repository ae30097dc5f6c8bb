// What is said in the preview, in the language that it is opened in.

import type { Employee, FileChange } from '../bridge.ts';

/**
 * Supplies the words of the preview: employees, earlier chats, short sentences for special cases,
 * and the reply to a question. The language is read from the address once, while the module loads,
 * and `in3` picks each text at that moment. The exports are therefore plain values in one
 * language, and another language needs a new load. Only `reply` is worked out later, at each
 * question, and it mostly returns the same `markdown` that also stands in the first chat.
 */
const language = new URLSearchParams(location.search).get('locale') ?? 'zh-CN';
/**
 * Chinese and Arabic are looked up by their exact code; every other locale, `en` included, falls
 * through to English. The three texts share one type, so whole lists can be chosen as well as
 * single strings.
 */
export const in3 = <Text>(chinese: Text, english: Text, arabic: Text): Text =>
  ({ 'zh-CN': chinese, ar: arabic })[language] ?? english;

/**
 * The ids and their order are the same in all three lists. Earlier chats find their employee by
 * position, so the third chat belongs to `data_analyst`, and other places name `general_assistant`
 * directly. Only names and descriptions may differ between languages.
 */
export const employees: readonly Employee[] = in3(
  [
    { id: 'general_assistant', name: '通用助手', description: '写材料、查资料、处理文件和表格，都可以直接告诉它。' },
    { id: 'copywriter', name: '文案编辑', description: '公众号、邮件、通知和产品介绍，写得清楚又好读。' },
    { id: 'data_analyst', name: '数据分析师', description: '看懂你的表格，找出变化的原因，给出能用的结论。' },
    { id: 'legal', name: '合同审阅', description: '逐条看合同，指出风险，并给出修改建议。' },
  ],
  [
    {
      id: 'general_assistant',
      name: 'General assistant',
      description: 'Writes, looks things up and works with your files and tables.',
    },
    { id: 'copywriter', name: 'Copywriter', description: 'Posts, e-mails and announcements that people like to read.' },
    {
      id: 'data_analyst',
      name: 'Data analyst',
      description: 'Reads your tables, finds out why numbers move and says what to do.',
    },
    {
      id: 'legal',
      name: 'Contract reviewer',
      description: 'Goes through contracts clause by clause and points out the risks.',
    },
  ],
  [
    { id: 'general_assistant', name: 'المساعد العام', description: 'يكتب ويبحث ويعمل على ملفاتك وجداولك.' },
    { id: 'copywriter', name: 'محرر المحتوى', description: 'رسائل وإعلانات واضحة يحب الناس قراءتها.' },
    { id: 'data_analyst', name: 'محلل البيانات', description: 'يقرأ جداولك ويشرح سبب تغيّر الأرقام.' },
    { id: 'legal', name: 'مراجع العقود', description: 'يراجع العقد بندًا بندًا ويبيّن المخاطر.' },
  ],
);

/**
 * An earlier chat in short form. The bridge turns it into a conversation with utterances when it
 * loads, and gives it an employee by its place in `history`.
 */
interface ScriptedChat {
  readonly title: string;
  /** The user's and the employee's by turns. */
  readonly lines: readonly string[];
  /**
   * Left out, it counts as 0.
   */
  readonly unreadCount?: number;
  /** What the employee has changed. */
  readonly changes?: readonly FileChange[];
}

/**
 * Holds a list, a table, a code block and, in Chinese and English, a quotation, so one reply shows
 * many kinds of formatting. The figures belong together: 612 + 398 + 274 makes the 1,284 of the
 * Chinese text, and 6.12 + 3.98 + 2.74 the 12.84 of the English one. Change a region and the total
 * has to follow.
 */
const markdown = in3(
  '第三季度收入 **1,284 万元**，比上季度多 12%。主要原因：\n\n1. 华东新增 **6 家**连锁客户\n2. 老客户续约率升到 91%\n\n| 区域 | 收入（万元） | 环比 |\n|---|---:|---:|\n| 华东 | 612 | +21% |\n| 华南 | 398 | +6% |\n| 其他 | 274 | +3% |\n\n想自己核对，可以运行：\n\n```bash\nquorvane export --quarter 2026Q3 --by region\n```\n\n> 华南的两笔大单在十月才到账，没有算进来。',
  'Revenue in the third quarter was **12.84 million**, 12% more than in the second. The reasons:\n\n1. **Six** new chain customers in the east\n2. Renewals went up to 91%\n\n| Region | Revenue | Change |\n|---|---:|---:|\n| East | 6.12 | +21% |\n| South | 3.98 | +6% |\n| Others | 2.74 | +3% |\n\nTo check it yourself, run:\n\n```bash\nquorvane export --quarter 2026Q3 --by region\n```\n\n> Two large orders from the south were paid in October and are not included.',
  'بلغت إيرادات الربع الثالث **12.84 مليونًا**، بزيادة 12% عن الربع الثاني. الأسباب:\n\n1. **ستة** عملاء جدد في الشرق\n2. ارتفعت نسبة التجديد إلى 91%\n\n| المنطقة | الإيرادات | التغيّر |\n|---|---:|---:|\n| الشرق | 6.12 | +21% |\n| الجنوب | 3.98 | +6% |\n\nللتحقق بنفسك شغّل:\n\n```bash\nquorvane export --quarter 2026Q3 --by region\n```',
);

/**
 * The order matters. The first chat is the one that `?lines` makes longer, and each further one is
 * dated some hours earlier than the one before. In `lines`, even places are the user's and odd
 * ones the employee's, so a chat has to begin with a question.
 */
export const history: readonly ScriptedChat[] = [
  {
    title: in3('第三季度销售分析', 'Sales in the third quarter', 'مبيعات الربع الثالث'),
    lines: [
      in3(
        '第三季度卖得怎么样？为什么？',
        'How did we sell in the third quarter, and why?',
        'كيف كانت مبيعات الربع الثالث، ولماذا؟',
      ),
      markdown,
    ],
  },
  {
    title: in3('中秋放假通知', 'Holiday announcement', 'إعلان العطلة'),
    lines: [
      in3('写一份中秋放假通知', 'Write the holiday announcement', 'اكتب إعلان العطلة'),
      in3(
        '通知写好了，放假三天，请看看日期。',
        'Here it is: three days off. Please check the dates.',
        'هذا هو الإعلان: ثلاثة أيام. يُرجى مراجعة التواريخ.',
      ),
    ],
    unreadCount: 2,
  },
  {
    title: in3('供应商合同', 'Supplier contract', 'عقد المورّد'),
    lines: [
      in3('看看这份合同', 'Please look at this contract', 'راجع هذا العقد'),
      in3(
        '第 7 条的违约金偏高，建议改成 10%。',
        'The penalty in clause 7 is high; I suggest 10%.',
        'الغرامة في البند 7 مرتفعة، أقترح 10%.',
      ),
    ],
    changes: [
      {
        path: '/home/ann/Quorvane/contracts/supplier-2026.md',
        diff: '@@ 7 @@\n-The penalty is 30% of the price.\n+The penalty is 10% of the price.',
      },
      { path: '/home/ann/Quorvane/contracts/notes.md', diff: '+Clause 7: the penalty is high.\n+Clause 9: fine.' },
    ],
  },
];

/**
 * Sentences for single situations, each chosen by the bridge and not by `reply`. `refused`, for
 * example, takes the place of the reply when a command is denied, and `translated` is the result
 * for each text that is to be translated.
 */
export const lastWords = {
  translated: in3('译好了。', 'All three reports are finished.', 'التقارير الثلاثة جاهزة.'),
  noModel: in3(
    '还没有可用的模型，请到「设置 → AI 模型」选一个',
    'No model is ready. Choose one under Settings → AI models',
    'لا يوجد نموذج جاهز. اختر واحدًا من «الإعدادات ← نماذج الذكاء الاصطناعي»',
  ),
  recap: in3(
    '- 你想要第三季度的营收说明\n- 三份报表已经读完，说明写好了\n- 还没定：发给谁',
    '- You want a note on third-quarter revenue\n- All three reports are read, and the note is written\n- Still open: who gets it',
    '- تريد ملاحظة عن إيرادات الربع الثالث\n- قُرئت التقارير الثلاثة وكُتبت الملاحظة\n- لم يُحسم بعد: لمن تُرسل',
  ),
  rolledBack: in3('对话已回退。', 'The chat was taken back.', 'أُعيدت المحادثة إلى الوراء.'),
  thought: in3(
    '先看看文件夹里有什么，再回答。',
    'First see what is in the folder, then answer.',
    'أنظر أولًا إلى ما في المجلد ثم أجيب.',
  ),
  noTools: in3(
    '当前模型不能使用工具，文件不会真的改动',
    'This model can’t use tools: no file will really change',
    'لا يستطيع هذا النموذج استخدام الأدوات، ولن يتغير أي ملف فعلًا',
  ),
  refused: in3('好的，我不删除。', 'All right, I will not delete anything.', 'حسنًا، لن أحذف شيئًا.'),
  risk: in3(
    '这条命令会删除文件，删掉后找不回来。',
    'This command deletes files for good.',
    'هذا الأمر يحذف الملفات نهائيًا.',
  ),
  connected: in3('连接正常，模型已回复', 'The model has answered', 'أجاب النموذج'),
  failed: in3(
    '网络断开了，请检查后重试',
    'You are offline. Check the network and try again',
    'أنت غير متصل بالشبكة، تحقق منها ثم أعد المحاولة',
  ),
};

/** "long" asks for a long one. */
export const reply = (question: string): string =>
  question === 'chinese'
    ? '三份报告都写好了。'
    : /long/.test(question)
      ? Array(40).fill(markdown).join('\n\n')
      : markdown;
