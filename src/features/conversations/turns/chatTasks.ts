// Has each message of the user recorded as a task, from its line in the transcript to the end of the turn that answers it.
// Nobody waits for that, and a chat goes on all the same when nothing can be recorded.

import { randomUUID } from 'node:crypto';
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
  /** Puts it on disk, once. Gives its id there, or nothing when it can't be recorded. */
  readonly begin: () => string | undefined;
  readonly startedAt: number;
}

export class ChatTasks {
  readonly #records: ChatTaskNeeds['taskRecords'];
  /** Whose turn a restart of the agent service broke, by conversation. */
  readonly #brokenOff = new Map<string, ChatTask>();

  constructor({ taskRecords }: ChatTaskNeeds) {
    this.#records = taskRecords;
  }

  /** Without a turn in the end, nobody came to answer. */
  follow(
    conversation: Conversation,
    requestId: SendOptions['requestId'],
    turn: Promise<RunningTurn | undefined>,
  ): void {
    if (!this.#records) return;
    const { id: scope } = conversation;
    const [request = randomUUID()] = [requestId ?? []].flat();
    const acceptedAt = new Date().toISOString();
    const engineSessionId = transcriptRefOf(conversation);
    // The same request is begun once.
    const begin = () => this.#records?.begin({ scope, requestId: request, engineSessionId, acceptedAt });
    const timer = setTimeout(begin, WRITE_AFTER_MS).unref();
    this.#finishWith(turn, scope, { begin, startedAt: performance.now() }, () => clearTimeout(timer));
  }

  /** The turn that goes on with what a restart broke off. */
  followAgain(conversationId: string, turn: Promise<RunningTurn>): void {
    const task = this.#brokenOff.get(conversationId);
    const id = task?.begin();
    if (!task || !id) return;
    this.#brokenOff.delete(conversationId);
    this.#records?.retryTask(id);
    this.#finishWith(turn, conversationId, task);
  }

  /** What a restart broke off doesn't go on. Without a reason somebody wanted that. */
  giveUp(conversationId: string, reason?: TelemetryErrorCode): void {
    const task = this.#brokenOff.get(conversationId);
    this.#brokenOff.delete(conversationId);
    if (task) this.#finish(task, reason ? 'failed' : 'cancelled', reason);
  }

  #finishWith(
    running: Promise<RunningTurn | undefined>,
    conversationId: string,
    task: ChatTask,
    before = () => {},
  ): void {
    const finish = ({ error, state }: Partial<RunningTurn>) => {
      before();
      const { stopping, recorder } = state ?? {};
      const isIncomplete = recorder?.outcome?.completed === false;
      const problem = error ?? recorder?.failure ?? (isIncomplete ? 'incomplete' : undefined);
      if (stopping?.signal.reason === 'agent-restart') {
        task.begin();
        this.#brokenOff.set(conversationId, task);
      } else if (stopping?.signal.aborted) this.#finish(task, 'cancelled');
      else if (problem === undefined) this.#finish(task, 'success');
      else this.#finish(task, failedStatus(errorCode(problem)), errorCode(problem));
    };
    running.then(
      (turn) => (turn ? finish(turn) : this.#finish(task, 'cancelled')),
      (error: unknown) => finish({ error }),
    );
  }

  #finish({ begin, startedAt }: ChatTask, status: Parameters<TelemetryClient['finish']>[1], code?: TelemetryErrorCode) {
    const end = { at: new Date().toISOString(), durationMs: Math.round(performance.now() - startedAt) };
    this.#records?.finish(begin(), status, code, 1, end);
  }
}
