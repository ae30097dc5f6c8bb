// The staff handbook of a small company, in Chinese and in English, a text for each page.

import type { Page } from '../pages.ts';

/**
 * The place of a text in this list is its page number, and the contents page relies on that: "第五章"
 * is announced for page 8 and is the eighth text. A page put in between shifts all later ones, so
 * the contents must change with it. The tests quote these sentences literally, and their list of
 * declined questions rests on what is not said here, such as anything on a canteen menu or pets at
 * work. A new sentence on such a subject can turn a declined question into an answered one.
 */
const chinese = [
  '目录\n第一章 工作时间 2\n第二章 休假 3\n第三章 薪酬 5\n第四章 差旅与报销 6\n第五章 设备与账号 8\n第六章 离职 12',
  '第一章 工作时间\n公司实行弹性工作制，标准工作时间为周一至周五 9:00 至 18:00，午休一小时。员工可在 8:00 至 10:00 之间到岗，每天工作满八小时即可。迟到超过 30 分钟须在考勤系统里说明原因，每月累计迟到三次，由直属主管约谈。每周可以申请两天居家办公，须提前一天在考勤系统提交，并经主管同意。',
  '第二章 休假\n年假：入职满一年的员工每年享有 10 天带薪年假，满五年为 15 天。当年未休完的年假可以顺延到次年 3 月底，逾期作废。病假：凭医院证明休病假，每年前 12 天发放全额工资，之后按 80% 发放。婚假 10 天，产假 158 天，陪产假 15 天，丧假 3 天。',
  '请假流程\n请假应当提前三个工作日在考勤系统里提交申请，由直属主管审批；连续请假超过五天的，还须部门总监审批。突发疾病可以先电话告知主管，回来上班后两天内补交证明。未经批准擅自缺勤按旷工处理，连续旷工三天公司有权解除劳动合同。',
  '第三章 薪酬\n工资于每月 10 日发放，遇节假日提前到最近的工作日。工资条通过邮件发送，对金额有疑问请在五日内联系人力资源部。工作日加班按 1.5 倍、休息日加班按 2 倍、法定节假日加班按 3 倍支付加班费，也可以选择调休。年终奖在次年春节前发放，金额取决于公司业绩和个人绩效考核结果。试用期为三个月，试用期工资为正式工资的 90%。',
  '第四章 差旅与报销\n出差前须在报销系统提交出差申请。交通：高铁二等座，飞行时间超过四小时的可以乘坐高端经济舱。住宿标准：北京、上海、广州、深圳每晚不超过 600 元，其他城市每晚不超过 400 元。出差补贴每天 100 元。超出标准的部分由个人承担，特殊情况须总监事先批准。',
  '报销流程\n费用发生后 30 天内在报销系统提交，附上发票照片。发票抬头必须是公司全称，并写明税号。主管审批后由财务部审核，审核通过后五个工作日内打款到工资卡。单笔超过 5000 元的费用须附合同或者报价单。发票丢失的，可以凭付款记录和书面说明报销一半金额。',
  '第五章 设备与账号\n新员工入职当天领取笔记本电脑和门禁卡。电脑每四年更换一次。电脑故障请拨打分机 8800 联系 IT 服务台，或在内网提交报修单，一般当天处理。密码至少 12 位，每 180 天更换；忘记密码可以在登录页点击“忘记密码”，通过手机验证码重置。在公司外面访问内网必须使用 VPN，首次使用须由 IT 服务台开通。',
  '会议室与访客\n会议室在日历里预订，最长可预订四小时；预订后 15 分钟没有人到场，系统自动释放。访客须由接待人提前一天在前台系统登记，到访时在一楼前台换取访客证，全程由接待人陪同。访客车辆可以停在地下二层，每天免费停车三小时。',
  '福利\n公司为员工缴纳五险一金，公积金缴存比例为 12%。每年 5 月安排一次免费体检，配偶可以按员工价参加。每个工作日提供 25 元餐补，随工资发放。每个部门每季度有人均 200 元的团建经费。员工每年可以申请 3000 元培训费用，用于与工作有关的课程和考试。',
  '保密与行为规范\n客户名单、报价、源代码和未公开的财务数据属于公司机密，不得发送到个人邮箱或者上传到外部网站。发现信息泄露应当立即报告信息安全部。员工不得收受供应商价值超过 200 元的礼品，无法拒绝的应当上交行政部。对外接受媒体采访须经市场部批准。',
  '第六章 离职\n正式员工辞职须提前 30 天书面通知，试用期内提前 3 天。离职前须完成工作交接，归还电脑、门禁卡和其他公司财物。最后一个月的工资在离职后的下一个发薪日结清，未休年假折算成工资。离职证明由人力资源部在最后工作日当天开具。竞业限制期最长为 12 个月，期间公司每月支付补偿金。',
];

/**
 * Not a translation of the Chinese pages: probation lasts six months here and three there, and
 * only these pages allow business class. Keep such differences, since they show which text was
 * quoted. The pages after the contents are longer than the 220 characters that pickSnippet keeps
 * by default, so the order of sentences and the distance between them decide which words fit into
 * one passage. The curved apostrophe in "doctor’s" does no harm to matching: Latin words are runs
 * of at least two letters, so either kind of apostrophe leaves "doctor" and drops the "s".
 */
const english = [
  'Contents\nWorking hours .......... 2\nLeave .......... 3\nPay .......... 4\nTravel and expenses .......... 5\nEquipment and accounts .......... 6',
  'Working hours\nOur office is open from 7 a.m. to 9 p.m. Core hours are 10 a.m. to 4 p.m.; outside of them you arrange your day yourself. Employees may work from home up to two days a week if their manager agrees. Record your hours in the time sheet by Friday evening. If you are late for a meeting, tell the organiser.',
  'Leave\nFull-time employees have 25 days of paid annual leave each year. Up to five unused days carry over until the end of March. Request leave at least two weeks ahead in the staff portal; your manager approves it. If you are sick, call your manager before 9 a.m. A doctor’s certificate is required from the third day of illness. Parental leave is 16 weeks on full pay.',
  'Pay\nSalaries are paid on the 25th of each month. Payslips are in the staff portal. Overtime must be approved in advance and is paid at 150 percent, or taken as time off. Bonuses depend on the company’s results and are paid in April. The probation period is six months. Salaries are reviewed every January.',
  'Travel and expenses\nBook trains and flights through the travel desk. Economy class is standard; business class is allowed for flights over eight hours. Hotels may cost up to 150 euros a night. The daily meal allowance is 40 euros. Submit expense claims with receipts within 30 days; they are reimbursed with the next salary. For private cars we refund 0.30 euros per kilometre.',
  'Equipment and accounts\nYou receive a laptop and a badge on your first day. Report a broken laptop to the help desk, extension 4400. A lost badge must be reported to reception at once and costs 20 euros to replace. Passwords have at least 14 characters and two-factor authentication is mandatory. Use the VPN whenever you work outside the office. Installing private software is not permitted.',
  'Meeting rooms and visitors\nReserve meeting rooms in the shared calendar. Visitors sign in at reception and wear a visitor badge. They must be accompanied at all times. Parking spaces for guests are behind the building; ask reception for a permit. Catering for meetings is ordered from the canteen two days ahead.',
  'Data protection\nCustomer data must not leave company systems. Encrypt files before you send them to partners. Report a suspected data breach to the security officer within one hour. Confidential papers go into the locked bins. Gifts from suppliers worth more than 50 euros must be declined.',
  'Training and benefits\nEvery employee has a training budget of 1,000 euros a year. Language courses are free. The company contributes 5 percent of your salary to the pension plan. We subsidise gym membership with 20 euros a month and offer a free eye test every two years.',
  'Leaving the company\nThe notice period is one month during probation and three months afterwards. Return your laptop, badge and keys on your last day. Unused leave is paid out with the final salary. Human resources issues a reference letter on request.',
];

/**
 * Pages count from 1 while the list counts from 0: the text at index 1 becomes page 2.
 */
const pagesOf = (docId: string, docTitle: string, texts: readonly string[]): readonly Page[] =>
  texts.map((text, index) => ({ docId, docTitle, page: index + 1, text }));

/**
 * Both languages form one list of 22 pages, told apart by docId because page numbers repeat. When
 * rank is given the whole list, average length and rarity are taken over both: a term on a single
 * page weighs about 2.73 among 22 pages, but about 1.99 among the ten English ones alone. Adding
 * pages in one language therefore shifts scores in the other too.
 */
export const handbook: readonly Page[] = [
  ...pagesOf('zh', '员工手册', chinese),
  ...pagesOf('en', 'Staff handbook', english),
];
