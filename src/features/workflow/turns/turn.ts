// A turn of an employee in a step of a workflow: what whoever runs the step says of it, and what it gets back.

import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { SessionProvider } from '../../../core/engines/provider.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import type { RuntimeEvent } from '../../../core/engines/sessionEvents.ts';
import type { ToolCallRecord } from '../../conversations/transcripts/utterance.ts';
import type { TurnHandle } from '../../conversations/turns/turnControl.ts';
import type { TurnGovernanceHooks } from './turnHooks.ts';

export interface RoleTurnRequest {
  readonly roleId: string;
  /** All that the employee gets to read, but for what hooks add. */
  readonly inputText: string;
  /** Takes the place of the employee's own instructions: shorter, and about steps. */
  readonly systemPrompt?: string | undefined;
  /** Otherwise the employee's own. */
  readonly model?: string | undefined;
  /** Without them nothing is held back. */
  readonly toolsets?: readonly string[] | undefined;
  readonly outputSchema?: Readonly<Record<string, unknown>> | undefined;
  /** What the step is, such as "workflow_design": sets the usual thinking level. */
  readonly thinkingTask?: string | undefined;
  readonly tag: TurnTag;
  readonly hooks?: TurnGovernanceHooks | undefined;
  /** A session that goes on: of the step before, or of the same step before a restart. */
  readonly carried?: CarriedSession | undefined;
  readonly resume?: { readonly sessionId: string; readonly directory?: string | undefined } | undefined;
  /** The session stays open for the next step; whoever asks for that closes it. */
  readonly keepsSession?: boolean | undefined;
  readonly onProgress?: ((progress: TurnProgress) => void) | undefined;
}

/** Where the turn belongs, and who has to know of it while it runs. */
export interface TurnTag {
  readonly runId?: string | undefined;
  readonly nodeId?: string | undefined;
  readonly groupSessionId?: string | undefined;
  /** The chat whose mode and rules count. */
  readonly conversationId?: string | undefined;
  /** The employee works there: the run's own folder. */
  readonly workingDirectory?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  registerActiveSession?(sessionId: string, provider: SessionProvider): void;
  unregisterActiveSession?(sessionId: string): void;
  registerRerunAbort?(runId: string, handle: TurnHandle): void;
  unregisterRerunAbort?(runId: string, handle: TurnHandle): void;
  /** Something was settled for somebody who wasn't there. */
  onUnattended?(text: string): void;
  /** What the turn doesn't use itself. */
  onRuntimeEvent?(event: RuntimeEvent | { readonly kind: string; readonly [field: string]: unknown }): void;
}

/** The whole text and all calls so far; what is absent hasn't changed. */
export interface TurnProgress {
  readonly text?: string;
  readonly toolCalls?: readonly ToolCallRecord[];
}

export interface RoleTurnResult {
  readonly text: string;
  readonly toolCalls: readonly ToolCallRecord[];
  readonly review?: unknown;
  /** What governance made of it. */
  readonly verdict?: NodeVerdict | undefined;
  /** The data that it submitted in the wanted form. */
  readonly structuredOutput?: unknown;
  /** Only of a turn that keeps its session. */
  readonly carried?: CarriedSession | undefined;
}

export interface CarriedSession {
  readonly session: EngineSession;
  readonly provider: SessionProvider;
  /** Erases what its agent remembers, once nobody will go on with it. */
  readonly forget?: (() => void) | undefined;
}
