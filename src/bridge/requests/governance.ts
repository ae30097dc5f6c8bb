// What an administrator sees: how far the company's policy has come, how much a tool may tell an agent, and the trail of
// what happened.

export interface GovernanceRequests {
  POLICY_SYNC_STATUS: { gets: PolicySyncStatusDto };
  AGENT_TOOL_OUTPUT_CAP_GET: { gets: ToolOutputCapState };
  /** Without a number the agent's own limit holds. */
  AGENT_TOOL_OUTPUT_CAP_SET: { asks: { readonly chars: number | null }; gets: ToolOutputCapState };
  /** Newest first. */
  AUDIT_LIST: {
    asks: { readonly limit?: number; readonly since?: number; readonly action?: string };
    gets: readonly AuditEntryDto[];
  };
  /** Asks the person where to. */
  AUDIT_EXPORT: { gets: AuditExportResult };
}

export interface PolicyFile {
  readonly name: string;
  readonly exists: boolean;
  /** Milliseconds since 1970. */
  readonly updatedAt?: number;
  readonly bytes?: number;
}

export interface PolicySyncStatusDto {
  readonly agentHome: string | null;
  /** The documents by which the agent judges by itself. */
  readonly files: readonly PolicyFile[];
  readonly execRulesVersion: string;
  /** Whether the agent takes such documents. */
  readonly agentPolicySync: boolean;
  /** What the agent says that it applies. */
  readonly agentReport?: unknown;
  readonly cloud?: CloudPolicyState;
  /** Where a company decides anything. */
  readonly company?: CompanyState;
  readonly localAutomation: { readonly gateClosed: boolean; readonly pausedJobs: number };
  readonly readOnlySubpaths?: { readonly patterns: readonly string[]; readonly onMatch: 'ask' | 'deny' };
}

/** In people's words. */
export interface CompanyState {
  /** Who or what says so. */
  readonly policy: string;
  /** What nobody can change here. */
  readonly locked: readonly string[];
  /** Why it is stricter than the company may have meant. */
  readonly problem?: string;
  /** What was put back or left out. */
  readonly remarks: readonly string[];
}

export interface CloudPolicyState {
  readonly status: string;
  readonly source?: string;
  /** Milliseconds since 1970. */
  readonly expiresAt?: number;
  /** For people. */
  readonly message?: string;
}

export interface ToolOutputCapState {
  /** Nothing when the agent's own limit holds. */
  readonly chars: number | null;
  readonly hardCap: number;
  readonly minCap: number;
  readonly locked: boolean;
  readonly lockedBy?: string;
  readonly unavailable?: true;
}

export interface AuditEntryDto {
  /** Milliseconds since 1970. */
  readonly at: number;
  readonly actor: string;
  readonly action: string;
  readonly result: 'allow' | 'deny' | 'ok' | 'fail';
  readonly subject?: string;
  readonly reason?: string;
  readonly sessionId?: string;
  readonly source?: string;
  /** For people. */
  readonly labels: { readonly action: string; readonly subject: string; readonly reason: string };
}

export interface AuditExportResult {
  readonly ok: boolean;
  readonly path?: string;
  readonly canceled?: true;
  readonly message?: string;
}
