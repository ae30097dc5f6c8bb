// Has each message of the user recorded as a task, from its line in the transcript to the end of the turn that answers it.
// Nobody waits for that, and a chat goes on all the same when nothing can be recorded.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode, failedStatus, type TelemetryErrorCode } from '../../../base/errors/taskFailure.ts';
import type { TelemetryClient } from '../../../core/telemetry/tasks/client.ts';
import { type Conversation, transcriptRefOf } from '../conversation.ts';
import type { SendOptions } from './orchestrator.ts';
import type { RunningTurn } from './runningTurns.ts';

/** By then the first words are on their way as a rule: until there the turn has the main thread for itself. */
const WRITE_AFTER_MS = 1000;

export interface ChatTaskNeeds {
  readonly taskRecords?: Pick<TelemetryClient, 'begin' | 'finish' | 'retryTask'> | undefined;
}

interface ChatTask {
  /** Absent when it can't be recorded. */
  readonly id: string | undefined;
  readonly startedAt: number;
}

export class ChatTasks {
  readonly #records: ChatTaskNeeds['taskRecords'];
  /** Whose turn a restart of the agent service broke, by conversation. */
  readonly #brokenOff = new Map<string, ChatTask>();

  constructor({ taskRecords }: ChatTaskNeeds) {
    this.#records = taskRecords;
  }

  follow(conversation: Conversation, requestId: SendOptions['requestId'], turn: Promise<RunningTurn>): void {
    if (this.#records) void this.#record(conversation, requestId, turn);
  }

  async #record(conversation: Conversation, requestId: SendOptions['requestId'], turn: Promise<RunningTurn>) {
    const startedAt = performance.now();
    const acceptedAt = new Date().toISOString();
    const [request = randomUUID()] = [requestId ?? []].flat();
    const { id: scope } = conversation;
    await Promise.race([turn.catch(() => {}), wait(WRITE_AFTER_MS, undefined, { ref: false })]);
    const engineSessionId = transcriptRefOf(conversation);
    const id = this.#records?.begin({ scope, requestId: request, engineSessionId, acceptedAt });
    await this.#finishWith(turn, scope, { id, startedAt });
  }

  /** The turn that goes on with what a restart broke off. */
  followAgain(conversationId: string, turn: Promise<RunningTurn>): void {
    const task = this.#brokenOff.get(conversationId);
    if (!task?.id) return;
    this.#brokenOff.delete(conversationId);
    this.#records?.retryTask(task.id);
    void this.#finishWith(turn, conversationId, task);
  }

  /** What a restart broke off doesn't go on. Without a reason somebody wanted that. */
  giveUp(conversationId: string, reason?: TelemetryErrorCode): void {
    const task = this.#brokenOff.get(conversationId);
    this.#brokenOff.delete(conversationId);
    if (task) this.#finish(task, reason ? 'failed' : 'cancelled', reason);
  }

  async #finishWith(running: Promise<RunningTurn>, conversationId: string, task: ChatTask): Promise<void> {
    const turn = await running.catch((error: unknown) => ({ error, state: undefined }));
    const { stopping, recorder } = turn.state ?? {};
    const isIncomplete = recorder?.outcome?.completed === false;
    const problem = turn.error ?? recorder?.failure ?? (isIncomplete ? 'incomplete' : undefined);
    if (stopping?.signal.reason === 'agent-restart') this.#brokenOff.set(conversationId, task);
    else if (stopping?.signal.aborted) this.#finish(task, 'cancelled');
    else if (problem === undefined) this.#finish(task, 'success');
    else this.#finish(task, failedStatus(errorCode(problem)), errorCode(problem));
  }

  #finish({ id, startedAt }: ChatTask, status: Parameters<TelemetryClient['finish']>[1], code?: TelemetryErrorCode) {
    const end = { at: new Date().toISOString(), durationMs: Math.round(performance.now() - startedAt) };
    this.#records?.finish(id, status, code, 1, end);
  }
}
