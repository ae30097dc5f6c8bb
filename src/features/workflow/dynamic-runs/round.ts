// One run of helpers on the service, from the request to its report.

import {
  CAPABILITIES,
  type DynamicOrder,
  type DynamicReport,
  NO_TOOLS,
  SERVICE_PATHS,
} from '../../../../agent/contract.ts';
import { record } from '../../../base/loose.ts';
import { endpointIsOnPrem } from '../../../base/onPremises.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import { registerWorkflowApprovalSession } from '../../../core/approvals/workflowScope.ts';
import { turnFrameFields } from '../../../core/engines/protocol/turnFields.ts';
import { YelvoApiError } from '../../../core/runtime/serviceError.ts';
import type { WorkflowRunId } from '../engine/run.ts';
import { addUsage, type DynamicRunRequest, NO_USAGE, type TokenUsage } from '../scale-out/dynamicRun.ts';
import { orStopped } from '../stopped.ts';
import type { HelperRun } from './inFlight.ts';
import type { DynamicRunNeeds } from './needs.ts';
import { noteAgents, withProgressPolling } from './progress.ts';
import { agentsOf, serviceClient } from './service.ts';
import { startHardStop } from './stop.ts';

const RUN_TIMEOUT_MS = 30 * 60_000;
/** The run ends before we give up waiting for it. */
const RUN_LIMIT_SECONDS = RUN_TIMEOUT_MS / 1000 - 60;
const LOCAL_MODEL_DEFAULT_CONCURRENCY = 2;

/** Whose work it is, and how much it may do unasked. */
export interface ApprovalContext {
  readonly runId: WorkflowRunId;
  readonly nodeId: string;
  readonly conversationId?: string | undefined;
  readonly permissionMode?: ConversationMode | undefined;
}

export interface LocalRunRequest extends DynamicRunRequest {
  readonly approvalContext: ApprovalContext;
  /** The employee whose helpers they are. */
  readonly roleId: string;
  readonly folder: string;
}

export interface Round {
  readonly id: string;
  /** Names under which earlier rounds kept what was finished, the newest first. */
  readonly sources: readonly string[];
  readonly before: TokenUsage;
  readonly tokenCeiling: number;
}

/** How a round ended: as the service says it, or without a word of it. */
export interface RoundEnd extends Omit<Partial<DynamicReport>, 'guardrail_hit' | 'status'> {
  readonly run_id: string;
  readonly status?: string | undefined;
  readonly guardrail_hit?: DynamicReport['guardrail_hit'] | 'ServiceLost' | undefined;
  /** We ended it ourselves. */
  readonly __appStop?: 'ceiling' | 'spend_limit';
}

/** The mode that somebody wishes, if the chat may have it. */
export function effectiveDynamicRunMode(
  { runtimeState }: Pick<DynamicRunNeeds, 'runtimeState'>,
  { conversationId = '', permissionMode }: Partial<ApprovalContext>,
): ConversationMode {
  const { allowed, mode } = runtimeState.getConversationModeState(conversationId);
  return permissionMode && allowed.includes(permissionMode) ? permissionMode : mode;
}

/** Fails as stopped as soon as nobody wants the result any more; what still runs then is watched until it ends. */
export async function runRound(needs: DynamicRunNeeds, request: LocalRunRequest, round: Round): Promise<RoundEnd> {
  const { approvalContext, signal } = request;
  const { runId: owner, nodeId, conversationId } = approvalContext;
  const { helperRuns } = needs;
  let told = round.before;
  const run: HelperRun = {
    ...{ id: round.id, owner, nodeId, remote: false, model: request.ast.stages[0]?.model },
    ...{ before: round.before, ceiling: round.tokenCeiling, live: NO_USAGE, agents: [] },
    stop: (reason) => void startHardStop(needs, run, reason, () => (signal.aborted ? told : undefined)),
  };
  const permissionMode = effectiveDynamicRunMode(needs, approvalContext);
  const order = orderFor(needs, request, round, permissionMode);
  const answer = serviceClient(needs).postRawLong(SERVICE_PATHS.workflowRun, order, RUN_TIMEOUT_MS);
  helperRuns.track(run);
  const endScope = registerWorkflowApprovalSession(run.id, { runId: owner, nodeId, conversationId, permissionMode });
  const ended = answer.then((report) => noteAgents(run, agentsOf(record(report))));
  void ended.catch(() => {}).finally(endScope);

  const stop = () => helperRuns.requestStop(run.id, 'cancel');
  signal.addEventListener('abort', stop, { once: true });
  let isSeen = round.id === request.checkpointId;
  const watched = {
    ...{ run, signal },
    onProgress(progress: Parameters<typeof request.onProgress>[0]) {
      told = progress.usage;
      request.onProgress(progress);
    },
    onSeen() {
      if (!isSeen) request.onCheckpoint(run.id);
      isSeen = true;
    },
  };
  try {
    const report = record(await orStopped(signal, withProgressPolling(needs, watched, answer)));
    return withAppStop({ ...report, run_id: run.id } as RoundEnd, run);
  } catch (error) {
    if (signal.aborted || !isLoss(error)) throw Object.assign(error as Error, spent(run));
    const agents = run.agents.map((agent) =>
      agent.status === 'running' ? { ...agent, status: 'interrupted' as const } : agent,
    );
    // What they had begun to do outside isn't known here; only a further round, which has their histories, knows.
    const lost = { status: 'guardrail_stopped', guardrail_hit: 'ServiceLost', retry_blocked: true } as const;
    return withAppStop({ ...lost, run_id: run.id, agents }, run);
  } finally {
    signal.removeEventListener('abort', stop);
    if (!signal.aborted) helperRuns.untrack(run.id);
  }
}

const spent = ({ before, live }: HelperRun) => ({ __dynamicUsage: addUsage(before, live) });

/** The service or the helpers' process died, or the connection did. What was finished is kept. */
const isLoss = (error: unknown): boolean => error instanceof YelvoApiError && [0, 502].includes(error.status);

function withAppStop(end: RoundEnd, { stopReason }: HelperRun): RoundEnd {
  const isEarly = end.status === 'cancelled' || end.guardrail_hit !== undefined;
  if (!isEarly || !stopReason || stopReason === 'cancel') return end;
  return { ...end, status: 'guardrail_stopped', guardrail_hit: 'BudgetExhausted', __appStop: stopReason };
}

function orderFor(
  needs: DynamicRunNeeds,
  { approvalContext: { conversationId }, ast, folder, guardrails, roleId, vars }: LocalRunRequest,
  { id, sources, tokenCeiling }: Round,
  permissionMode: ConversationMode,
): DynamicOrder {
  const own = needs.resolveBrainForRole(roleId);
  const model = ast.stages[0]?.model;
  const brain = model ? needs.applyModelOverride(own, model) : own;
  const isLocal = endpointIsOnPrem({ provider: brain.provider });
  const turn = needs.buildTurnFields({
    ...{ conversationId, permissionMode, model: brain.model, provider: brain.provider, workingDirectory: folder },
    ...{ interactive: false, plainCompletion: ast.stages.every(({ toolsets }) => toolsets.includes(NO_TOOLS)) },
  });
  const most = brain.maxConcurrency ?? (isLocal ? LOCAL_MODEL_DEFAULT_CONCURRENCY : Number.POSITIVE_INFINITY);
  return {
    ...{ ast, vars, run_id: id, resume_from: sources, folder },
    turn: turnFrameFields(turn, new Set(CAPABILITIES), true),
    guardrails: {
      max_concurrency: Math.min(guardrails.maxConcurrency, most),
      max_agents: guardrails.maxAgents,
      token_ceiling: tokenCeiling,
      timeout_seconds: RUN_LIMIT_SECONDS,
    },
    ...needs.ownEngine.helperStart(brain),
  };
}
