// A run of a task that is under way, or has just ended, as the rooms of this feature share it. Whoever starts runs keeps them.

import type { TaskRunNews } from '../../bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest } from '../../bridge/requests/tasks.ts';
import type { NewUtterance } from '../conversations/transcripts/utterance.ts';
import type { ParkedChoice } from '../tasks/parkedChoice.ts';
import type { WorkflowDefinition } from '../workflow/document/definition.ts';
import type { WorkflowRunId } from '../workflow/engine/run.ts';

export interface LiveTaskRun {
  readonly runId: WorkflowRunId;
  readonly groupSessionId: string;
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly taskId: string;
  readonly taskName: string;
  /** The task's chat; empty when there is none. */
  readonly conversationId: string;
  /** The run's own copy. */
  readonly workflow: WorkflowDefinition;
  /** Whether the run goes on, also while it waits for a person. */
  isActive(): boolean;
  emit(news: TaskRunNews): void;
  /** Into the run's transcript, and to windows. */
  say(utterance: NewUtterance): unknown;
  /** Marks a step for the run's verdict. */
  flag(nodeId: string, code: string, text: string): void;
  /** Opens or renews a card, or takes the answered one away; without either, all. On disk before it returns. */
  writePendingConfirm(next?: HumanConfirmRequest, answeredId?: string): void;
  /** All that an answer from after a restart needs. Nothing when the engine doesn't know the run. */
  parkedChoice(nodeId: string): ParkedChoice | undefined;
}

export interface LiveTaskRuns {
  get(runId: string): LiveTaskRun | undefined;
}
