// The business directions of the employees that are shipped with the application, by role id, and what people call whoever
// works there.

import { i18nKey } from '../../../base/texts/translate.ts';

export const DEPARTMENTS: Readonly<Record<string, string>> = {
  'data-analyst': i18nKey('数据'),
  'engineering-software-engineer': i18nKey('研发'),
  'finance-analyst': i18nKey('财务'),
  'hr-partner': i18nKey('人事'),
  'legal-contract-reviewer': i18nKey('法务'),
  'marketing-copywriter': i18nKey('市场'),
  'office-meeting-secretary': i18nKey('行政'),
  'sales-advisor': i18nKey('销售'),
};

/** By the department's source text. Words that mean much else are left out. */
const COLLEAGUES: Readonly<Record<string, readonly string[]>> = {
  财务: [
    '财务',
    '会计',
    'finance',
    'accounting',
    'accountant',
    'المالية',
    'القسم المالي',
    'المحاسب',
    'المحاسبة',
    'tài chính',
    'kế toán',
    'kewangan',
    'akauntan',
  ],
  法务: [
    '法务',
    '律师',
    'legal',
    'lawyer',
    'القسم القانوني',
    'القانونية',
    'الشؤون القانونية',
    'المحامي',
    'pháp chế',
    'pháp lý',
    'luật sư',
    'perundangan',
    'peguam',
  ],
  人事: ['人事', '人力资源', 'hr', 'human resources', 'الموارد البشرية', 'nhân sự', 'sumber manusia'],
  市场: ['市场', '市场营销', '营销', 'marketing', 'التسويق', 'tiếp thị', 'pemasaran'],
  行政: ['行政', '秘书', 'secretary', 'السكرتير', 'السكرتيرة', 'thư ký', 'setiausaha'],
  销售: ['销售', 'sales', 'المبيعات', 'kinh doanh', 'bán hàng', 'jualan'],
  数据: ['数据分析', '数据', 'data analyst', 'محلل البيانات', 'phân tích dữ liệu', 'penganalisis data'],
  研发: [
    '研发',
    '技术',
    '开发',
    '程序员',
    '工程师',
    'engineering',
    'engineer',
    'developer',
    'الهندسة',
    'المهندس',
    'المبرمج',
    'kỹ thuật',
    'kỹ sư',
    'lập trình viên',
    'kejuruteraan',
    'jurutera',
  ],
};

/** `department`: its source text. */
export const colleagueNames = (department: string): readonly string[] =>
  Object.hasOwn(COLLEAGUES, department) ? (COLLEAGUES[department] ?? []) : [];
