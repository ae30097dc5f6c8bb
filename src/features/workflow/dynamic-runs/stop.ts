// Stops a run of helpers on the service, and watches until it really has ended: what it still spends meanwhile is booked.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { YelvoApiError } from '../../../core/runtime/serviceError.ts';
import type { TokenUsage } from '../scale-out/dynamicRun.ts';
import type { HelperRun, StopReason } from './inFlight.ts';
import type { DynamicRunNeeds } from './needs.ts';
import { noteAgents, totalOf } from './progress.ts';
import { agentsOf, cancelOn, serviceClient, statusOf } from './service.ts';

const STOP_POLL_MS = 2000;
/** A service that hasn't ended it by then is restarted, if nobody else needs it. */
const STOP_GRACE_MS = 15_000;
const STOP_MONITOR_MAX_MS = 10 * 60_000;

const SOURCE = 'scale-out';

/** `told`: what the engine had heard of when it stopped listening; nothing while it still listens. */
export async function startHardStop(
  needs: DynamicRunNeeds,
  run: HelperRun,
  reason: StopReason,
  told: () => TokenUsage | undefined,
): Promise<void> {
  const { log, helperRuns } = needs;
  log.info(SOURCE, 'stopping dynamic run', { runId: run.id, reason, tokens: totalOf(run.live) });
  try {
    await cancelOn(serviceClient(needs), run.id).catch((error) =>
      log.warn(SOURCE, 'dynamic cancel failed', { runId: run.id, error: messageOf(error) }),
    );
    await untilEnded(needs, run);
    await bookLateUsage(needs, run, told());
  } catch (error) {
    log.warn(SOURCE, 'dynamic stop watch failed', { runId: run.id, error: messageOf(error) });
  } finally {
    helperRuns.untrack(run.id);
  }
}

async function untilEnded(needs: DynamicRunNeeds, run: HelperRun): Promise<void> {
  const { helperRuns, isServiceFree, log } = needs;
  const startedAt = performance.now();
  // Its own answer may have come meanwhile: then nobody tracks it any more.
  while (helperRuns.inFlight.includes(run) && !run.isForceKilled) {
    const status = await statusNow(needs, run);
    if (status !== undefined && status !== 'running' && status !== 'cancelling') return;
    const waitedMs = performance.now() - startedAt;
    if (waitedMs > STOP_MONITOR_MAX_MS) {
      log.warn(SOURCE, 'dynamic run did not stop; giving up watching', { runId: run.id });
      return;
    }
    if (waitedMs > STOP_GRACE_MS && isServiceFree(run.owner)) return forceKillRuntime(needs);
    await wait(STOP_POLL_MS, undefined, { ref: false });
  }
}

/** "gone" when the service knows nothing of it; nothing when it doesn't answer. */
async function statusNow(needs: DynamicRunNeeds, run: HelperRun): Promise<string | undefined> {
  try {
    const report = await statusOf(serviceClient(needs), run.id);
    noteAgents(run, agentsOf(report));
    return report.status;
  } catch (error) {
    return error instanceof YelvoApiError && error.status === 404 ? 'gone' : undefined;
  }
}

/** Ends all runs of helpers on this machine. */
async function forceKillRuntime({ helperRuns, log, service }: DynamicRunNeeds): Promise<void> {
  const own = helperRuns.inFlight.filter(({ remote }) => !remote);
  for (const run of own) run.isForceKilled = true;
  const about = { runIds: own.map(({ id }) => id) };
  log.warn(SOURCE, 'dynamic run still running after grace period; restarting the agent runtime to stop it', about);
  await service()
    ?.restart('dynamic-hard-stop')
    .catch((error) => log.warn(SOURCE, 'agent runtime restart for hard stop failed', { error: messageOf(error) }));
}

async function bookLateUsage(
  { log, runTraces }: DynamicRunNeeds,
  { before, id, live, model, nodeId, owner }: HelperRun,
  told: TokenUsage | undefined,
): Promise<void> {
  if (!told) return;
  const tokensIn = Math.max(0, before.tokensIn + live.tokensIn - told.tokensIn);
  const tokensOut = Math.max(0, before.tokensOut + live.tokensOut - told.tokensOut);
  if (tokensIn + tokensOut === 0) return;
  log.info(SOURCE, 'dynamic run kept spending after stop; recording late usage', { runId: id, tokensIn, tokensOut });
  await runTraces().lateScaleOutUsage(owner, nodeId, { tokensIn, tokensOut, ...(model && { model }) });
}
