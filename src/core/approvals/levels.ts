// How a tool call gets permission: "auto" runs at once, the others ask a person, "elevated" for dangerous actions.

export const LEVEL_RANK = { auto: 0, normal: 1, elevated: 2 } as const;
export type ApprovalLevel = keyof typeof LEVEL_RANK;

export const isApprovalLevel = (value: unknown): value is ApprovalLevel =>
  typeof value === 'string' && Object.hasOwn(LEVEL_RANK, value);

export const maxLevel = (one: ApprovalLevel, other: ApprovalLevel): ApprovalLevel =>
  LEVEL_RANK[other] > LEVEL_RANK[one] ? other : one;
