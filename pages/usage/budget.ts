// The limits that people set for what their AI employees cost, and the news that one of them is reached.

import { shallowRef } from 'vue';
import { i18nKey, t } from '../../src/base/texts/translate.ts';
import type { BudgetAlert, BudgetPeriod } from '../../src/bridge/requests/usage.ts';
import { quorvane } from '../bridge.ts';
import { tell } from '../notices.ts';
import { yuan } from './amounts.ts';

const sentences: Readonly<Record<BudgetPeriod, string>> = {
  daily: i18nKey('AI 员工今天用了 {actual}，已达到你设的每日预算 {limit}'),
  weekly: i18nKey('AI 员工本周用了 {actual}，已达到你设的每周预算 {limit}'),
  monthly: i18nKey('AI 员工本月用了 {actual}，已达到你设的每月预算 {limit}'),
};

/** Until people have looked at what was used. */
export const hasBudgetNews = shallowRef(false);

/** Gives the function that ends it. */
export const followBudget = (): (() => void) =>
  quorvane.onTokenBudgetAlert(({ period, actual, limit }: BudgetAlert) => {
    hasBudgetNews.value = true;
    tell(t(sentences[period], { actual: yuan(actual), limit: yuan(limit) }));
  });
