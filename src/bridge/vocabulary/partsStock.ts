// The parts desk: its data sets with their columns, and how it sorts parts by what their stock needs.

import { optional, required } from './columns.ts';

/**
 * The states stagnant and redundant are spelt the same in PA_PLAN_GROUPS; the other three have no
 * group of their name.
 */
export const PA_STATES = ['out_of_stock', 'at_risk', 'stagnant', 'redundant', 'healthy'] as const;

export const PA_DATASETS = ['monthly', 'yearly', 'leadTime', 'inTransit', 'stock'] as const;
/**
 * partNo is required in every set, so rows of different sheets can be joined by it.
 */
export const PA_DATASET_ROLES = {
  monthly: [required('partNo'), optional('partName'), required('month'), required('shipQty')],
  yearly: [required('partNo'), optional('partName'), required('year'), required('shipQty')],
  leadTime: [required('partNo'), required('leadDays'), optional('moq'), optional('unitPrice'), optional('supplier')],
  inTransit: [required('partNo'), required('transitQty'), optional('eta'), optional('orderNo'), optional('supplier')],
  stock: [required('partNo'), optional('partName'), required('stockQty'), optional('warehouse'), optional('unitPrice')],
} as const;

export const PA_PLAN_GROUPS = ['shortage_none', 'shortage_transit', 'stagnant', 'redundant'] as const;
/**
 * A subset of PA_PLAN_GROUPS, written out again: a key renamed there must be renamed here.
 */
export const PA_BLOCKING_GROUPS = ['shortage_none', 'shortage_transit'] as const;
