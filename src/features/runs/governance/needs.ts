// What the governance of a run asks of whoever drives the run.

import type { I18nMsg } from '../../../base/texts/messages.ts';
import type { RequirementChecklist } from '../../../bridge/requests/taskRequirements.ts';
import type { TaskRunRecord } from '../../tasks/runs/runRecord.ts';
import type { WorkflowDefinition, WorkflowNode } from '../../workflow/document/definition.ts';
import type { CardIo } from '../cards/cardIo.ts';
import type { GovState } from './state.ts';

export interface GovernanceNeeds extends CardIo {
  readonly workflow: WorkflowDefinition;
  /** Known once the run has its id. */
  runDir(): string;
  /** Folders of the runs whose results count here. */
  sourceRunDirs(): readonly string[];
  /** Steps may write there, too. */
  readonly sharedDataDirs: readonly string[];
  /** Folders that the request names for results. */
  readonly requestedOutput: RequestedOutputScope;
  /** Asks the model one question. */
  chat(prompt: string, signal?: AbortSignal): Promise<string>;
  checklist(): RequirementChecklist | undefined;
  readonly originalRequest: string;
  /** What customers gave and people decided, for this step. */
  customerInputFacts(node: WorkflowNode): readonly string[];
  /** What the step must not lose sight of. `upstreamNotes`: by step, what is to be known of those before it. */
  anchor(node: WorkflowNode, upstreamNotes: ReadonlyMap<string, string>): string | undefined;
  persist(state: GovState, important: boolean): void;
  recordVerdicts(verdicts: NonNullable<TaskRunRecord['nodeVerdicts']>): void;
  recordBreaker(breaker: TaskRunRecord['breaker'] | undefined): void;
  traceFlag(nodeId: string, flag: { readonly code: string; readonly text: string }): void;
  /** A line of the system in the run's transcript. */
  note(nodeId: string, content: string, i18nLines?: readonly I18nMsg[]): void;
  cancelRun(): void;
  /** Hard gaps are done again once, unasked. */
  readonly autoHealHardGaps: boolean;
  readonly retrySleep?: (ms: number) => Promise<unknown>;
}

export interface RequestedOutputScope {
  readonly dirs: readonly string[];
  /** Files that are older don't count, in milliseconds since 1970. */
  since(): number;
}
