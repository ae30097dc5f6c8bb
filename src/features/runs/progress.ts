// What a run's record says while the run goes on: the state of each step, and the cards that wait for a person. What a step
// does reaches the record a moment later, a card at once.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { HumanConfirmRequest, TaskNodeState, TaskRunStatus } from '../../bridge/requests/tasks.ts';
import type { RunPatch, TaskRunRecord } from '../tasks/runs/runRecord.ts';
import { endedNodes } from '../tasks/runs/settle.ts';
import type { TaskRuns } from '../tasks/runs/taskRuns.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import type { WorkflowDefinition } from '../workflow/document/definition.ts';

const SAVE_AFTER_MS = 500;

export interface ProgressNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'saved'>;
  readonly taskRuns: Pick<TaskRuns, 'appendRunRecord' | 'patchTaskRun'>;
  readonly log: Pick<Log, 'warn'>;
}

/** Fields that the whole run has. */
export type RunBeginning = Omit<TaskRunRecord, 'status' | 'nodeStates'>;

export class RunProgress {
  readonly #needs: ProgressNeeds;
  readonly #taskId: string;
  /** So long is the group's transcript now. */
  readonly #transcriptLength: () => number;
  readonly #states: Record<string, TaskNodeState>;
  readonly #errors = new Map<string, string>();
  readonly #enteredAt = new Map<string, number>();
  /** In the order in which they were opened. */
  readonly #cards = new Map<string, HumanConfirmRequest>();
  #beginning: RunBeginning | undefined;
  #saving: NodeJS.Timeout | undefined;

  constructor(
    needs: ProgressNeeds,
    taskId: string,
    { nodes }: Pick<WorkflowDefinition, 'nodes'>,
    transcriptLength: () => number,
  ) {
    this.#needs = needs;
    this.#taskId = taskId;
    this.#transcriptLength = transcriptLength;
    this.#states = Object.fromEntries(nodes.map(({ id }) => [id, 'pending']));
  }

  /** As they are now. */
  get nodeStates(): Readonly<Record<string, TaskNodeState>> {
    return { ...this.#states };
  }

  get cards(): readonly HumanConfirmRequest[] {
    return [...this.#cards.values()];
  }

  /** Steps that an earlier run, or an earlier process, has done. */
  countAsDone(nodeIds: readonly string[]): void {
    for (const id of nodeIds) if (id in this.#states) this.#states[id] = 'done';
  }

  begin(beginning: RunBeginning): void {
    this.#beginning = beginning;
    this.#write('初始 running record 写入失败', { ...beginning, ...this.#fields('running') });
  }

  entered(nodeId: string, at: number): void {
    this.#enteredAt.set(nodeId, at);
    this.#become(nodeId, 'running');
  }

  /** Gives when it was entered. */
  left(nodeId: string, state: 'done' | 'failed', error = ''): number | undefined {
    const enteredAt = this.#enteredAt.get(nodeId);
    this.#enteredAt.delete(nodeId);
    this.#become(nodeId, state, error);
    return enteredAt;
  }

  /** It goes on counting from when it was entered first. */
  again(nodeId: string): void {
    this.#become(nodeId, 'running');
  }

  #become(nodeId: string, state: TaskNodeState, error = ''): void {
    this.#states[nodeId] = state;
    if (error) this.#errors.set(nodeId, error);
    else this.#errors.delete(nodeId);
    this.#saving ??= setTimeout(() => this.save(), SAVE_AFTER_MS).unref();
  }

  /** Opens or renews a card, or takes the answered one away; without either, all. */
  writePendingConfirm(next?: HumanConfirmRequest, answeredId?: string): void {
    if (next?.nodeId) this.#cards.set(next.nodeId, next);
    else if (answeredId !== undefined) this.#cards.delete(answeredId);
    else this.#cards.clear();
    this.save(next);
    // It has to be there after a crash, too.
    this.#needs.tasks.saved().catch(() => {});
  }

  /** Nothing before the run has its id. */
  save(newestCard = this.cards.at(-1)): void {
    clearTimeout(this.#saving);
    this.#saving = undefined;
    if (this.#beginning) this.patch({ ...this.#fields('running', newestCard) }, 'persistRunProgress 失败');
  }

  patch(patch: RunPatch, failure = '运行记录更新失败'): void {
    const runId = this.#beginning?.runId;
    if (!runId) return;
    try {
      this.#needs.taskRuns.patchTaskRun(this.#taskId, runId, patch);
    } catch (error) {
      this.#needs.log.warn('runOrchestrator', failure, { runId, error: messageOf(error) });
    }
  }

  /** Nothing is written after it but what somebody patches on purpose. */
  end(status: TaskRunStatus, more: RunPatch): void {
    clearTimeout(this.#saving);
    Object.assign(this.#states, endedNodes(this.#states, status));
    this.#cards.clear();
    this.#enteredAt.clear();
    const { runId = '', startedAt = 0, triggerMessage = '' } = this.#beginning ?? {};
    const end = { runId, startedAt, triggerMessage, ...this.#fields(status), ...more };
    this.#write('运行结束没有写进记录', end);
  }

  #fields(
    status: TaskRunStatus,
    newestCard?: HumanConfirmRequest,
  ): Omit<TaskRunRecord, 'runId' | 'startedAt' | 'triggerMessage'> {
    const { cards } = this;
    const range = this.#beginning?.transcriptRange;
    const fields = {
      status,
      nodeStates: this.nodeStates,
      nodeErrors: this.#errors.size > 0 ? Object.fromEntries(this.#errors) : undefined,
      nodeStartedAt: Object.fromEntries(this.#enteredAt),
      transcriptRange: range && { ...range, to: this.#transcriptLength() },
      pendingHumanConfirm: newestCard,
      pendingHumanConfirms: cards.length > 0 ? cards : undefined,
    };
    // A field that is there without a value is removed from the record.
    return fields as Omit<TaskRunRecord, 'runId' | 'startedAt' | 'triggerMessage'>;
  }

  /** The task may have been moved meanwhile. */
  #write(failure: string, record: RunPatch & Pick<TaskRunRecord, 'runId'>): void {
    const { tasks, taskRuns, log } = this.#needs;
    try {
      const at = tasks.findTaskLocation(this.#taskId);
      if (at) taskRuns.appendRunRecord(at.workspaceId, at.departmentId, this.#taskId, record as TaskRunRecord);
    } catch (error) {
      log.warn('runOrchestrator', failure, { runId: record.runId, error: messageOf(error) });
    }
  }
}
