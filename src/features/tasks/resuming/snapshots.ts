// What the runs of tasks go on from: the newest state of each, in the account's shared memory. That a run has ended or waits
// for a person is on disk at once; while it works, its states are written twice a second at most.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { isRecord } from '../../../base/loose.ts';
import type { MemoryRepository } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import { TASK_RUN_SCOPE } from '../../../core/telemetry/traces/storedTraces.ts';
import type { RunPersister } from '../../workflow/engine/configuration.ts';
import { isOver, type WorkflowRun } from '../../workflow/engine/run.ts';

const MAX_FLUSHES = 10;

interface Waiting {
  /** As it was when it was handed over: the engine goes on changing its own. */
  readonly run: WorkflowRun;
  readonly written: PromiseWithResolvers<void>;
}

export interface TaskRunPersister extends RunPersister {
  /** Ends when this state, or a newer one, is on disk. */
  save(run: WorkflowRun): Promise<void>;
  /** Also one that isn't on disk yet. Nothing without a checkpoint: there is nothing to go on from. */
  loadById(runId: string): Promise<WorkflowRun | undefined>;
  /** For the end of the application. Never fails. */
  flush(): Promise<void>;
  /** Before somebody else signs in: all is on disk when it returns. What these runs still do is kept nowhere. */
  leaveAccount(): void;
}

export function taskRunPersister(memory: Pick<MemoryRepository, 'read' | 'write'>, pauseMs = 500): TaskRunPersister {
  const waiting = new Map<string, Waiting>();
  /** Runs that were written a moment ago. */
  const pauses = new Map<string, NodeJS.Timeout>();
  const unfinished = new Set<string>();
  const left = new Set<string>();

  /** Done when it returns, as all work of the shared memory is. */
  function write(run: WorkflowRun): Promise<void> {
    const { id: key, workflowId, status, startedAt } = run;
    const earlier = waiting.get(key)?.written;
    waiting.delete(key);
    clearTimeout(pauses.get(key));
    pauses.set(key, setTimeout(() => endPause(key), pauseMs).unref());
    const { type: scope, namespace } = TASK_RUN_SCOPE;
    const metadata = { workflowId, status, startedAt };
    const written = memory.write({ scope, namespace, key, value: run, metadata }).then(() => {});
    if (earlier) written.then(earlier.resolve, earlier.reject);
    return written;
  }

  function endPause(runId: string): void {
    pauses.delete(runId);
    const next = waiting.get(runId);
    if (next) void write(next.run);
  }

  function writeWaiting(): boolean {
    const all = [...waiting.values()];
    for (const { run } of all) void write(run);
    return all.length > 0;
  }

  return {
    save(run) {
      if (left.has(run.id)) return Promise.resolve();
      if (isOver(run)) unfinished.delete(run.id);
      else unfinished.add(run.id);
      if (run.status !== 'running' || !pauses.has(run.id)) return write(run);
      const written = waiting.get(run.id)?.written ?? Promise.withResolvers<void>();
      waiting.set(run.id, { run: JSON.parse(JSON.stringify(run)), written });
      return written.promise;
    },
    // Runs that the last process left behind go on by their tasks' records.
    loadAll: () => [],
    async loadById(runId) {
      const run = waiting.get(runId)?.run ?? (await memory.read(TASK_RUN_SCOPE, runId))?.value;
      if (!isRecord(run) || run.id !== runId || !isRecord(run.checkpoint)) return undefined;
      return structuredClone(run) as unknown as WorkflowRun;
    },
    async flush() {
      writeWaiting();
      for (let flushes = 0; flushes < MAX_FLUSHES; flushes++) {
        // The engine hands a state over a turn later, and the next one only once the last is written.
        await nextTurn();
        await nextTurn();
        if (!writeWaiting()) return;
      }
    },
    leaveAccount() {
      writeWaiting();
      for (const runId of unfinished) left.add(runId);
      unfinished.clear();
    },
  };
}
