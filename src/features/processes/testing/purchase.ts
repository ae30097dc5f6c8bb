// A real process for tests: somebody wants to buy something, in Saudi Arabia or the Emirates.

import type { ProcessDefinition } from '../definition/definition.ts';
import type { RegionRule } from '../regions/rules.ts';

/**
 * The process has two countries, so a reference such as `[[rule:vat.rate]]` is filled with one
 * value for each. That id stands both in the goal of `tax` and in `ruleRefs`; expiredRuleRefs
 * looks only at the list, so the two have to be kept in step. The `${…}` marks are in single
 * quotes, so they stay as literal text in the definition. `advice` waits for three steps, of which
 * `compare` is optional, and `order` comes after a person's approval. `legal` is in the catalog
 * only, not among the steps.
 */
export const purchase: ProcessDefinition = {
  id: 'purchase_approval',
  version: '1.0.0',
  tier: 'L2',
  title: '采购审批',
  description: '从采购申请到下单：核对报价和税额，由负责人批准。',
  intents: ['帮我走一下采购审批', '采购申请要批准', '申请买设备'],
  params: [
    { key: 'item', label: '采购内容', type: 'string', required: true },
    { key: 'amount', label: '金额', type: 'number', required: true },
    { key: 'month', label: '月份', type: 'date' },
    { key: 'urgency', label: '紧急程度', type: 'enum', options: ['一般', '紧急'] },
  ],
  slots: [
    { id: 'buyer', capability: '采购比价', keywords: ['采购', '比价'], departments: ['采购部'] },
    { id: 'accountant', capability: '税额核对', keywords: ['税', '财务'], departments: ['财务部'] },
    { id: 'writer', capability: '审批说明', keywords: ['文案', '行政'], departments: ['行政部'] },
  ],
  steps: [
    {
      id: 'quotes',
      title: '收集报价',
      goal: '收集「${item}」的报价',
      kind: 'llm_call',
      slot: 'buyer',
      after: [],
      modelTier: 'economy',
    },
    {
      ...{ id: 'compare', title: '比价', kind: 'llm_call', slot: 'buyer', after: ['quotes'], optional: true },
      ...{ goal: '比较 ${node_quotes_result}', modelTier: 'reasoning' },
    },
    {
      ...{
        id: 'tax',
        title: '核对税额',
        kind: 'llm_call',
        slot: 'accountant',
        after: ['quotes'],
        citation: '第十二条',
      },
      ...{ goal: '按税率 [[rule:vat.rate]] 核对 ${amount} 的税额，属于${month}账期', modelTier: 'reasoning' },
    },
    {
      ...{ id: 'advice', title: '审批说明', kind: 'llm_call', slot: 'writer', after: ['quotes', 'compare', 'tax'] },
      ...{ goal: '根据 ${node_compare_result} 和 ${node_tax_result} 写审批说明', modelTier: 'writing' },
    },
    { id: 'approve', title: '负责人批准', goal: '是否批准采购「${item}」？', kind: 'human_confirm', after: ['advice'] },
    {
      ...{ id: 'order', title: '下单', kind: 'tool_call', after: ['approve'], toolName: 'erp_order' },
      toolInput: { item: '${item}', amount: '${amount}' },
      settings: { sideEffect: { businessKey: 'order-${item}' } },
    },
  ],
  catalog: [
    {
      id: 'legal',
      title: '合同审查',
      goal: '审查合同',
      kind: 'llm_call',
      slot: 'writer',
      after: ['compare'],
      modelTier: 'reasoning',
    },
  ],
  minSeats: 1,
  scope: 'regional',
  jurisdiction: ['SA', 'AE'],
  effectiveFrom: '2024-01-01',
  regulationRefs: [
    {
      issuer: 'ZATCA',
      title: 'VAT Law',
      clause: 'Article 12',
      language: 'ar',
      originalText: 'نظام ضريبة القيمة المضافة',
    },
  ],
  ruleRefs: ['vat.rate'],
  provenance: { source: '采购管理制度' },
  translations: {
    'en-US': {
      title: 'Purchase approval',
      intents: ['approve a purchase'],
      steps: { quotes: { title: 'Collect quotes', goal: '' } },
    },
  },
};

/**
 * A version of one and the same rule id. `days` is spread last, so it replaces whatever stands
 * before it; without it the version holds from 2018-01-01 and has no last day.
 */
const rate = (jurisdiction: string, version: string, value: string, days: Partial<RegionRule> = {}): RegionRule => ({
  ...{ id: 'vat.rate', version, jurisdiction, effectiveFrom: '2018-01-01', label: '增值税税率', value, unit: '%' },
  source: { issuer: 'ZATCA', title: 'VAT Law', clause: '第十二条', language: 'ar' },
  ...days,
});

/**
 * From 2020-07-01 both versions of SA are in force, as "9" has no last day, and resolveRule takes
 * the higher one: "10", with 15. Compared as plain strings, "9" would win. On 2019-05-01 only "9"
 * holds for SA, with 5.
 */
export const rules: readonly RegionRule[] = [
  rate('SA', '9', '5'),
  rate('SA', '10', '15', { effectiveFrom: '2020-07-01' }),
  rate('AE', '11', '5'),
];
