// The approval-flow desk: the systems that its sheets come from, what their columns mean, and why a flow is late.

export const FS_SYSTEMS = ['OA', '费控', 'CSS'] as const;
export const FS_FLOW_ROLES = [
  'flowNo',
  'flowName',
  'feeType',
  'title',
  'initiator',
  'dept',
  'status',
  'startAt',
  'endAt',
  'amount',
  'currentNode',
  'currentHandler',
] as const;
export const FS_NODE_ROLES = ['node', 'handler', 'nodeStart', 'nodeEnd'] as const;
export const FS_ROSTER_ROLES = ['name', 'dept', 'email', 'identity'] as const;
export const FS_REASON_CATEGORIES = [
  'materials',
  'absence',
  'cross_dept',
  'external',
  'system',
  'design',
  'other',
] as const;
