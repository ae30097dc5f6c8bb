// The business directions of the employees that are shipped with the application, by role id.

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
