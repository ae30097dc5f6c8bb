// Runs that waited for a person when the application ended: a file for each holds all that the answer needs to go on.

import { readFileSync, rmSync } from 'node:fs';
import { CodedError } from '../../base/codedError.ts';
import { writeJsonAtomic } from '../../base/files/atomicWrite.ts';
import { isRecord, jsonIn, list, record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { HumanDecision } from '../workflow/engine/executors.ts';
import type { Checkpoint, WorkflowRun, WorkflowRunId } from '../workflow/engine/run.ts';
import type { HumanConfirmRequest, TaskNodeState } from './runs/runRecord.ts';

export interface ParkedChoice {
  readonly runId: WorkflowRunId;
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly taskId: string;
  /** Of the card that waits. */
  readonly nodeId: string;
  readonly workflowId: string;
  /** Milliseconds since 1970, as `savedAt`. */
  readonly startedAt: number;
  readonly triggerMessage: string;
  /** How much of the task's transcript is older than the run. */
  readonly transcriptFrom: number;
  readonly rerunOfRunId?: string;
  readonly checkpoint: Checkpoint;
  readonly savedAt: number;
  /** The kind of card. */
  readonly source?: string;
  readonly requireComment?: boolean;
}

export const CHOICE_GATE = 'choice_gate';
/** Other cards belong to a step that is at work. */
const PARKABLE_SOURCES: readonly string[] = [CHOICE_GATE, 'human_confirm_node', 'agent_request'];

export class ParkedChoices {
  readonly #scope: Pick<AccountScope, 'accountPath'>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#scope = scope;
  }

  /** On disk before it returns; fails when it can't be saved. */
  saveParkedChoice(choice: ParkedChoice): void {
    writeJsonAtomic(this.#path(choice.runId), choice);
  }

  /** Anything else in the file counts as nothing. */
  loadParkedChoice(runId: string): ParkedChoice | undefined {
    let content: string;
    try {
      content = readFileSync(this.#path(runId), 'utf8');
    } catch {
      return undefined; // nothing waits
    }
    const stored = record(jsonIn(content));
    const { checkpoint } = stored;
    // Two ids may share a name.
    if (stored.runId !== runId || typeof stored.nodeId !== 'string' || !isRecord(checkpoint)) return undefined;
    const completedNodes = list(checkpoint.completedNodes).filter((id) => typeof id === 'string');
    return {
      ...(stored as unknown as ParkedChoice),
      checkpoint: { variables: record(checkpoint.variables), completedNodes },
    };
  }

  removeParkedChoice(runId: string): void {
    rmSync(this.#path(runId), { force: true });
  }

  /** As the workflow engine knows a run that waits, though it has never seen this one since the start. */
  parkedChoiceAsRun(runId: string): WorkflowRun | undefined {
    const parked = this.loadParkedChoice(runId);
    return (
      parked && {
        id: parked.runId,
        workflowId: parked.workflowId,
        status: 'waiting_human',
        currentNodeId: confirmNodeId(parked.nodeId),
        startedAt: parked.startedAt,
        idempotencyKey: `${parked.workflowId}_${parked.startedAt}`,
        checkpoint: parked.checkpoint,
      }
    );
  }

  #path(runId: string): string {
    return this.#scope.accountPath('super-task-choice-gates', `${runId.replace(/[^\w-]/g, '_')}.json`);
  }
}

/** Whether the run may wait beyond the end of the application. Of its cards, this is the newest. */
export function parkableAtQuit(
  card: Pick<HumanConfirmRequest, 'nodeId' | 'source'> | undefined,
  pendingCards: number,
  nodeStates: Readonly<Record<string, TaskNodeState>>,
): boolean {
  if (!card?.source || !PARKABLE_SOURCES.includes(card.source)) return false;
  if (card.source === CHOICE_GATE) return true;
  const waiting = confirmNodeId(card.nodeId);
  const isAloneAtWork = Object.entries(nodeStates).every(([id, state]) => state !== 'running' || id === waiting);
  return pendingCards <= 1 && isAloneAtWork;
}

/** The step to which a card belongs. */
export const confirmNodeId = (cardId: string): string => cardId.replace(/#\d+$/, '');

/** What the transcript says of a person's answer; empty where it says nothing. */
export function parkedDecisionText(
  { source, requireComment }: Pick<ParkedChoice, 'source' | 'requireComment'>,
  { approved, selectedOption, reply, unattended }: HumanDecision,
): string {
  if (!source || source === CHOICE_GATE || unattended) return '';
  const said = [selectedOption, reply].filter(Boolean).join(' · ').trim();
  if (approved && !said && requireComment) {
    throw new CodedError('COMMENT_REQUIRED', t('这一步必须写下意见才能确认'));
  }
  return said;
}
