/*
 * Sends a fixed table of Chinese, English, Arabic, Vietnamese and Malay sentences through the
 * routing that needs no model, and compares where each one goes with the key it stands under.
 * Roles, gate and matcher are made once at load and shared by all sentences. `destinationOf` turns
 * a route into one string that can be compared with those keys. A single test gathers the misses
 * before it asserts, then checks the average time. The shipped roles and the default examples take
 * part, so a change to either can move a sentence that nobody touched.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { places } from '../../../bridge/vocabulary/places.ts';
import { routeGate } from './gate.ts';
import { heuristicRoute } from './heuristicRoute.ts';
import { routeWithoutModel } from './router.ts';
import { SemanticMatcher } from './semanticMatcher.ts';
import { shippedRoles } from './testing/shippedRoles.ts';

/**
 * Opens the translation dictionaries and reads the bundled roles from disk, once for the whole
 * table. The loader is given the bundled directory alone, so a developer's own roles don't change
 * the outcome.
 */
const roles = shippedRoles();
/**
 * As open as it can be: all four classes and the address of every place. The matcher leaves out
 * pages and solutions whose path the gate doesn't hold, so a narrower gate could turn an expected
 * path such as /settings into another result for reasons that have nothing to do with the words.
 */
const gate = routeGate({
  accepts: ['single', 'task', 'page', 'solution'],
  enterable: places.map(({ address }) => address),
});
/**
 * Without options it works with `DEFAULT_EXAMPLE_FILES` and the exported thresholds, so the table
 * also guards those numbers: whoever changes `MIN_SIMILARITY` or a margin sees here which
 * sentences move. No log is passed, so examples that can't be indexed give no warning; the matcher
 * then finds nothing.
 */
const matcher = new SemanticMatcher();

/** What office people write, by where it leads without a model. "model": the words leave it open. */
const SENTENCES: Readonly<Record<string, readonly string[]>> = {
  general_assistant: [
    // Chinese
    '请问你们公司地址在哪里',
    '合同编号是多少？',
    '合同模板哪里下载',
    '我的简历怎么改更好？',
    'Excel 里怎么做数据透视表',
    '法务是干什么的',
    '财务说报销单要改，怎么填',
    '把附件里的合同翻译成英文',
    '打开任务管理器怎么弄',
    '超级任务是什么',
    '翻译下面三条：1. 你好 2. 谢谢 3. 再见',
    '每月1号生成上个月的销售报表发给我',
    '我们每天开会太多怎么办',
    '你好',
    '谢谢',
    '12*35+7=?',
    '明天是星期几？',
    '公司有多少员工',
    '怎么把 Excel 里的重复行去掉？',
    '劳动节放几天假？',
    '法人和法定代表人有什么区别？',
    '增值税是什么？',
    '为什么我的电脑这么慢？',
    '我昨天让财务看了报表，他们说没问题，是这样吗？',
    '财务部在几楼？',
    '合同两个字英文怎么说？',
    '设置一般在哪里改比较好？',
    '打开文件时报错是什么意思？',
    '去北京出差要带什么？',
    '翻译：今天天气很好',
    '帮我写封邮件给老板，说我明天请假',
    '提醒我每天 9 点喝水',
    '每天早上 8 点给我推送新闻',
    '只回复“好”',
    '帮我写一段生日祝福给同事',
    // English
    'Can we open the window?',
    'I asked finance yesterday and they said no. What now?',
    'my accountant says I owe tax. Is that right?',
    'Which CRM is best for small companies?',
    'what is a super task?',
    'run the backup daily',
    'Fix the typo in this sentence: I has a dog',
    'Hello!',
    'thanks',
    'What time is it in New York?',
    'How do I remove duplicate rows in Excel?',
    'What is the difference between a contract and an agreement?',
    'Who is responsible for sales in most companies?',
    'Is the legal department usually part of finance?',
    'Why is the sky blue?',
    'How many people work at Siemens?',
    'Should I ask finance before I buy a laptop?',
    'What does HR mean?',
    'Where is the settings icon usually in apps?',
    'translate: see you tomorrow at nine',
    'Write an email to my boss that I am ill today',
    'run the tests again every morning',
    'Every Monday at 9, send me a summary of my mail',
    'Remind me every Monday to file the report',
    'What should I wear to a product launch?',
    'How much does a flight to Rome cost?',
    // Arabic
    'أين الإعدادات؟',
    'أرسل لي كل صباح ملخص الأخبار',
    'مرحبا',
    'كم الساعة الآن في الرياض؟',
    'ما الفرق بين العقد والاتفاقية؟',
    'كيف أحذف الصفوف المكررة في إكسل؟',
    'من هو مدير المبيعات عادة؟',
    'ترجم: أراك غدا',
    'ذكرني كل يوم بشرب الماء',
    'اكتب بريدا إلى مديري بأنني مريض اليوم',
    'لماذا حاسوبي بطيء؟',
    'هل المحاسبة صعبة؟',
    // Vietnamese
    'kế toán là gì?',
    'mỗi sáng gửi cho tôi tin tức',
    'Xin chào',
    'Mấy giờ rồi ở Tokyo?',
    'Hợp đồng lao động là gì?',
    'Làm sao xóa dòng trùng trong Excel?',
    'dịch: hẹn gặp lại ngày mai',
    'Nhắc tôi uống nước mỗi ngày',
    'Tại sao máy tính của tôi chậm?',
    'Phòng nhân sự thường làm gì?',
    'Viết email cho sếp báo hôm nay tôi ốm',
    // Malay
    'apa itu tugasan super?',
    'setiap pagi hantar ringkasan berita kepada saya',
    'Selamat pagi',
    'Pukul berapa sekarang di London?',
    'Apakah beza kontrak dan perjanjian?',
    'Bagaimana nak buang baris berulang dalam Excel?',
    'terjemahkan: jumpa lagi esok',
    'Ingatkan saya minum air setiap hari',
    'Kenapa komputer saya perlahan?',
    'Tulis emel kepada bos bahawa saya sakit hari ini',
  ],
  'legal-contract-reviewer': [
    '这份采购合同能签吗，帮我看看有没有风险',
    '帮我审核一下租赁合同',
    '让法务帮我看看这个条款',
    'Please review this lease contract before I sign',
    'Is it safe to sign this supplier contract?',
    'ask legal to check this clause',
    'راجع عقد الإيجار هذا قبل أن أوقع',
    'Rà soát giúp tôi hợp đồng thuê nhà này trước khi ký',
    'Semak kontrak sewa ini sebelum saya tandatangan',
  ],
  'finance-analyst': [
    '算一下上个月的毛利和利润',
    '帮我做一份市场部明年的预算',
    '让财务来帮我算一下利润',
    '@财务分析师 帮我核对这张表',
    'Analyse our cash flow for the last quarter',
    'Ask finance to check this table',
    'احسب أرباح الشهر الماضي',
    'Tính lợi nhuận tháng trước giúp tôi',
    'Kira keuntungan bulan lepas',
  ],
  'hr-partner': [
    '问问人事年假怎么算',
    'اطلب من الموارد البشرية كتابة إعلان وظيفة',
    'nhờ nhân sự viết thông báo tuyển dụng',
    'minta sumber manusia tulis iklan jawatan',
    '写一份行政专员的招聘启事',
    '帮我筛选这几份简历',
    'Write a job description for an accountant',
    'Prepare interview questions for a designer',
    'اكتب وصفا وظيفيا لمحاسب',
    'Chuẩn bị câu hỏi phỏng vấn kế toán',
    'Tulis penerangan kerja untuk akauntan',
  ],
  'marketing-copywriter': [
    '给新款咖啡机想几句广告语',
    'Write a slogan for our coffee machine',
    'اكتب شعارا لآلة القهوة الجديدة',
    'Viết khẩu hiệu cho máy pha cà phê mới',
    'Tulis slogan untuk mesin kopi baharu',
  ],
  'office-meeting-secretary': [
    '把今天下午的会议整理成纪要',
    'Write the minutes of our budget meeting',
    'Viết biên bản cuộc họp chiều nay',
    'Tulis minit mesyuarat petang ini',
  ],
  'sales-advisor': [
    '下周拜访客户，帮我准备一下',
    '客户说太贵了，我怎么回复',
    'Prepare me for a customer visit next week',
  ],
  'data-analyst': [
    '分析这张表格里的销售数据，按月份画图表',
    'Analyse the sales data in the attached spreadsheet',
    'حلل بيانات المبيعات في الجدول المرفق',
    'Phân tích dữ liệu bán hàng trong tệp đính kèm',
    'Analisis data jualan dalam fail ini',
  ],
  'engineering-software-engineer': [
    '登录页面的代码报错了，帮我修一下',
    'Fix the bug on the checkout page',
    'أصلح الخطأ في صفحة الدفع',
    'Sửa lỗi ở trang thanh toán',
    'Betulkan pepijat pada halaman pembayaran',
  ],
  'finance-analyst+legal-contract-reviewer': [
    '让财务和法务看看这份合同能不能签',
    'ask finance and legal whether we may sign this',
    'اسأل المالية والقانونية هل يمكننا توقيع هذا',
    'Hỏi tài chính và pháp chế xem có ký được không',
    'Tanya kewangan dan perundangan sama ada kita boleh tandatangan',
  ],
  'finance-analyst+hr-partner+legal-contract-reviewer': ['让法务、财务和人事都看一下这份劳动合同'],
  'marketing-copywriter+sales-advisor': [
    '叫销售和市场一起讨论下半年的推广计划',
    'let marketing and sales discuss the campaign',
  ],
  model: [
    '我每天 9 点上班',
    '不要每天提醒我喝水',
    '每天的销售数据帮我看看',
    '写一个每天自动发邮件的脚本',
    '不要让财务看这张表',
    '别用超级任务，直接告诉我答案',
    '打开文件夹',
    '打开微信',
    '策划一场新品发布会，需要方案、预算、海报和邀请函',
    'I work every day from 9 to 5',
    'Weekly report template please',
    'send the weekly report to Bob',
    'let HR know that I am ill',
    "don't ask legal, just tell me if it's ok",
    'mail bob@finance.com the numbers',
    'Open the budget file and tell me the total',
    'open a bank account in Dubai, what do I need',
    'show me how to use Excel',
    'لا تسأل المالية عن هذا',
    'افتح الملف وأخبرني بالمجموع',
    'đừng hỏi phòng tài chính',
    'mở tệp và cho biết tổng',
    'jangan tanya kewangan',
    'buka fail dan beritahu jumlahnya',
  ],
  '/settings': ['打开设置', 'open settings', 'go to settings please', 'افتح الإعدادات', 'mở cài đặt', 'buka tetapan'],
  '/tools/knowledge': ['打开知识库', 'take me to the company papers'],
  '/approvals': ['进入审批', 'show me the approvals'],
  '/dynamic-workflows': ['帮我打开超级任务', 'open my tasks'],
};

/**
 * Gives the same form as the keys of `SENTENCES`: employees' ids joined by a plus sign, a place's
 * path, or "model". 打开设置 has to give /settings, and 让财务和法务看看这份合同能不能签 has to give
 * finance-analyst+legal-contract-reviewer.
 */
const destinationOf = (input: string): string => {
  // The heuristic result is worked out first and handed in, together with the matcher. The empty
  // object lets an undefined answer be taken apart like any other, so it ends as "model" on the
  // next line instead of throwing.
  const { route } = routeWithoutModel(input, roles, gate, heuristicRoute(input, roles), matcher) ?? {};
  if (!route) return 'model';
  // Sorted, because the order in which a sentence names its employees shouldn't matter: 让法务、财务和人事
  // names legal first, yet its key begins with finance-analyst. A new key for several employees
  // must therefore list its ids in sorted order, or it can never match. Members go before a
  // target; a route with neither gives an empty string, which is no key and so shows up as a miss.
  return route.members.length > 0 ? route.members.toSorted().join('+') : (route.target?.path ?? '');
};

test('what office people write goes where they would take it, without a model and at once', () => {
  // The matcher builds its index at the first question. This call, whose answer is thrown away,
  // keeps that work out of the time measured below.
  destinationOf('once, so that everything is loaded');
  const startedAt = performance.now();
  const sentences = Object.entries(SENTENCES).flatMap(([wanted, all]) => all.map((sentence) => ({ wanted, sentence })));
  // Each entry keeps the sentence, the wanted key and where it went, so that a failure can be
  // understood without running the sentence again.
  const wrong = sentences
    .map(({ wanted, sentence }) => ({ wanted, sentence, went: destinationOf(sentence) }))
    .filter(({ wanted, went }) => wanted !== went);
  // Comparing the whole list with an empty one reports the misses together; an assertion for each
  // sentence would stop at the first.
  assert.deepEqual(wrong, []);
  // An average in milliseconds, not a limit for each sentence: 200 sentences may take just under
  // two seconds together, and one slow sentence can be hidden by quick ones.
  assert.ok((performance.now() - startedAt) / sentences.length < 10);
});
