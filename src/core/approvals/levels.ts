// How a tool call gets permission: "auto" runs at once, the others ask a person, "elevated" for dangerous actions.

import type { ApprovalLevel } from '../../bridge/vocabulary/approvals.ts';

export type { ApprovalLevel };

export const LEVEL_RANK: Readonly<Record<ApprovalLevel, number>> = { auto: 0, normal: 1, elevated: 2 };

export const isApprovalLevel = (value: unknown): value is ApprovalLevel =>
  typeof value === 'string' && Object.hasOwn(LEVEL_RANK, value);

export const maxLevel = (one: ApprovalLevel, other: ApprovalLevel): ApprovalLevel =>
  LEVEL_RANK[other] > LEVEL_RANK[one] ? other : one;
