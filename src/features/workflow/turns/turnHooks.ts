// What accompanies an employee's turn in a step and may steer it: limits, reminders, the first word on what may be done, and
// on what is handed on. A hook that fails is as good as none.

import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { ConsequenceAssessment } from '../../../core/approvals/call/consequence.ts';
import type { PermissionRequestPayload } from '../../../core/engines/protocol/permissionRequest.ts';
import type { ToolResult, ToolUse } from '../../../core/engines/protocol/toolCalls.ts';
import type { TurnOutcome } from '../../../core/engines/protocol/turnEnd.ts';
import type { TurnOptions } from '../../../core/engines/protocol/turnFields.ts';
import type { RuntimeEvent } from '../../../core/engines/sessionEvents.ts';
import type { ToolCallRecord } from '../../conversations/transcripts/utterance.ts';

export interface TurnGovernanceHooks {
  /** Once, when the turn has its session. */
  bind?(io: TurnIo): void;
  /** They go with the turn's message to the agent. */
  turnFields?(): GovernedTurnFields;
  ephemeralBlocks?(): Promise<readonly TurnBlock[]> | readonly TurnBlock[];
  onToolUse?(use: ToolUse): void;
  /** With the tool and the input of its call. */
  onToolResult?(result: ToolResult & Pick<ToolUse, 'toolName' | 'toolInput'>): void;
  onRuntimeEvent?(event: RuntimeEvent): void;
  decidePermission?(request: PermissionRequestPayload): Promise<PermissionDecision>;
  /** The request is settled, by whomever: the employee goes on. */
  onPermissionSettled?(): void;
  /** When the turn is over, before its result goes anywhere. Nothing: the turn's own end counts. */
  beforeDeliver?(end: DeliveredTurn): Promise<DeliveryDecision | undefined>;
}

export interface TurnIo {
  readonly sessionId: string;
  /** Straight to the agent; what it doesn't take now is never sent. */
  steer(text: string): Promise<string>;
  cancelTurn(): void;
  /** Nothing while that isn't known. */
  supports(capability: string): boolean | undefined;
}

export interface GovernedTurnFields
  extends Pick<TurnOptions, 'maxIterations' | 'preferredTools' | 'maxToolCalls' | 'externalActions'> {
  readonly extraWritableRoots?: readonly string[];
}

/** Stands before the message; "skill_hint" stands behind it. */
export interface TurnBlock {
  readonly id: string;
  readonly content: string;
}

export type PermissionDecision =
  /** The ordinary road: rules, mode, a card. */
  | 'default'
  /** The same, with this folder as the one that the employee works in: people want its results there. */
  | { readonly decision: 'default'; readonly folder: string }
  | { readonly decision: 'allow'; readonly assessment: ConsequenceAssessment }
  | { readonly decision: 'deny'; readonly reason?: string }
  /** A person must answer. */
  | {
      readonly decision: 'ask';
      readonly assessment: ConsequenceAssessment;
      readonly note: ConsequenceNote;
      readonly reason?: string;
    };

export type ConsequenceNote = 'catastrophic' | 'external_confirm' | 'external_unintended';

export interface DeliveredTurn {
  readonly outcome?: Partial<TurnOutcome> | undefined;
  readonly modelCalls?: number | undefined;
  readonly text: string;
  /** What may be handed on of a turn that ended before its time. */
  readonly deliverText?: string | undefined;
  readonly toolCalls: readonly ToolCallRecord[];
  readonly declaredDeliverables?: readonly string[] | undefined;
}

export type DeliveryDecision =
  | { readonly action: 'deliver'; readonly meta?: { readonly verdict: NodeVerdict } }
  /** The same session goes on with this message. */
  | {
      readonly action: 'continue';
      readonly message: string;
      /** Of a turn that was cut short: its words belong to the work, not to the result. */
      readonly dropsText?: true;
    }
  | { readonly action: 'fail'; readonly error: Error };

/** What a turn is about: whoever makes its hooks reads them from here. */
export interface TurnScope {
  readonly runId: string | undefined;
  readonly nodeId: string;
  readonly nodeName: string;
  readonly goal?: string | undefined;
  readonly prompt?: string | undefined;
  readonly deliverable?: string | undefined;
  readonly triggerMessage: string;
  /** Toolsets that the step was planned with. */
  readonly preferredToolsets: readonly string[];
  /** The step is meant to change something outside. */
  readonly intendsExternal: boolean;
  readonly sharedDataDirs: readonly string[];
  /** Where the step may write unasked: the run's folder. */
  readonly writableRoot: string;
}

export type CreateTurnHooks = (scope: TurnScope) => TurnGovernanceHooks;
