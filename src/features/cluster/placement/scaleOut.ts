// Spreads the helpers of one step over the machines of the team: each machine does a part of the shards. A part that fails
// costs only its own shards, and the engine has those done again.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { HelperRuns } from '../../workflow/dynamic-runs/inFlight.ts';
import { marksOf, type WorkflowExecutors } from '../../workflow/engine/executors.ts';
import {
  addUsage,
  type DynamicRunRequest,
  dynamicRunUsage,
  NO_USAGE,
  type TokenUsage,
  usageIn,
} from '../../workflow/scale-out/dynamicRun.ts';
import { scaleOutGuardrails } from '../../workflow/scale-out/limits.ts';
import { stoppedError } from '../../workflow/stopped.ts';
import { decodeCheckpoint, encodeCheckpoint, isCheckpoint, MAX_PARTS, type PartOwner } from './checkpoint.ts';
import { type Cluster, type Dispatch, dispatchableEmployees, ownNodeId } from './cluster.ts';
import { cancelRemote, dispatchWithAbort } from './dispatch.ts';

/**
 * The executor may be absent from `WorkflowExecutors`; `NonNullable` takes out that case, so that
 * `here` can be called without a check.
 */
type DynamicRun = NonNullable<WorkflowExecutors['dynamicRun']>;

export interface SpreadNeeds {
  /**
   * Taken from the needs anew at each request. Undefined means that new work stays here, and that
   * work which was already spread can't go on.
   */
  readonly cluster: Cluster | undefined;
  readonly helperRuns: HelperRuns;
  readonly log: Pick<Log, 'warn'>;
}

/**
 * Each pass adds at most one helper to a part, so topping up gives a part four more than its
 * rounded share at most.
 */
const MAX_PASSES = 4;
/**
 * Cuts only what goes to the log. The failed shards keep the whole message.
 */
const MAX_ERROR_CHARS = 200;

/** How many helpers each part gets: by its size, at least one. */
export function helpersPerPart(partSizes: readonly number[], helpers: number): readonly number[] {
  // Without shards the sum is 0; the 1 keeps the division below from giving NaN.
  const total = partSizes.reduce((sum, size) => sum + size, 0) || 1;
  // Rounding down can leave helpers over, and the minimum of one can hand out too many; the two
  // loops below settle each case. Sizes 5 and 3 with 4 helpers give 2 and 1, so one is left, and
  // the first part gets it: 3 and 1.
  const shares = partSizes.map((size) => Math.max(1, Math.floor((helpers * size) / total)));
  const given = () => shares.reduce((sum, share) => sum + share, 0);
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    for (const [at, size] of partSizes.entries()) {
      const share = shares[at] ?? 0;
      // A part gets no extra helper beyond its number of shards, as there would be no shard for
      // it.
      if (given() < helpers && share < size) shares[at] = share + 1;
    }
  }
  // Takes from the largest share first. Sizes 8, 1 and 1 with 3 helpers start as 2, 1 and 1 and
  // end as 1, 1 and 1. When there are more parts than helpers, all stand at 1 and the sum stays
  // above `helpers`; the `break` ends the loop then.
  while (given() > helpers) {
    const most = Math.max(...shares);
    if (most <= 1) break;
    shares[shares.indexOf(most)] = most - 1;
  }
  return shares;
}

/** `here` does a request on this machine. Without other machines all of it is done so. */
export function withClusterDynamicRun(needs: SpreadNeeds, here: DynamicRun): DynamicRun {
  return async (request) => {
    const { cluster } = needs;
    const { resumeFallbacks = [], resumeFrom, vars } = request;
    // A checkpoint of spread work may stand among the fallbacks too. The first one found decides
    // who does what, so that each part goes back to the machine that had it.
    const before = [resumeFrom, ...resumeFallbacks].find(isCheckpoint);
    if (before === undefined && (!cluster || vars.shards.length < 2)) return here(request);
    const owners =
      before === undefined ? assigned(cluster, vars.shards.length) : decodeCheckpoint(before, vars.shards.length);
    // Only new work falls back to this machine alone. Resumed work stays spread even with a single
    // owner, since `here` is given part checkpoints, not the one that describes all parts.
    if (before === undefined && owners.length < 2) return here(request);
    if (!cluster) throw notHere();
    return new Spread(needs, cluster, here, request, owners).run();
  };
}

/** This machine takes a part as well. */
function assigned(cluster: Cluster | undefined, count: number): readonly PartOwner[] {
  if (!cluster) return [];
  const others = dispatchableEmployees(cluster).map(({ nodeId }) => nodeId);
  // This machine comes first, and is left out while it has no id. No more machines are taken than
  // there are shards, so no part is empty.
  const machines = [ownNodeId(cluster) ?? '', ...others].filter(Boolean).slice(0, Math.min(MAX_PARTS, count));
  // Shards are dealt out in turn: 5 shards on 2 machines give the indices 0, 2, 4 and 1, 3. The
  // ids are made here once and stay with the part, whoever asks for it later.
  return machines.map((nodeId, part) => ({
    ...{ nodeId, runId: `part-${crypto.randomUUID()}`, taskId: crypto.randomUUID(), sources: [] },
    indices: Array.from({ length: count }, (_, index) => index).filter((index) => index % machines.length === part),
  }));
}

/** Other machines may have done a part of it already. */
const notHere = () =>
  Object.assign(new CodedError('CLUSTER_NOT_STARTED', t('这一步分给了团队的其它电脑，等它们连上后再继续')), {
    __workflowNoRetry: true,
  });

/**
 * One request that is spread. All parts run at the same time and write into the shared fields:
 * results by shard index, usage and agents by part. `#doPart` turns a part's failure into error
 * results, so one part can't end the others.
 */
class Spread {
  readonly #needs: SpreadNeeds;
  readonly #cluster: Cluster;
  readonly #here: DynamicRun;
  readonly #request: DynamicRunRequest;
  readonly #owners: PartOwner[];
  readonly #results: unknown[];
  /** By part. */
  readonly #live = new Map<number, TokenUsage>();
  /**
   * Filled only by the progress of a part done on this machine; a remote part adds its usage when
   * it ends, but no agents.
   */
  readonly #agents = new Map<number, readonly Loose[]>();
  /**
   * Once true it stays so: a single part that must not be retried blocks the retry of the whole
   * step.
   */
  #isBlocked = false;

  constructor(
    needs: SpreadNeeds,
    cluster: Cluster,
    here: DynamicRun,
    request: DynamicRunRequest,
    owners: readonly PartOwner[],
  ) {
    this.#needs = needs;
    this.#cluster = cluster;
    this.#here = here;
    this.#request = request;
    this.#owners = [...owners];
    this.#results = request.vars.shards.map(() => undefined);
  }

  async run(): Promise<Loose> {
    const { signal, guardrails } = this.#request;
    const sizes = this.#owners.map(({ indices }) => indices.length);
    const helpers = helpersPerPart(sizes, guardrails.maxConcurrency);
    // Waits for every part, also after a stop, because `#doPart` catches what its part throws.
    // Only then does the check below turn a stop into an error.
    await Promise.all(this.#owners.map((_, part) => this.#doPart(part, helpers[part] ?? 1)));
    if (signal.aborted) throw stoppedError();
    // The status is `completed` even when parts failed; their shards are told apart by the `error`
    // in their results.
    return {
      ...{ status: 'completed', agents: this.#allAgents, __usage: this.#usage },
      vars: { shard_results: this.#results },
      ...(this.#isBlocked && { retry_blocked: true }),
    };
  }

  async #doPart(part: number, helpers: number): Promise<void> {
    const { indices = [], nodeId } = this.#owners[part] ?? {};
    const { ast, guardrails, vars } = this.#request;
    const shards = indices.flatMap((index) => vars.shards[index] ?? []);
    // Laid over the whole request by both ways of doing a part, so a part sees its own shards
    // only, with limits worked out for its helpers and shard count.
    const own: Partial<DynamicRunRequest> = {
      vars: { shards },
      guardrails: scaleOutGuardrails(helpers, shards.length, ast.stages.length, guardrails.tokenCeiling),
    };
    let results: readonly unknown[];
    try {
      // Thrown inside the `try`, so a stopped part ends like a failed one and `run` gives the
      // final answer.
      if (this.#request.signal.aborted) throw stoppedError();
      const isHere = nodeId === ownNodeId(this.#cluster);
      const report = await (isHere ? this.#doHere(part, own) : this.#doThere(part, own));
      // The final figure takes the place of the live one; adding it would count the same tokens
      // twice.
      this.#live.set(part, dynamicRunUsage(report));
      this.#isBlocked ||= report.retry_blocked === true;
      results = list(record(report.vars).shard_results);
    } catch (error) {
      const { __dynamicUsage, __workflowNoRetry } = marksOf(error);
      // Tokens spent before a failure still count: first what the error carries, then the last
      // live figure, then nothing.
      this.#live.set(part, usageIn(__dynamicUsage) ?? this.#live.get(part) ?? NO_USAGE);
      this.#isBlocked ||= __workflowNoRetry === true;
      const message = messageOf(error);
      const about = { part, error: message.slice(0, MAX_ERROR_CHARS) };
      this.#needs.log.warn('scale-out', '多机扩编一段失败，交给失败分片重跑', about);
      results = shards.map(() => ({ error: message }));
    }
    // Results come in the order of the part's shards and go back to their places in the whole.
    // With the indices 1 and 3, result 0 goes to place 1 and result 1 to place 3. A shard without
    // a result gets an error, so no place stays empty.
    for (const [at, index] of indices.entries()) this.#results[index] = results[at] ?? { error: t('没有返回结果') };
  }

  #doHere(part: number, own: Partial<DynamicRunRequest>): Promise<Loose> {
    const { runId: checkpointId = '', sources = [] } = this.#owners[part] ?? {};
    // The part's own latest run is tried first, then the older ones it came from.
    const [resumeFrom, ...resumeFallbacks] = [checkpointId, ...sources];
    this.#note(part, {});
    return this.#here({
      ...this.#request,
      ...own,
      ...{ checkpointId, resumeFrom, resumeFallbacks },
      // The id from the start moves to the head of the sources when a new one comes: `part-a`
      // followed by `run-b` leaves `run-b` with the source `part-a`. A later resume can still fall
      // back to it.
      onCheckpoint: (runId) => this.#note(part, { runId, sources: [checkpointId, ...sources].slice(0, 10) }),
      onProgress: ({ agents, usage }) => {
        this.#live.set(part, usage);
        this.#agents.set(part, agents);
        // Whoever asked sees one run, so the sums of all parts are passed on, not this part's
        // figures.
        this.#request.onProgress({ agents: this.#allAgents, usage: this.#usage });
      },
    });
  }

  /**
   * Sends the part off and waits for its report. Unlike `#doHere`, it resumes from the sources
   * alone; the part's own run id travels as `checkpointId`.
   */
  async #doThere(part: number, own: Partial<DynamicRunRequest>): Promise<Loose> {
    const { nodeId = '', runId = '', sources = [], taskId = '' } = this.#owners[part] ?? {};
    const { approvalContext, ast, signal } = this.#request;
    const [resumeFrom, ...resumeFallbacks] = sources;
    // Marked as started before it is sent, so a checkpoint exists even if the application ends
    // while the other machine works.
    this.#note(part, {});
    const dispatch: Dispatch = {
      ...{ taskId, idempotencyKey: taskId, targetNodeId: nodeId, roleId: 'dynamic.run', priority: 'normal' },
      payload: {
        ...{ ast, approvalContext, ...own, checkpointId: runId, resumeFrom, resumeFallbacks },
        ...{ dispatcherNodeId: ownNodeId(this.#cluster), responseLocale: getLocale() },
      },
    };
    const { helperRuns } = this.#needs;
    const id = `remote:${taskId}`;
    // Listed under the run that owns it, so that stopping that helper cancels the same dispatch on
    // the other machine.
    helperRuns.track({
      ...{ id, owner: approvalContext.runId, nodeId: approvalContext.nodeId, remote: true },
      ...{ before: NO_USAGE, live: NO_USAGE, agents: [] },
      stop: () => cancelRemote(this.#cluster, dispatch),
    });
    try {
      const { error, output, status } = await dispatchWithAbort(this.#cluster, dispatch, signal);
      const report = record(output);
      if (status === 'success') {
        // A report without a run id leaves the noted one as it is.
        if (text(report.run_id)) this.#note(part, { runId: text(report.run_id) });
        return report;
      }
      // The marks carry the report's facts over the throw; `#doPart` reads them for the usage and
      // the block on retries. Usage is set only when the report has some, so that the fallback
      // there still works.
      throw Object.assign(new CodedError('REMOTE_WORK_FAILED', error || t('员工机执行失败')), {
        __workflowNoRetry: report.retry_blocked === true,
        ...(isRecord(report.__usage) && { __dynamicUsage: usageIn(report.__usage) }),
      });
    } finally {
      // Also after a failure or a stop, or the list would go on showing a helper that has ended.
      helperRuns.untrack(id);
    }
  }

  /** The engine has it on disk before anything more is told. */
  #note(part: number, news: Partial<PartOwner>): void {
    const owner = this.#owners[part];
    if (owner) this.#owners[part] = { ...owner, ...news, started: true };
    // All parts are encoded each time, so the newest checkpoint alone is enough to resume every
    // one of them.
    this.#request.onCheckpoint(encodeCheckpoint(this.#owners));
  }

  get #usage(): TokenUsage {
    return [...this.#live.values()].reduce(addUsage, NO_USAGE);
  }

  /** Each part counts its shards from 0. */
  get #allAgents(): readonly Loose[] {
    // Puts the shard's place in the whole into the label. For a part with the indices 1 and 3,
    // `pipeline[i1` becomes `pipeline[i3`. Labels that don't begin this way stay as they are.
    return [...this.#agents].flatMap(([part, agents]) =>
      agents.map((agent) => ({
        ...agent,
        label: text(agent.label).replace(/(?<=^pipeline\[i)\d+/, (at) => `${this.#owners[part]?.indices[Number(at)]}`),
      })),
    );
  }
}
