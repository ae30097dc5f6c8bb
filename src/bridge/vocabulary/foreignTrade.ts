// The foreign-trade desk: its modules in order.

export const FT_MODULE_KEYS = [
  'platform',
  'prospect',
  'inquiry',
  'background',
  'followup',
  'content',
  'social',
  'quote',
  'order',
  'report',
] as const;
