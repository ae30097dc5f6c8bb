// Answers what the agent of a session without a chat wants to do: by the rules at once, where they decide, else with what a
// person says to the card that then appears.

import type { ApprovalEngine } from '../approvals/ruleEngine.ts';
import type { PermissionRequestPayload } from './protocol/permissionRequest.ts';
import type { EngineSession } from './session.ts';

export type ApprovalRules = Pick<ApprovalEngine, 'evaluate' | 'submit'>;

export interface Asker {
  readonly roleId?: string | undefined;
  readonly cwd?: string | undefined;
}

/** Gives how risky it is when a person has to decide, and nothing when it is decided. */
export function judgePermission(
  rules: ApprovalRules,
  session: Pick<EngineSession, 'sessionId' | 'respondToPermission'>,
  request: PermissionRequestPayload,
  { roleId, cwd = request.cwd }: Asker = {},
): 'high' | 'low' | undefined {
  const { requestId, toolName, toolInput } = request;
  const { level, denied, reason } = rules.evaluate(toolName, toolInput, { ...(cwd && { cwd }) });
  if (denied || level === 'auto') {
    session.respondToPermission(requestId, !denied, denied ? { reason } : {});
    return undefined;
  }
  rules.submit({
    toolName,
    toolInput,
    description: request.description || toolName,
    level,
    sessionId: session.sessionId,
    permissionRequestId: requestId,
    ...(roleId && { roleId }),
    ...(cwd && { cwd }),
  });
  return level === 'elevated' ? 'high' : 'low';
}
