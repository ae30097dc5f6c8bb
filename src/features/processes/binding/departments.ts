// Departments as processes, role files and people call them.

import { normalized } from './affinity.ts';

/** Names of departments, which may end in 部, and what role files call them. */
const DEPT_ALIASES: readonly (readonly [names: string, departments: string])[] = [
  ['财务 会计 税务 财会', 'finance'],
  ['市场 营销', 'marketing paid-media'],
  ['运营', 'marketing strategy'],
  ['数据 战略 战略运营', 'strategy'],
  ['销售', 'sales'],
  ['法务', 'legal'],
  ['人事 人力资源 人力', 'hr'],
  ['技术 研发 工程', 'engineering'],
  ['测试', 'testing'],
  ['产品', 'product'],
  ['设计', 'design'],
  ['供应链 采购', 'supply-chain'],
  ['客服', 'support'],
  ['项目管理', 'project-management'],
  ['安全', 'security'],
];

const aliases: ReadonlyMap<string, readonly string[]> = new Map(
  DEPT_ALIASES.flatMap(([names, departments]) => names.split(' ').map((name) => [name, departments.split(' ')])),
);

function formsOf(department: string | undefined): ReadonlySet<string> {
  const name = normalized(department)
    .trim()
    .replace(/部门?$/, '');
  return new Set(name === '' ? [] : [name, ...(aliases.get(name) ?? [])]);
}

export const deptMatches = (ofSlot: string, ofRole: string | undefined): boolean =>
  !formsOf(ofSlot).isDisjointFrom(formsOf(ofRole));
