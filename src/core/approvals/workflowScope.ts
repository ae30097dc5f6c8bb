// Which workflow run an engine session works for at the moment, so that what the session asks counts as the run's.

import type { ConversationMode } from './modes.ts';

export interface WorkflowApprovalScope {
  readonly runId: string;
  readonly nodeId?: string | undefined;
  readonly conversationId?: string | undefined;
  readonly permissionMode?: ConversationMode | undefined;
}

const workflowApprovalSessions = new Map<string, WorkflowApprovalScope>();

/** Gives the function that ends it; a later registration of the same session stays. */
export function registerWorkflowApprovalSession(sessionId: string, scope: WorkflowApprovalScope): () => void {
  if (!sessionId || !scope.runId) return () => {};
  workflowApprovalSessions.set(sessionId, scope);
  return () => {
    if (workflowApprovalSessions.get(sessionId) === scope) workflowApprovalSessions.delete(sessionId);
  };
}

export const workflowScopeOf = (sessionId: string | undefined): WorkflowApprovalScope | undefined =>
  workflowApprovalSessions.get(sessionId ?? '');
