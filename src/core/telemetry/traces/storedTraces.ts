// The traces in the account's shared memory, an entry for each run. Lists read only what stands beside the traces.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { finiteNumber, type Loose, number, present, record, text } from '../../../base/loose.ts';
import type { MemoryRepository, MemorySummary } from '../../accounts/sharedMemory/memoryEntry.ts';
import type { RunTrace } from './runTrace.ts';

export const RUN_TRACE_NAMESPACE = 'run-traces';
const DAY_MS = 24 * 60 * 60_000;
export const RETENTION_MS = 30 * DAY_MS;
/** A run may wait long for a person, and then goes on. */
const UNFINISHED_RETENTION_MS = 365 * DAY_MS;

const traces = { type: 'local', namespace: RUN_TRACE_NAMESPACE };
/** What the runs of tasks go on from. Their keys are those of the traces. */
export const TASK_RUN_SCOPE = { type: 'local', namespace: 'super-task-runs' };

export interface RunSummary {
  readonly runId: string;
  readonly status: RunTrace['status'];
  readonly startedAt: number;
  readonly completedAt?: number | undefined;
  readonly costCny: number;
  /** In and out. */
  readonly tokens: number;
  /** The run that it did again. */
  readonly rerunOf?: string | undefined;
}

export interface TraceFilter {
  readonly workflowId?: string | undefined;
  /** The process that the run's workflow was made from. */
  readonly processId?: string | undefined;
  readonly processVersion?: unknown;
}

type StoredSummary = RunSummary & TraceFilter;

type Memory = Pick<MemoryRepository, 'read' | 'write' | 'listSummaries' | 'delete'>;

export class StoredTraces {
  readonly #memory: Memory;

  constructor(memory: Memory) {
    this.#memory = memory;
  }

  /** On disk when it returns. */
  async write(trace: RunTrace): Promise<void> {
    const { runId: key } = trace;
    const { type: scope, namespace } = traces;
    await this.#memory.write({ scope, namespace, key, value: trace, metadata: metadataOf(trace) });
  }

  async read(runId: string): Promise<RunTrace | undefined> {
    return (await this.#memory.read(traces, runId))?.value as RunTrace | undefined;
  }

  /** Of the runs that have all that the filter names. */
  async summaries(filter: TraceFilter): Promise<readonly StoredSummary[]> {
    const wanted = Object.entries(present(filter));
    const stored = (await this.#memory.listSummaries(traces)).map(summaryOf);
    return stored.filter((summary) => wanted.every(([name, value]) => summary[name as keyof TraceFilter] === value));
  }

  /** Deletes what nobody needs any more; gives how many. */
  async prune(now: number): Promise<{ readonly traces: number; readonly snapshots: number }> {
    const stored = await this.#memory.listSummaries(traces);
    const until = new Map(stored.map(({ key, metadata }) => [key, finiteNumber(metadata?.retentionUntil)]));
    const isOld = (entry: MemorySummary, end: number) =>
      isUnfinished(entry.metadata) ? entry.updatedAt < now - UNFINISHED_RETENTION_MS : end < now;
    const oldTraces = stored.filter((entry) => isOld(entry, until.get(entry.key) ?? Number.POSITIVE_INFINITY));
    const oldSnapshots = (await this.#memory.listSummaries(TASK_RUN_SCOPE)).filter((entry) => {
      const startedAt = finiteNumber(entry.metadata?.startedAt) ?? entry.updatedAt;
      return isOld(entry, until.get(entry.key) ?? startedAt + RETENTION_MS);
    });
    return {
      traces: await this.#delete(traces, oldTraces),
      snapshots: await this.#delete(TASK_RUN_SCOPE, oldSnapshots),
    };
  }

  async #delete(scope: typeof traces, entries: readonly MemorySummary[]): Promise<number> {
    let count = 0;
    for (const { key } of entries) {
      await nextTurn();
      try {
        await this.#memory.delete(scope, key);
        count += 1;
      } catch {
        // The next start tries again.
      }
    }
    return count;
  }
}

const isUnfinished = (metadata: Loose | undefined): boolean =>
  metadata?.status === 'running' || metadata?.status === 'waiting_human';

function metadataOf({ workflowId, workflowName, status, startedAt, completedAt, ...trace }: RunTrace): Loose {
  const { tokensIn, tokensOut, costCny } = trace.totals;
  const { processId, processVersion } = trace.authority ?? {};
  return present({
    ...{ workflowId, workflowName, status, startedAt, completedAt, tokensIn, tokensOut, costCny },
    retentionUntil: trace.retentionUntil,
    rerunOf: trace.rerunOf?.runId,
    ...(processId && { processId, processVersion }),
  });
}

function summaryOf({ key, metadata, updatedAt }: MemorySummary): StoredSummary {
  const { workflowId, status, startedAt, completedAt, costCny, tokensIn, tokensOut, ...rest } = record(metadata);
  return present({
    runId: key,
    workflowId: text(workflowId),
    status: text(status, 'running') as RunTrace['status'],
    startedAt: number(startedAt, updatedAt),
    completedAt: finiteNumber(completedAt),
    costCny: number(costCny),
    tokens: number(tokensIn) + number(tokensOut),
    rerunOf: text(rest.rerunOf) || undefined,
    processId: text(rest.processId) || undefined,
    processVersion: rest.processVersion,
  });
}
