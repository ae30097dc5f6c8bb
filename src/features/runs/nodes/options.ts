// What whoever drives a run hands to those who do its steps, for one attempt.

import type { SessionProvider } from '../../../core/engines/provider.ts';
import type { Utterance } from '../../conversations/transcripts/utterance.ts';
import type { TurnHandle } from '../../conversations/turns/turnControl.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import type { CreateTurnHooks } from '../../workflow/turns/turnHooks.ts';
import type { CardIo } from '../cards/cardIo.ts';

export interface GroupRelayOptions extends CardIo {
  /** All that is said goes into its transcript. */
  readonly groupSessionId: string;
  /** The task's chat, whose mode and rules count. */
  readonly conversationId: string;
  /** The run's own folder lies in it. */
  readonly workingDirectory: string;
  /** Input that steps share, and may change. */
  readonly sharedDataDir?: string;
  /** Where the task's results go. */
  readonly outputDir?: string;
  /** Folders that the request names for results: steps may write there. */
  readonly requestedOutputDirs?: readonly string[];
  /** The connectors that people chose for the task; nothing: all that there are. */
  chosenConnectors?(): readonly string[] | undefined;
  /** Steps may look for connectors by themselves. */
  readonly connectorDirectory: boolean;
  readonly triggerMessage: string;
  /** How much of the transcript is older than the run. */
  readonly transcriptFrom: number;
  readonly rerunOfRunId?: string | undefined;
  /** The run's own copy: values that people give are filled in as they come. */
  readonly workflow: WorkflowDefinition;
  /** An answer from after a restart, for the first card of that step. */
  readonly resumeChoice?: { readonly nodeId: string; readonly decision: HumanDecision } | undefined;
  resolveRoleName(roleId: string): string;
  /** It is in the transcript. */
  onUtterance(utterance: Utterance): void;
  registerActiveSession(sessionId: string, provider: SessionProvider): void;
  unregisterActiveSession(sessionId: string): void;
  registerRerunAbort(runId: string, handle: TurnHandle): void;
  unregisterRerunAbort(runId: string, handle: TurnHandle): void;
  readonly turnGovernance: CreateTurnHooks;
  /** Something was settled for somebody who wasn't there. */
  onUnattended(nodeId: string, text: string): void;
}
