// Brings a decision about a request for leave to the turn of a workflow that waits for it.

import type { WireDecision } from '../../../core/approvals/bridges/engineQueue.ts';

export type PermissionResolver = (approved: boolean, detail?: WireDecision) => void;

/** By request id, of all runs. */
const waiting = new Map<string, PermissionResolver>();

export function registerWorkflowPermission(requestId: string, resolver: PermissionResolver): void {
  waiting.set(requestId, resolver);
}

/** The turn has ended, or no longer needs it. */
export function clearWorkflowPermission(requestId: string): void {
  waiting.delete(requestId);
}

/** False when no turn waits for it any more. */
export function resolveWorkflowPermission(requestId: string, approved: boolean, detail?: WireDecision): boolean {
  const resolver = waiting.get(requestId);
  waiting.delete(requestId);
  resolver?.(approved, detail);
  return resolver !== undefined;
}
