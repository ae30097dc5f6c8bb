// How much an employee may do unasked, in words for people. Strictest first.

import { i18nKey } from '../../src/base/texts/translate.ts';
import type { Mode } from '../bridge.ts';
import type { IconName } from '../parts/icons.ts';

interface ModeWords {
  readonly mode: Mode;
  readonly icon: IconName;
  readonly name: string;
  readonly meaning: string;
  /** Nothing is changed, so the tools for that are withheld. */
  readonly isReadOnly?: true;
}

export const modes: readonly ModeWords[] = [
  {
    mode: 'ask',
    icon: 'eye',
    name: i18nKey('只看不改'),
    meaning: i18nKey('只查资料、回答问题，不改动任何东西'),
    isReadOnly: true,
  },
  {
    mode: 'plan',
    icon: 'list',
    name: i18nKey('先出方案'),
    meaning: i18nKey('先了解情况，给出分步方案，暂不动手'),
    isReadOnly: true,
  },
  {
    mode: 'craft',
    icon: 'edit',
    name: i18nKey('需要时问我'),
    meaning: i18nKey('直接修改工作文件夹里的文件，做其他改动前先问你'),
  },
  {
    mode: 'expert',
    icon: 'bolt',
    name: i18nKey('自动执行'),
    meaning: i18nKey('自己把事情做完，只有危险操作才问你'),
  },
];
