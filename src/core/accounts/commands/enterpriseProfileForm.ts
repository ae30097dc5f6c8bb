// The enterprise profile as people fill it in, and what may be wrong with it.

import { record, text } from '../../../base/loose.ts';
import { i18nKey } from '../../../base/texts/translate.ts';
import type { EnterpriseLead } from '../../../bridge/requests/account.ts';
import { isEmail } from './credentialForms.ts';

/** The fields of a profile, with the most characters that each may have. */
const LIMITS = {
  companyName: 100,
  creditCode: 32,
  region: 100,
  industry: 40,
  scale: 40,
  contactName: 50,
  contactPhone: 40,
  contactEmail: 254,
} as const satisfies Readonly<Record<keyof EnterpriseLead, number>>;

export const ENTERPRISE_LEAD_INDUSTRIES: readonly string[] = [
  '制造业',
  '批发零售',
  '互联网与软件',
  '金融',
  '教育',
  '医疗健康',
  '建筑与房地产',
  '交通物流',
  '餐饮住宿',
  '文化传媒',
  '专业服务',
  '农林牧渔',
  '能源环保',
  '政府与公益组织',
  '其他',
];

/** How many people work there. */
export const ENTERPRISE_LEAD_SCALES: readonly string[] = ['1-19', '20-99', '100-499', '500-999', '1000+'];

/** In the order in which people are told. */
const faults: readonly (readonly [message: string, isIn: (lead: EnterpriseLead) => boolean])[] = [
  [i18nKey('请填写企业名称'), ({ companyName }) => companyName === ''],
  [
    i18nKey('统一社会信用代码应为 18 位数字或字母'),
    ({ creditCode }) => creditCode !== '' && !/^[0-9A-Z]{18}$/.test(creditCode),
  ],
  [i18nKey('请填写所在地区'), ({ region }) => region === ''],
  [i18nKey('请选择所属行业'), ({ industry }) => !ENTERPRISE_LEAD_INDUSTRIES.includes(industry)],
  [i18nKey('请选择企业规模'), ({ scale }) => scale !== '' && !ENTERPRISE_LEAD_SCALES.includes(scale)],
  [i18nKey('请填写联系人'), ({ contactName }) => contactName === ''],
  [i18nKey('请填写正确的联系电话'), ({ contactPhone }) => !/^(?=.*\d)[\d+ -]{6,20}$/.test(contactPhone)],
  [i18nKey('邮箱格式不正确'), ({ contactEmail }) => contactEmail !== '' && !isEmail(contactEmail)],
];

/** Gives the profile in the form in which it is saved, or a message that is still to be translated. */
export function validateEnterpriseLead(
  raw: unknown,
): { readonly ok: true; readonly value: EnterpriseLead } | { readonly ok: false; readonly error: string } {
  const typed = record(raw);
  const entries = Object.entries(LIMITS).map(([field, limit]) => [field, text(typed[field]).trim(), limit] as const);
  if (entries.some(([, value, limit]) => value.length > limit)) return { ok: false, error: i18nKey('填写的内容过长') };
  const lead = Object.fromEntries(entries) as EnterpriseLead;
  const value = { ...lead, creditCode: lead.creditCode.toUpperCase() };
  const fault = faults.find(([, isIn]) => isIn(value));
  return fault ? { ok: false, error: fault[0] } : { ok: true, value };
}
