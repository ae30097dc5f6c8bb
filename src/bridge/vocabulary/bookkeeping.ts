// The bookkeeping assistant: its modules in order, and those that each kind of business sees.

export const FA_MODULE_KEYS = [
  'voucher',
  'tax',
  'filing',
  'expense',
  'reconcile',
  'statements',
  'risk',
  'budget',
  'cost',
  'contract',
  'qa',
] as const;

export const FA_PACKAGE_MODULES = {
  micro: ['voucher', 'expense', 'qa', 'statements'],
  agency: ['voucher', 'tax', 'filing', 'reconcile', 'risk'],
  manufacturing: FA_MODULE_KEYS,
} as const;
