// How much AI employees may do unasked, as far as the company allows it.

import { CodedError } from '../../base/codedError.ts';
import { t } from '../../base/texts/translate.ts';
import { AUTOMATION_LEVELS } from '../../bridge/vocabulary/approvals.ts';
import type { CompanyDecision } from '../accounts/companyRules.ts';
import { ALL_CONVERSATION_MODES, type AutomationLevel, automationOfMode, type ConversationMode } from './modes.ts';

const STRICTEST_MODE = 'ask' satisfies ConversationMode;

/** At least the strictest, strictest first. */
export function allowedModes({ value, allowed }: CompanyDecision): readonly ConversationMode[] {
  const left = value === undefined ? allowed : [value];
  const modes = ALL_CONVERSATION_MODES.filter((mode) => left?.includes(mode) ?? true);
  return modes.length > 0 ? modes : [STRICTEST_MODE];
}

/** Where it isn't allowed, the next stricter mode that is. A mode stricter than all of them stays. */
export function modeWithin(allowed: readonly ConversationMode[], wanted: ConversationMode): ConversationMode {
  const upToWanted = ALL_CONVERSATION_MODES.slice(0, ALL_CONVERSATION_MODES.indexOf(wanted) + 1);
  return upToWanted.findLast((mode) => allowed.includes(mode)) ?? wanted;
}

/** At most that of the freest mode. */
export function levelWithin(allowed: readonly ConversationMode[], wanted: AutomationLevel): AutomationLevel {
  const freest = automationOfMode(allowed.at(-1));
  return AUTOMATION_LEVELS.find((level) => level === wanted || level === freest) ?? freest;
}

export function modeRefusal(source: string | undefined): CodedError {
  const message = source
    ? t('企业策略不允许切换到该权限档（来源：{source}）', { source })
    : t('企业策略不允许切换到该权限档');
  return new CodedError('MODE_NOT_ALLOWED', message);
}
