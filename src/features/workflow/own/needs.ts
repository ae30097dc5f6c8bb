// What the account's own workflows use of the application.

import type { Log } from '../../../base/log/log.ts';
import type { OwnRun, WorkflowRunEvent } from '../../../bridge/requests/ownWorkflows.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { MemoryRepository } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import type { TelemetryClient } from '../../../core/telemetry/tasks/client.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { TokenTracker } from '../../../core/telemetry/usage/tracker.ts';
import type { DataGateNeeds } from '../checks/dataSources.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { WorkflowEngine } from '../engine/engine.ts';
import type { SideEffectLedger, WorkflowExecutors } from '../engine/executors.ts';
import type { WorkflowTemplate } from './provenance.ts';
import type { OwnStepNeeds } from './steps.ts';
import type { TaskConversationNeeds } from './taskConversation.ts';

export interface OwnWorkflowsNeeds extends OwnStepNeeds, TaskConversationNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'getActiveAccountKey'>;
  readonly memoryRepository: MemoryRepository;
  readonly sideEffects: SideEffectLedger;
  /** The company's data that steps read. */
  readonly dataGate: DataGateNeeds;
  readonly seatCap: () => number;
  readonly runTraces: () => RunTraceRecorder;
  /** Has whatever follows engines follow this one. */
  readonly traceEngine: (engine: WorkflowEngine) => void;
  readonly taskRecords?: Pick<TelemetryClient, 'attemptRun' | 'begin' | 'finishRun' | 'list'> | undefined;
  readonly usage?: (() => Pick<TokenTracker, 'estimates' | 'getRecent' | 'getTokensByRun'>) | undefined;
  readonly artifacts: ArtifactLedger;
  /** Where work without a folder of its own is done. */
  readonly defaultFolder: () => string;
  /** The folder of this run alone; it is there. */
  readonly runFolder: (root: string, runId: string) => Promise<string>;
  readonly notices: {
    notifyTaskQuestion(question: {
      readonly conversationId: string;
      readonly requestId: string;
      readonly question: string;
      readonly title: string;
      readonly runId: string;
      /** Where people answer it. */
      readonly address: string;
      readonly remind?: boolean;
    }): void;
    questionClosed(requestId: string): void;
    notifyTaskRunFinished(run: {
      readonly conversationId: string;
      readonly title: string;
      readonly runId: string;
      readonly status: string;
      readonly durationMs: number;
      readonly address: string;
    }): void;
  };
  /** Expert teams that workflows may be made of. */
  readonly templates?: (() => readonly WorkflowTemplate[]) | undefined;
  /** Has machines of the team do some of the steps. */
  readonly placeSteps?: PlaceSteps | undefined;
  readonly emit: (event: WorkflowRunEvent) => void;
  readonly log: Log;
}

export type PlaceSteps = (
  steps: WorkflowExecutors,
  workflow: WorkflowDefinition,
  run: { readonly runId: () => string; readonly permissionMode: () => ConversationMode },
) => WorkflowExecutors;

/** What a run has made, by its files. */
export interface ArtifactLedger {
  hasRun(runId: string): boolean;
  restore(summary: ArtifactSummary): void;
  recordFromResult(runId: string, result: unknown): Promise<void>;
  scanDir(runId: string, folder: string): Promise<void>;
  summary(runId: string): Promise<ArtifactSummary>;
}

export interface ArtifactSummary {
  readonly deliverables: OwnRun['files'];
}
