// What plans say of a step beside its name, and under which words.

import { containsHanText } from '../../../../base/texts/hanText.ts';
import { clean, plain } from './markup.ts';

export interface PlanField {
  /** As the plan puts it. */
  readonly key: string;
  readonly value: string;
}

export type FieldKind = 'executor' | 'goal' | 'tools' | 'inputs' | 'deliverable' | 'acceptance' | 'depends';

const KEYS: readonly (readonly [FieldKind, RegExp])[] = [
  [
    'executor',
    /^(?:执行者|执行人|执行方|执行|负责人|负责|责任人|谁做|谁来做|owner|executor|assignee|responsible|who)$/i,
  ],
  ['goal', /^(?:目标|任务目标|步骤目标|目的|goals?|objectives?)$/i],
  ['tools', /^(?:工具|所用工具|使用工具|tools?)$/i],
  ['inputs', /^(?:需要?客户提供|客户提供|客户输入|客户材料|需要?你提供|customer inputs?|from (?:the )?customer)$/i],
  ['deliverable', /^(?:交付物?|产出物?|输出|成果|deliverables?|outputs?|results?)$/i],
  ['acceptance', /^(?:验收|验收标准|完成标准|检查标准|acceptance|acceptance criteria|done when)$/i],
  ['depends', /^(?:依赖|依赖步骤|前置|前置步骤|前置任务|前置条件|depends on|dependenc(?:y|ies)|predecessors?)$/i],
];

export const fieldKind = (key: string): FieldKind | undefined => {
  const word = plain(key);
  return KEYS.find(([, known]) => known.test(word))?.[0];
};

/** The keys under which goals and results stand, in the plan's own language. */
export const keysFor = (text: string) =>
  containsHanText(text)
    ? ({ goal: '目标', deliverable: '交付物', remark: '说明', owner: '执行者', separator: '，' } as const)
    : ({ goal: 'Goal', deliverable: 'Deliverables', remark: 'Notes', owner: 'Owner', separator: ', ' } as const);

const PAIR = /^\s*(?:[-*•]\s*)?\*{0,2}([^*：:|]{1,24}?)\*{0,2}\s*[：:]\s*\*{0,2}\s*(\S.*)$/;

/** "**目标**：写完", with or without a bullet. */
export function pairIn(line: string): PlanField | undefined {
  const [, key, value] = PAIR.exec(line) ?? [];
  return key === undefined || value === undefined ? undefined : { key: plain(key), value: clean(value) };
}

/** Only with a key that says something of a step. */
export function fieldIn(line: string): PlanField | undefined {
  const pair = pairIn(line);
  return pair && fieldKind(pair.key) ? pair : undefined;
}
