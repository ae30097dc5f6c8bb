// What people who are new here do first, a row each.

import { i18nKey } from '../../base/texts/translate.ts';

export interface Step {
  /**
   * This is what gets stored as completed, so a step whose id changes counts as not taken for
   * everybody. The title is a translation key, turned into text when a page asks.
   */
  readonly id: string;
  readonly title: string;
  readonly address: string;
}

export interface Scenario {
  readonly id: string;
  readonly steps: readonly Step[];
}

export const FIRST_STEPS = 'first-steps';

export const SCENARIOS: readonly Scenario[] = [
  {
    id: FIRST_STEPS,
    steps: [
      { id: 'models', title: i18nKey('看看 AI 用的是哪个模型'), address: '/settings?section=ai-models' },
      { id: 'notices', title: i18nKey('决定 AI 什么时候通知你'), address: '/settings?section=notify' },
      { id: 'keys', title: i18nKey('看看有哪些快捷键'), address: '/settings?section=keys' },
    ],
  },
];
