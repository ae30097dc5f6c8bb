// What the results of steps and runs are worth, in the words that people read.

import { i18nKey, t } from '../../src/base/texts/translate.ts';
import type { NodeVerdict } from '../../src/bridge/requests/taskRuns.ts';
import type { RunVerdict } from '../../src/bridge/requests/tasks.ts';

/** What passed needs no word. */
const ofStep: Readonly<Record<NodeVerdict['status'], string>> = {
  passed: '',
  not_checked: '',
  passed_with_notes: i18nKey('通过，有备注'),
  accepted_by_human: i18nKey('你已接受'),
  skipped: i18nKey('已跳过'),
  failed: i18nKey('没有通过检查'),
  failed_advisory: i18nKey('已交付，还有欠缺'),
};

export function verdictName({ status, unattended }: NodeVerdict): string {
  if (status === 'accepted_by_human' && unattended) return t('没人确认，已按默认接受');
  return ofStep[status] ? t(ofStep[status]) : '';
}

export const OVERALL: Readonly<Record<RunVerdict['overall'], string>> = {
  qualified: i18nKey('达到了要求'),
  unqualified: i18nKey('还没有达到要求'),
  pending: i18nKey('正在检查结果…'),
  not_applicable: i18nKey('这次运行没有检查'),
};
