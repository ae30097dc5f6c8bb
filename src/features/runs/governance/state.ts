// What a run remembers of its checks, among its variables. Plain data: it is kept with the run and read after a restart.

import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { SpendCap } from '../../tasks/spending/cap.ts';

/** By step id, as all maps here. */
export interface GovState {
  readonly v: 1;
  verdicts: Record<string, NodeVerdict>;
  meters: Record<string, MeterRecord>;
  toolMemory: StoredToolMemory;
  /** The last finished attempt of each step, and the file that says what it changed. */
  snapshots: Record<string, { readonly attempt: number; readonly manifest: string }>;
  flags: GovernanceFlag[];
  runBudget: { grantedMs: number; usedMs: number };
  /** Older runs kept tokens. */
  spend?: SpendCap | { limitTokens: number; usedTokens: number; grants: number };
  /** How often a step was revised. */
  acceptanceReruns: Record<string, number>;
  lastAcceptance: Record<string, FailedAcceptance>;
  /** From the run that this one does again. */
  priorAcceptance?: Record<string, FailedAcceptance>;
}

export interface MeterRecord {
  /** Of the turn that is under way. */
  steps: number;
  tools: number;
  /** Calls within calls. */
  nestedTools: number;
  /** Without waiting for people or the network. */
  machineMs: number;
  grants: number;
  totalSteps?: number;
}

export interface StoredToolMemory {
  /** All that were ever there. */
  count: number;
  /** Oldest first. */
  entries: readonly KnownResult[];
}

/** What a call told that only read. */
export interface KnownResult {
  readonly key: string;
  readonly ordinal: number;
  readonly nodeId: string;
  readonly toolUseId: string;
  readonly toolName: string;
  /** What was asked, in short. */
  readonly brief: string;
  readonly summary: string;
  /** What it read on this computer. */
  readonly paths: readonly string[];
  readonly at: number;
  /** The summary is only the beginning; the whole lies in `file`, once it is written. */
  isCut?: boolean;
  file?: string;
}

export interface GovernanceFlag {
  readonly nodeId: string;
  readonly code: string;
  readonly text: string;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface FailedAcceptance {
  readonly missing: readonly string[];
  readonly advice: string;
  readonly at: number;
}
