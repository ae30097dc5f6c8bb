// What AI employees want to do and may not do unasked: the requests that wait for the user's decision.

import { computed, shallowReactive } from 'vue';
import { TOOL_ROWS } from '../../agent/contract.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { APPROVAL_DECISIONS } from '../../src/bridge/vocabulary/approvals.ts';
import { type Answer, type ApprovalRequest, type Outcome, type PermissionRequest, quorvane } from '../bridge.ts';

export interface Approval {
  readonly request: ApprovalRequest;
  readonly answer: (answer: Answer) => Promise<Outcome>;
}

const waiting = shallowReactive(new Map<string, Approval>());

/** Oldest first. */
export const pendingApprovals = computed<readonly Approval[]>(() => [...waiting.values()]);

/** Also those that belong to no conversation. */
export const pendingFor = (conversationId: string): readonly Approval[] =>
  pendingApprovals.value.filter(({ request }) => (request.conversationId ?? conversationId) === conversationId);

/** What "allow in this chat" covers, as the main process remembers it. */
export function grantOf({ toolName, subject }: ApprovalRequest): string {
  if (TOOL_ROWS.get(toolName)?.does === 'runs') return i18nKey('这个对话里不再问这条命令');
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(subject)) return i18nKey('这个对话里都允许访问这个网站');
  return i18nKey('这个对话里不再问同样的操作');
}

/** Gives the function that ends it. */
export function followApprovals(): () => void {
  const { approvals, conversation, conversationRuntime } = quorvane;
  const endings = [
    approvals.onRequested(show),
    approvals.onSettled(({ id }) => waiting.delete(id)),
    conversation.onPermissionRequest((permission) => {
      if (!permission.held) showDirect(permission);
    }),
    conversationRuntime.onRuntimeEvent((event) => {
      if (event.kind === 'request-closed') waiting.delete(event.requestId);
    }),
  ];
  return () => {
    for (const end of endings) end();
    waiting.clear();
  };
}

export async function readApprovals(): Promise<void> {
  for (const request of await quorvane.approvals.listPending()) show(request);
}

function show(request: ApprovalRequest): void {
  const { id } = request;
  waiting.set(id, { request, answer: (answer) => quorvane.approvals.respond({ ...answer, id }) });
}

/** A request that the approval gate doesn't hold is answered to the agent itself. */
function showDirect(permission: PermissionRequest): void {
  const { conversationId, requestId, toolInput, description = '', availableDecisions: offered } = permission;
  const subject = typeof toolInput === 'string' ? toolInput : JSON.stringify(toolInput ?? {}, null, 2);
  waiting.set(requestId, {
    request: {
      ...permission,
      id: requestId,
      subject,
      reason: description,
      level: 'normal',
      createdAt: Date.now(),
      availableDecisions: offered && APPROVAL_DECISIONS.filter((decision) => offered.includes(decision)),
    },
    answer: async (answer) => {
      const outcome = await quorvane.conversation.permissionRespond({ ...answer, id: conversationId, requestId });
      if (outcome.ok) waiting.delete(requestId);
      return outcome;
    },
  });
}
