// Tells by its words alone whether something is work for several employees, and who they are. It decides when no model does.

import type { IntentRoute } from '../../../bridge/requests/intentRoutes.ts';
import { GENERAL_ASSISTANT } from '../conversation.ts';
import type { LoadedRole } from '../roles/catalogue.ts';
import { pickTaskMembers } from './members.ts';
import { asWritten, isFactQuestion, pattern, whole } from './rules/matchWords.ts';
import { asksForSuperTask } from './rules/superTask.ts';
import { taskNameFromInput } from './taskName.ts';

/** From this score on it is work for several. */
export const TASK_SCORE_THRESHOLD = 4;
/**
 * Keywords only hint at a bigger job: capped at 3, they stay one point short of the threshold of
 * 4, however many rows match.
 */
const MAX_KEYWORDS = 3;
/**
 * A text over 150 characters passes both limits and earns 2 points, one of 81 to 150 earns 1, one
 * of exactly 80 none.
 */
const LONG = [150, 80] as const;

/**
 * The m flag lets an item begin on any line, and the g flag makes match return all items, so that
 * their number can be scored.
 */
const LIST_ITEM = /^[ \t]*(?:(?:[A-Da-d]|[1-6])[.、)]|[①②③④⑤⑥])/gm;
const PARALLEL = pattern(
  '并行|同时推进|同步推进|分头|同时进行',
  whole(
    'in parallel|simultaneously|side by side',
    'بالتوازي|في نفس الوقت',
    'song song|cùng lúc',
    'serentak|secara selari',
  ),
);
/**
 * Sharing out and working in parallel earn 2 points each, however often they are said. "Split the
 * work" and "in parallel" in one request thus reach 4 by themselves.
 */
const DIVISION = pattern(
  '分工|各负责|各自负责|派给|谁来做|分给|几个人一起|团队一起|组个团队|成立.{0,6}小组',
  whole(
    'divide the work|split the work|assign (?:it|the|each)|who does what|put together a team|as a team|several people',
  ),
  whole(
    'وزع المهام|قسم العمل|كفريق|شكل فريقا',
    'phân công|chia việc|lập nhóm|cả nhóm',
    'bahagikan tugas|agihkan kerja|sebagai pasukan|bentuk pasukan',
  ),
);
const MERGE = pattern(
  '汇总成|合并成|整合成|最后汇总',
  whole(
    'combine|merge|pull (?:it|everything) together|into one',
    'ادمج|اجمع كل',
    'gộp lại|tổng hợp thành',
    'gabungkan|satukan',
  ),
);
/**
 * One row alone earns nothing; two of the three earn a single point, whatever their order in the
 * text.
 */
const STEPS = [
  pattern('首先|第一步|先', whole('first|أولا|đầu tiên|trước tiên|mula-mula|pertama')),
  pattern('然后|接着|第二步|再', whole('then|next|second|ثم|ثانيا|sau đó|tiếp theo|kemudian|seterusnya')),
  pattern('最后|第三步', whole('finally|lastly|third|أخيرا|ثالثا|cuối cùng|akhir sekali|akhirnya')),
];
/** What such work hands over, a row for each kind. */
const DELIVERABLES = [
  pattern('方案|策划案|计划书', whole('plan|proposal|خطة|مقترح|kế hoạch|đề án|pelan|kertas cadangan')),
  pattern('预算', whole('budget|ميزانية|الميزانية|ngân sách|bajet|belanjawan')),
  pattern(
    '文案|推文|公众号|宣传稿|新闻稿',
    whole('copy|press release|social posts?|posts|بيان صحفي|منشورات|bài đăng|thông cáo|siaran akhbar|hantaran'),
  ),
  pattern('海报|设计稿|宣传图', whole('posters?|flyers?|banners?|ملصقات?|áp phích|tờ rơi|poster|risalah')),
  pattern(
    'ppt|幻灯片|演示稿',
    whole('slides|deck|presentation|عرض تقديمي|شرائح|bài thuyết trình|slide|slaid|pembentangan'),
  ),
  pattern('合同|协议', whole('contracts?|agreements?|عقد|العقد|hợp đồng|kontrak|perjanjian')),
  pattern('报告|分析表', whole('reports?|analysis|تقرير|báo cáo|laporan')),
  pattern('日程|排期|时间表', whole('schedule|timeline|جدول زمني|lịch trình|jadual')),
  pattern('邀请函|邮件|名单', whole('invitations?|e?mails?|guest list|دعوات|الدعوات|thư mời|jemputan')),
];
/**
 * The first four rows hold Chinese words, the other four words of further languages. A row counts
 * once, so 筹备新品发布会 earns 2: one for 筹备 and one for 发布会.
 */
const KEYWORDS = [
  /发布会|年会|展会|活动|峰会|招商会/,
  /项目|上线|开业|落地/,
  /调研|竞品|市场分析/,
  /策划|筹备|统筹/,
  pattern(
    whole(
      'launch|product launch|trade fair|conference|event|party|إطلاق|معرض|مؤتمر|فعالية|لحفل|حفل|ra mắt|hội chợ|sự kiện|pelancaran|pameran|acara',
    ),
  ),
  pattern(whole('project|campaign|مشروع|حملة|dự án|chiến dịch|projek|kempen')),
  pattern(
    whole('market research|competitors?|أبحاث السوق|المنافسين|nghiên cứu thị trường|đối thủ|kajian pasaran|pesaing'),
  ),
  pattern(whole('organi[sz]e|coordinate|نظم|نسق|tổ chức|điều phối|anjurkan|selaraskan')),
];

/**
 * Counts the rows that match, not the matches: a budget mentioned three times is still one
 * deliverable.
 */
const count = (patterns: readonly RegExp[], text: string) => patterns.filter((one) => one.test(text)).length;
/**
 * A single find gives 0, so one poster alone doesn't push a text towards a group.
 */
const threeOrTwo = (found: number) => (found >= 3 ? 3 : found === 2 ? 2 : 0);

export function scoreTaskLikelihood(input: string): number {
  const text = asWritten(input);
  const [long, longish] = LONG.map((least) => Number(text.length > least));
  const score =
    threeOrTwo(text.match(LIST_ITEM)?.length ?? 0) +
    threeOrTwo(count(DELIVERABLES, text)) +
    2 * count([PARALLEL, DIVISION], text) +
    Number(count(STEPS, text) >= 2) +
    count([MERGE], text) +
    Math.min(count(KEYWORDS, text), MAX_KEYWORDS) +
    (long ?? 0) +
    (longish ?? 0);
  // A fact question keeps at most 2 points. That is below the 4 that makes a group and also below
  // the 3 from which the router reports a near task.
  return isFactQuestion(text) ? Math.min(score, TASK_SCORE_THRESHOLD - 2) : score;
}

/**
 * What asksForSuperTask accepts becomes a group whatever its score, so a score below 4 doesn't
 * prove that the route is single.
 */
export const isWorkForSeveral = (input: string): boolean =>
  asksForSuperTask(input) || scoreTaskLikelihood(input) >= TASK_SCORE_THRESHOLD;

export const groupRoute = (input: string, members: readonly string[], reason = ''): IntentRoute => ({
  kind: 'task',
  members,
  taskName: taskNameFromInput(input),
  reason,
});

export const singleRoute = (roleId = GENERAL_ASSISTANT, reason = ''): IntentRoute => ({
  kind: 'single',
  members: [roleId],
  reason,
});

/**
 * Passing undefined selects singleRoute's default, the general assistant, while still handing on
 * the reason. The words pick specialists only for a group.
 */
export const heuristicRoute = (input: string, roles: readonly LoadedRole[], reason = ''): IntentRoute =>
  isWorkForSeveral(input) ? groupRoute(input, pickTaskMembers(input, roles), reason) : singleRoute(undefined, reason);
