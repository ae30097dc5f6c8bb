// What the kinds of a checklist's items are called, on pages and to employees.

import { i18nKey, t } from '../../base/texts/translate.ts';
import type { RequirementItem, RequirementKind } from '../requests/taskRequirements.ts';

const KIND_LABELS: Readonly<Record<RequirementKind, string>> = {
  need: i18nKey('需求点'),
  constraint: i18nKey('约束'),
  deliverable: i18nKey('交付物'),
  acceptance: i18nKey('验收标准'),
  step: i18nKey('步骤'),
};

export const kindLabel = (kind: RequirementKind): string => t(KIND_LABELS[kind]);
export const priorityLabel = (priority: RequirementItem['priority']): string =>
  priority === 'must' ? t('必须') : t('尽量');
/** Nobody said it. */
export const presumedLabel = (): string => t('推定');
