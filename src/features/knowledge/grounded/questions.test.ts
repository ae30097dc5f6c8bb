// What people ask of a staff handbook. The answer is quoted, or there is none.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decide } from './gate.ts';
import { fuseHits, type Hit } from './hits.ts';
import { parseRewrite } from './reply.ts';
import { handbook } from './testing/handbook.ts';

/**
 * Takes the quote as a literal, case-sensitive piece of a snippet and looks at the first two hits
 * alone. A right passage in third place counts as a miss, and so does an empty list of hits.
 */
const isQuoted = (hits: readonly Hit[], quote: string) =>
  hits.slice(0, 2).some(({ snippet }) => snippet.includes(quote));

// Each row pairs a question with words that must stand letter for letter in the handbook, so
// rewording a page there can break a row here. The two languages state different facts on the same
// subject (10 days of annual leave in Chinese, 25 in English), so a quote also shows that the
// answer came from the page in the language of the question.
for (const [question, quote] of [
  ['上班时间是几点到几点？', '9:00 至 18:00'],
  ['可以在家办公吗？', '两天居家办公'],
  ['迟到了会怎么样？', '累计迟到三次'],
  ['我入职两年了，年假有几天？', '10 天带薪年假'],
  ['病假工资怎么算？', '按 80% 发放'],
  ['婚假可以休多少天？', '婚假 10 天'],
  ['陪产假有多久', '陪产假 15 天'],
  ['请假要提前多久申请？', '提前三个工作日'],
  ['连续请假一周需要谁审批？', '部门总监审批'],
  ['旷工会被开除吗？', '解除劳动合同'],
  ['工资几号发？', '每月 10 日发放'],
  ['周末加班费怎么算？', '休息日加班按 2 倍'],
  ['年终奖什么时候发？', '次年春节前'],
  ['试用期多长时间？', '试用期为三个月'],
  ['出差补贴一天多少', '每天 100 元'],
  ['发票抬头应该写什么？', '公司全称'],
  ['报销的钱多久能到账？', '五个工作日内打款'],
  ['发票丢了怎么报销？', '报销一半金额'],
  ['电脑坏了找谁？', '分机 8800'],
  ['忘记密码了怎么办', '手机验证码重置'],
  ['VPN怎么开通？', '由 IT 服务台开通'],
  ['怎么预订会议室？', '在日历里预订'],
  ['客户来访需要登记吗？', '在前台系统登记'],
  ['访客可以停车吗？', '地下二层'],
  ['公司每年有体检吗？', '免费体检'],
  ['公积金交多少？', '缴存比例为 12%'],
  ['供应商送的礼品能收吗？', '超过 200 元的礼品'],
  ['辞职要提前几天说？', '提前 30 天书面通知'],
  ['离职证明什么时候开？', '最后工作日当天'],
  ['How many days of annual leave do I get?', '25 days'],
  ['Can I work from home?', 'two days a week'],
  ['When are salaries paid?', 'on the 25th'],
  ['What is the notice period?', 'three months afterwards'],
  ['How do I report a broken laptop?', 'extension 4400'],
  ['I lost my badge, what should I do?', 'reported to reception'],
  ['Is overtime paid?', '150 percent'],
  ['How much can a hotel cost per night?', '150 euros a night'],
  ["When do I need a doctor's certificate?", 'third day of illness'],
  ['What is the daily meal allowance?', '40 euros'],
  ['Can I fly business class?', 'over eight hours'],
  ['How long is the probation period?', 'six months'],
  ['Do I need the VPN outside the office?', 'Use the VPN'],
  ['How do I reserve a meeting room?', 'shared calendar'],
  ['Where can guests park?', 'behind the building'],
  ['How do I submit an expense claim?', 'within 30 days'],
  ['What happens to unused leave when I leave the company?', 'paid out'],
  ['Who approves my leave request?', 'your manager approves it'],
  ['How long is parental leave?', '16 weeks'],
  ['Are there language courses?', 'Language courses are free'],
  ['What is my training budget?', '1,000 euros'],
  ['How long must a password be?', '14 characters'],
  ['What should I do about a data breach?', 'within one hour'],
  ['Can I install private software on my laptop?', 'not permitted'],
  ['Does the company pay for the gym?', '20 euros a month'],
  ['What are the core hours?', '10 a.m. to 4 p.m.'],
  ['When are bonuses paid?', 'paid in April'],
  ['Do visitors need a badge?', 'wear a visitor badge'],
  ['Can I get a reference letter?', 'on request'],
] as const) {
  test(`answered: ${question}`, () => {
    const { allowed, hits } = decide(handbook, question);
    // Being allowed isn't enough, the quote must be found too. On failure the message shows the
    // first hit's snippet, although the second would have done as well.
    assert.ok(allowed && isQuoted(hits, quote), hits[0]?.snippet);
  });
}

// Several of these share a word with the handbook and must still be declined. "What is the best
// programming language?" leaves "best", "programm" and "languag" after parseQuery, and the last of
// them does stand on the page that offers language courses. The inner arrays only group the rows,
// and spreading them gives one flat list.
for (const question of [
  ...['今天北京天气怎么样？', '附近有什么好吃的火锅店？', '怎么申请美国签证？', '帮我写一首关于春天的诗'],
  ...['公司食堂的菜单在哪里看？', '我们的竞争对手有哪些？', '打印机怎么连接？', '公司的创始人是谁？'],
  ...['孩子上幼儿园有补贴吗？', '如何学习弹吉他？', '比特币现在的价格是多少？', '足球世界杯谁是冠军？'],
  ...['产品的保修期是几年？', '怎么给花浇水？', '能带宠物上班吗？', '股东大会什么时候开', '有班车吗'],
  ...['What is the weather like today?', 'Who won the world cup?', 'How do I bake a cake?'],
  ...["What is the company's stock price?", 'Where can I buy a new phone?', 'How do I apply for a visa?'],
  ...['What is the capital of France?', 'Can I bring my dog to the office?', 'Who founded the company?'],
  ...['What is the warranty on your products?', 'How do I connect the printer?', 'Do we have a kindergarten?'],
  ...['Which insurance covers dental treatment?', 'When is the Christmas party?', 'How do I learn to play guitar?'],
  ...['Write me a poem about spring', 'What is the phone number of the CEO?', 'What is the dress code?'],
  ...['Does the company sponsor marathon runners?', 'What is the best programming language?'],
]) {
  test(`declined: ${question}`, () => assert.equal(decide(handbook, question).allowed, false));
}

// Each row holds the question, the raw reply of a model and the expected quote. One reply is
// wrapped in a code fence, which parseRewrite gets past by cutting from the first "{" to the last
// "}". The flight question is asked in Chinese but quoted from an English page, so both queries of
// a reply matter. Of "病了怎么办？" no more than the pair "病了" is left without its asking words, and no
// page holds that, while the rewrite names "病假".
for (const [question, rewrite, quote] of [
  [
    '年假没休完可以留到明年吗？',
    '{"zh": "未休完的年假可以顺延到次年吗", "en": "Do unused leave days carry over?"}',
    '顺延到次年 3 月底',
  ],
  [
    '去上海出差住酒店能报多少钱？',
    '```json\n{"zh": "上海出差的住宿标准", "en": "hotel cost per night"}\n```',
    '每晚不超过 600 元',
  ],
  [
    '出差可以坐飞机商务舱吗？',
    '{"zh": "出差飞行经济舱标准", "en": "business class flights"}',
    'business class is allowed',
  ],
  ['May I accept gifts from suppliers?', '{"zh": "供应商礼品", "en": "gifts from suppliers"}', 'must be declined'],
  ['病了怎么办？', '{"zh": "病假需要什么证明", "en": "sick leave certificate"}', '凭医院证明休病假'],
] as const) {
  test(`answered once a model has put it in the handbook's words: ${question}`, () => {
    // The question must fail by itself first. If a change lets it through, the row no longer shows
    // that the rewrite was needed.
    assert.equal(decide(handbook, question).allowed, false);
    // Up to two queries, Chinese before English, are each decided against the whole handbook. The
    // keywords of the reply play no part here.
    const decisions = parseRewrite(rewrite).queries.map((query) => decide(handbook, query));
    // Hits of a declined query are left out before merging, so they can't take one of the two
    // places that isQuoted looks at.
    const hits = fuseHits(decisions.filter(({ allowed }) => allowed).map((decision) => decision.hits));
    assert.ok(isQuoted(hits, quote), hits[0]?.snippet);
  });
}
