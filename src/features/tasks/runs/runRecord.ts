// What a task keeps of each of its runs. Records never change: whoever changes one hands the new one to the store.

import { number, present, record, text } from '../../../base/loose.ts';
import type { HumanConfirmRequest, RunVerdict, TaskNodeState, TaskRunStatus } from '../../../bridge/requests/tasks.ts';
import type { NodeVerdictStatus } from '../../workflow/outcomes.ts';
import type { SpendCap } from '../spending/cap.ts';

export type { HumanConfirmRequest, RunVerdict, TaskNodeState, TaskRunStatus };

export interface TaskRunRecord {
  /** Unique within its task. */
  readonly runId: string;
  readonly status: TaskRunStatus;
  /** Milliseconds since 1970, as all times here. */
  readonly startedAt: number;
  readonly finishedAt?: number;
  /** Of the workflow with which it started. */
  readonly workflowFingerprint?: string;
  /** The text that started it. */
  readonly triggerMessage: string;
  /** The user's own words, where that holds more. */
  readonly said?: string;
  /** The text that started the first of a line of reruns. Stored as `rootTriggerAt` where it ends `triggerMessage`. */
  readonly rootTriggerMessage?: string;
  /** Where it begins in `triggerMessage`. */
  readonly rootTriggerAt?: number;
  /** By step, as all maps here. */
  readonly nodeStates: Readonly<Record<string, TaskNodeState>>;
  readonly nodeErrors?: Readonly<Record<string, string>>;
  /** Of the steps that are at work. */
  readonly nodeStartedAt?: Readonly<Record<string, number>>;
  /** Its part of the task's transcript. */
  readonly transcriptRange?: { readonly from: number; readonly to?: number; readonly triggerId?: string };
  /** The run whose results it goes on with. */
  readonly rerunOf?: string;
  /** The requirements that it works by. */
  readonly checklistVersion?: number;
  /** The newest of the cards that wait for a person. */
  readonly pendingHumanConfirm?: HumanConfirmRequest;
  readonly pendingHumanConfirms?: readonly HumanConfirmRequest[];
  readonly error?: string;
  readonly verdict?: RunVerdict;
  readonly nodeVerdicts?: Readonly<Record<string, NodeVerdictStatus>>;
  /** What made it pause, for example its time or its costs. */
  readonly breaker?: { readonly scope: string; readonly kind: string; readonly at: number; readonly nodeId?: string };
  readonly spend?: SpendCap;
  /** How often in a row it went on by itself after a restart. */
  readonly autoResumes?: number;
  /** The chat program that hears of it. */
  readonly imOrigin?: { readonly platform: string; readonly chatId: string };
  /** Of older versions. */
  readonly spendLimitTokens?: number;

  /** The application ended while it ran. */
  readonly interrupted?: boolean;
  /** It goes on by itself; "begun": the application has tried, and doesn't do so again after a crash. */
  readonly autoResumePending?: boolean | 'begun';
  /** The step at which it goes on. */
  readonly resumeNodeId?: string;
  /** Why a start of the application changed this record. */
  readonly reconciledReason?: string;
}

/** A field that is there without a value is removed. */
export type RunPatch = Partial<Omit<TaskRunRecord, 'runId'>>;

/** Reads a stored record; nothing without an id. */
export function storedRuns(stored: unknown): TaskRunRecord[] {
  const run = record(stored);
  if (typeof run.runId !== 'string') return [];
  const { startedAt, triggerMessage, nodeStates } = run;
  const read = { startedAt: number(startedAt), triggerMessage: text(triggerMessage), nodeStates: record(nodeStates) };
  return [{ ...run, ...read } as unknown as TaskRunRecord];
}

export const isFinished = ({ status }: Pick<TaskRunRecord, 'status'>): boolean =>
  status !== 'running' && status !== 'pending';

export const openCards = ({
  pendingHumanConfirm,
  pendingHumanConfirms,
}: TaskRunRecord): readonly HumanConfirmRequest[] =>
  pendingHumanConfirms?.length ? pendingHumanConfirms : pendingHumanConfirm ? [pendingHumanConfirm] : [];

/** The application ended while this run waited for a person: the answer goes on from there. */
export const isParkedChoiceRun = (run: TaskRunRecord): boolean =>
  run.status === 'running' && openCards(run).some(({ parked }) => parked === true);

export const mergedRun = (stored: TaskRunRecord | undefined, given: TaskRunRecord): TaskRunRecord =>
  compactRunTrigger(present({ ...stored, ...given }));

/** The first text of a line of reruns isn't kept twice. The same record where there is nothing to shorten. */
export function compactRunTrigger(run: TaskRunRecord): TaskRunRecord {
  const { rootTriggerMessage, rootTriggerAt: _, ...rest } = run;
  const { triggerMessage } = run;
  if (!rootTriggerMessage || typeof triggerMessage !== 'string') return run;
  if (rootTriggerMessage === triggerMessage) return rest;
  if (!triggerMessage.endsWith(rootTriggerMessage)) return run;
  return { ...rest, rootTriggerAt: triggerMessage.length - rootTriggerMessage.length };
}

/** The text that started the first of a line of reruns. */
export const runRootTrigger = ({ rootTriggerMessage, triggerMessage, rootTriggerAt = 0 }: TaskRunRecord): string =>
  rootTriggerMessage ?? triggerMessage.slice(rootTriggerAt);
