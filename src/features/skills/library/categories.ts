// In which category a skill belongs. Sources sort skills carelessly; what a skill says of itself is the better witness.

import { either } from '../../../base/either.ts';

/**
 * The outcome of counting words. `runnerUp` is kept beside `score` so that a caller can ask for a
 * clear lead and not just for a first place.
 */
export interface InferredCategory {
  readonly category: string;
  /** How often its words occur. */
  readonly score: number;
  /** The next best score. */
  readonly runnerUp: number;
}

const OTHER = 'other';
/**
 * In UTF-16 units of the summary; the name is never cut.
 */
const SUMMARY_LENGTH = 600;
const CLEAR_SCORE = 2;

/** The earlier one wins a tie. */
const categories: Readonly<Record<string, RegExp>> = {
  finance: either(
    /财务|发票|报销|记账|会计|税务|审计|预算|对账|应收|应付/,
    /\b(?:financ\w*|invoices?|expenses?|bookkeeping|accounting|tax(?:es)?|audits?|budgets?|payables?|receivables?)\b/,
  ),
  legal: either(
    /合同|法律|法务|合规|条款|诉讼|知识产权|隐私政策/,
    /\b(?:contracts?|legal|compliance|clauses?|litigation|agreements?|nda|gdpr)\b/,
  ),
  hr: either(
    /招聘|简历|面试|绩效|入职|离职|员工手册|考勤/,
    /\b(?:recruit\w*|hiring|resumes?|interviews?|onboarding|payroll|job descriptions?)\b/,
  ),
  sales: either(
    /销售|报价|客户跟进|商机|投标|询价/,
    /\b(?:sales|quotations?|quotes?|leads?|crm|offers?|proposals?|tenders?|prospects?)\b/,
  ),
  marketing: either(
    /营销|推广|新闻稿|文案|广告|公众号|小红书|品牌/,
    /\b(?:marketing|campaigns?|press|advertis\w*|seo|social media|newsletters?|brand(?:ing)?|copywriting)\b/,
  ),
  data: either(
    /数据分析|数据清洗|表格|报表|图表|统计|数据库/,
    /\b(?:data|spreadsheets?|csv|excel|charts?|dashboards?|statistics|sql|analytics)\b/,
  ),
  engineering: either(
    /编程|代码|开发|测试用例|部署|接口|调试|程序/,
    /\b(?:code|coding|software|developers?|deploy\w*|api|debug\w*|git|unit tests?|docker|typescript|python)\b/,
  ),
  design: either(
    /设计|配色|插画|排版|界面|海报/,
    /\b(?:design\w*|layouts?|illustrations?|typography|figma|ui|ux|posters?)\b/,
  ),
  media: either(/视频|音频|剪辑|配音|字幕|播客/, /\b(?:videos?|audio|podcasts?|subtitles?|voice-?overs?|footage)\b/),
  education: either(
    /教学|课程|备课|试题|学习计划|培训/,
    /\b(?:teach\w*|courses?|lessons?|quiz(?:zes)?|curriculum|students?|tutor\w*)\b/,
  ),
  office: either(
    /会议|纪要|周报|日报|邮件|公文|日程|幻灯片|演示文稿/,
    /\b(?:meetings?|minutes|reports?|e-?mails?|memos?|agendas?|slides?|presentations?|letters?)\b/,
  ),
};
/** Sources like to put anything clever there. */
const ALGORITHM = 'algorithm';
/**
 * One match is enough to leave a skill in "algorithm", however many words of other categories it
 * uses.
 */
const algorithmEvidence = either(
  /算法|机器学习|深度学习|神经网络|数学建模|优化求解/,
  /\b(?:algorithms?|machine learning|deep learning|neural|optimi[sz]ation|solvers?|graph theory)\b/,
);
/**
 * Only these may draw a skill out of "algorithm". A clear win for media, say, changes nothing.
 */
const takeAlgorithms: ReadonlySet<string> = new Set(['data', 'engineering', 'finance']);
/** A skill stands in one of these only when it speaks of it: their advice is taken at its word. */
const wantEvidence: ReadonlySet<string> = new Set(['finance', 'legal', 'hr']);

export function inferSkillCategory(text: string): InferredCategory | undefined {
  // The flags given here replace the pattern's own. `matchAll` throws without "g", and with it
  // each occurrence counts, so "Invoices, invoices" scores 2 for finance.
  const scores = Object.entries(categories).map(([category, pattern]) => ({
    category,
    score: [...text.matchAll(new RegExp(pattern, 'gi'))].length,
  }));
  // The sort is stable, so equal scores keep the order of the table; moving an entry there changes
  // who wins a tie.
  const [best, next] = scores.toSorted((one, other) => other.score - one.score);
  if (!best || best.score === 0) return undefined;
  return { ...best, runnerUp: next?.score ?? 0 };
}

export function correctSkillCategory(category: string, name: string, summary: string): string {
  const given = category.trim();
  // An underscore is a word character, so `\b` would find no "invoice" in "invoice_check" unless
  // it became a space first.
  const text = `${name.replace(/[-_]+/g, ' ')} ${summary.slice(0, SUMMARY_LENGTH)}`;
  if (wantEvidence.has(given)) {
    // Here a single match elsewhere suffices, without a clear lead. A "legal" skill that has no
    // word of any category ends in "other".
    return categories[given]?.test(text) ? given : (inferSkillCategory(text)?.category ?? OTHER);
  }
  if (given !== ALGORITHM || algorithmEvidence.test(text)) return given;
  const inferred = inferSkillCategory(text);
  // "chart-maker", which "Draws charts of CSV data", scores 4 for data and 0 for the next, so it
  // moves. A tie at 2 would not.
  const isClear = inferred && inferred.score >= CLEAR_SCORE && inferred.score > inferred.runnerUp;
  return isClear && takeAlgorithms.has(inferred.category) ? inferred.category : given;
}

/**
 * Both sides are trimmed, so blanks around a category don't make it implausible.
 */
export const isPlausibleSkillCategory = (category: string, title: string, summary: string): boolean =>
  correctSkillCategory(category, title, summary) === category.trim();
