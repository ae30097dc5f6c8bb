// Approvals: what waits for a person's decision, and how much employees may do unasked.

import type {
  ApprovalDecision,
  ApprovalLevel,
  AutomationLevel,
  ConsequenceClass,
  ConversationMode,
} from '../vocabulary/approvals.ts';

export interface ApprovalRequests {
  APPROVAL_LIST_PENDING: { gets: readonly ApprovalRequest[] };
  APPROVAL_RESPOND: { asks: ApprovalAnswer & { readonly id: string }; gets: ApprovalResult };
  /** The person has opened the card: the asker now waits. */
  APPROVAL_AUTO_RELEASE_HOLD: { asks: { readonly id: string }; gets: { readonly ok: boolean } };

  APPROVAL_PENDING: { gets: readonly EngineApproval[] };
  APPROVAL_APPROVE: { asks: { readonly id: string }; gets: { readonly ok: boolean } };
  APPROVAL_REJECT: { asks: { readonly id: string }; gets: { readonly ok: boolean } };

  APPROVAL_GET_MODE: { gets: ConversationMode };
  APPROVAL_SET_MODE: { asks: { readonly mode: ConversationMode }; gets: ConversationMode };
  APPROVAL_GET_AUTOMATION_LEVEL: { gets: AutomationLevel };
  APPROVAL_SET_AUTOMATION_LEVEL: { asks: { readonly level: AutomationLevel }; gets: AutomationLevel };
  /** What unattended jobs may do: patterns like "Bash(npm test*)". */
  APPROVAL_UNATTENDED_GET: { gets: readonly string[] };
  APPROVAL_UNATTENDED_SET: { asks: { readonly preauthorized: readonly string[] }; gets: readonly string[] };
}

export interface ApprovalPushes {
  /** Also when a request that is known has changed. */
  APPROVAL_REQUESTED: ApprovalRequest;
  APPROVAL_STILL_WAITING: { readonly id: string; readonly waitedMs: number };
  APPROVAL_SETTLED: {
    readonly id: string;
    readonly approved: boolean;
    readonly cancelled?: true;
    readonly message?: string;
  };
  APPROVAL_EVENT: {
    readonly event: 'approval:pending' | 'approval:approved' | 'approval:rejected';
    readonly request: EngineApproval;
  };
}

export interface FileChange {
  readonly path: string;
  readonly diff: string;
}

export interface ConnectorCall {
  readonly id: string;
  readonly name: string;
  readonly tool: string;
}

/** What a model thinks of a request. */
export interface ReviewVerdict {
  readonly verdict: 'allow' | 'deny';
  readonly rationale: string;
}

/** What the card shows and which decisions it offers. Fields that don't apply are absent. */
export interface ApprovalRequest {
  readonly id: string;
  readonly runId?: string;
  readonly conversationId?: string;
  readonly sessionId?: string;
  readonly toolName: string;
  /** The real command, path or address; of a very long one the beginning and the end. Then the files behind links. */
  readonly subject: string;
  readonly level: ApprovalLevel;
  readonly reason: string;
  /** Milliseconds since 1970. */
  readonly createdAt: number;
  readonly subagentId?: string;
  readonly networkHost?: string;
  readonly justification?: string;
  readonly fileChanges?: readonly FileChange[];
  readonly connector?: ConnectorCall;
  /** A model judges the request at the moment. */
  readonly reviewing?: boolean;
  readonly review?: ReviewVerdict;
  readonly cwd?: string;
  /** When the asker settles the request by itself, and what it will do then. */
  readonly autoReleaseAt?: number;
  readonly autoReleaseLabel?: string;
  /** The person opened the card: the asker now waits. */
  readonly autoReleaseHeld?: true;
  readonly suggestedPrefix?: readonly string[];
  readonly availableDecisions?: readonly ApprovalDecision[];
  readonly consequence?: ConsequenceClass;
  /** The current step isn't meant to act on the outside world. */
  readonly outsideStepIntent?: true;
}

export interface ApprovalAnswer {
  readonly decision: ApprovalDecision;
  /** Why not, for the agent. */
  readonly reason?: string;
  /** Of "allow_prefix": the command words that may run from now on. */
  readonly prefix?: readonly string[];
  /** This connector tool is never asked about again. */
  readonly alwaysAllowTool?: boolean;
  /** The older form of `decision`, as `rememberForSession`. */
  readonly approved?: boolean;
  readonly rememberForSession?: boolean;
}

export interface ApprovalResult {
  readonly ok: boolean;
  readonly decision?: ApprovalDecision;
  /** The decision takes effect as less than was asked for: the message tells why. */
  readonly degraded?: true;
  readonly message?: string;
}

/** What the agent wants to do, in its own words. */
export interface PermissionRequestPayload {
  readonly requestId: string;
  readonly toolName: string;
  readonly description: string;
  /** The agent's own word, such as "low", "medium" or "high". */
  readonly riskLevel: string;
  /** As the agent sent it; a record as a rule. */
  readonly toolInput: unknown;
  readonly severity?: 'extreme' | 'high';
  readonly requestKind?: string;
  readonly cwd?: string;
  readonly justification?: string;
  /** Command words that could be allowed for good. */
  readonly suggestedPrefix?: readonly string[];
  readonly networkHost?: string;
  readonly availableDecisions?: readonly string[];
  readonly fileChanges?: readonly FileChange[];
  readonly turnId?: string;
  readonly subagentId?: string;
  readonly consequence?: ConsequenceClass;
}

/** An entry in the queue of the rule engine. */
export interface EngineApproval {
  readonly id: string;
  readonly status: 'pending' | 'approved' | 'rejected';
  readonly createdAt: number;
  readonly resolvedAt?: number;
  readonly resolvedBy?: string;
  readonly toolName: string;
  readonly toolInput: unknown;
  readonly description: string;
  readonly level: ApprovalLevel;
  readonly roleId?: string;
  readonly sessionId?: string;
  readonly conversationId?: string;
  /** The engine session's own id of the request, by which the answer finds its way back. */
  readonly permissionRequestId?: string;
  readonly cwd?: string;
  readonly subagentId?: string;
  readonly networkHost?: string;
  readonly justification?: string;
  readonly suggestedPrefix?: readonly string[];
  readonly availableDecisions?: readonly string[];
  readonly fileChanges?: readonly FileChange[];
  readonly consequence?: { readonly cls: ConsequenceClass; readonly note?: string };
  /** When the caller declines the request by itself, in milliseconds since 1970. */
  readonly autoReleaseAt?: number;
  readonly autoReleaseLabel?: string;
}
