// Lets pages hand work to the application's own engine without a chat: a document that says how several employees work
// together, or one goal.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { finiteNumber, type Loose, list, number, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { CollabResult, CollabStep, DelegationResult, StepFigures } from '../../../bridge/requests/engines.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import type { AuthState } from '../../accounts/accountContext.ts';
import { humanizeReplyError } from '../../models/calls/replyErrors.ts';
import type { QuorvaneAgentEngine } from '../own/ownEngine.ts';

const SOURCE = 'collab';
const USUAL_WORKERS = 8;
const LOGGED_YAML = 400;
const LOGGED_SUMMARY = 200;

export interface CollaborationNeeds {
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'runCollab' | 'validateCollab' | 'delegate'>;
  readonly authState: Readonly<AuthState>;
  /** The most employees that may work at once. */
  readonly maxWorkers: number;
  /** Told what each step took. An empty model is the usual one. */
  readonly tokenTracker?: { record(use: TokenUse): unknown } | undefined;
  readonly log: Log;
}

export function registerAgentHandlers({ handle }: Registrar, needs: CollaborationNeeds): void {
  handle('QUORVANE_COLLAB_RUN', (payload) => runCollab(needs, payload));
  handle('QUORVANE_COLLAB_VALIDATE', (payload) => {
    validatePayload(payload, 'QUORVANE_COLLAB_VALIDATE', { yaml: 'string' });
    return needs.ownEngine.validateCollab(payload.yaml);
  });
  handle('QUORVANE_DELEGATE', (payload) => delegate(needs, payload));
}

export async function runCollab(
  { ownEngine, authState, maxWorkers: most, tokenTracker, log }: CollaborationNeeds,
  payload: Sent<'QUORVANE_COLLAB_RUN'>,
): Promise<CollabResult> {
  validatePayload(payload, 'QUORVANE_COLLAB_RUN', { yaml: 'string' });
  requireSignIn(authState);
  const { yaml } = payload;
  const options = present({
    reducer: text(payload.reducer) || undefined,
    stopOnError: typeof payload.stopOnError === 'boolean' ? payload.stopOnError : undefined,
    workingDirectory: text(payload.workingDirectory) || undefined,
  });
  const wanted = Math.floor(number(payload.maxWorkers));
  const maxWorkers = Math.min(wanted >= 1 ? wanted : USUAL_WORKERS, most);
  const runId = `native-collab:${randomUUID()}`;
  const yamlPreview = yaml.length > LOGGED_YAML ? `${yaml.slice(0, LOGGED_YAML)}…` : yaml;
  log.info(SOURCE, '收到 collab run 请求', { runId, yamlLen: yaml.length, yamlPreview, ...options, maxWorkers });
  const startedAt = performance.now();
  const durationMsActual = () => Math.round(performance.now() - startedAt);
  try {
    const result = collabResult(record(await ownEngine.runCollab({ yaml, ...options, maxWorkers })));
    for (const step of result.steps) countStep(tokenTracker, runId, step);
    const stepBreakdown = result.steps.map(({ stepName, summary, toolTrace: _, ...step }) => ({
      ...{ ...step, step: stepName },
      summaryLen: summary.length,
      summaryPreview: summary.slice(0, LOGGED_SUMMARY),
    }));
    const { finalOutput: _, steps, ...figures } = result;
    const facts = { runId, ...figures, steps: steps.length, durationMsActual: durationMsActual(), stepBreakdown };
    log.info(SOURCE, 'collab run 完成', facts);
    return result;
  } catch (error) {
    const stack = error instanceof Error ? error.stack?.split('\n').slice(0, 6).join('\n') : undefined;
    const facts = { runId, message: messageOf(error), stack, durationMsActual: durationMsActual() };
    log.error(SOURCE, 'collab run 失败', facts);
    throw worded(error);
  }
}

export async function delegate(
  { ownEngine, authState, tokenTracker }: CollaborationNeeds,
  payload: Sent<'QUORVANE_DELEGATE'>,
): Promise<DelegationResult> {
  validatePayload(payload, 'QUORVANE_DELEGATE', { goal: 'string' });
  requireSignIn(authState);
  const { goal, context, role, toolsets, maxIterations, contextMode, model, workingDirectory } = payload;
  const delegation = present({
    goal,
    context: text(context) || undefined,
    role: text(role) || undefined,
    toolsets: Array.isArray(toolsets) ? toolsets.map((toolset) => text(toolset)).filter(Boolean) : undefined,
    maxIterations: finiteNumber(maxIterations),
    contextMode: text(contextMode) || undefined,
    model: text(model) || undefined,
    workingDirectory: text(workingDirectory) || undefined,
  });
  try {
    const result = delegationResult(record(await ownEngine.delegate(delegation)));
    countStep(tokenTracker, `delegate:${randomUUID()}`, result);
    return result;
  } catch (error) {
    throw worded(error);
  }
}

function countStep(
  tokenTracker: CollaborationNeeds['tokenTracker'],
  sessionId: string,
  { model, tokens, durationSeconds = 0 }: StepFigures & { readonly durationSeconds?: number },
): void {
  const { input, output, cached } = record(tokens);
  const [tokensIn, tokensOut, cachedTokens] = [number(input), number(output), number(cached)];
  if (tokensIn + tokensOut === 0) return;
  const call = { timestamp: Date.now(), roleId: 'cluster_task', sessionId, durationMs: durationSeconds * 1000 };
  tokenTracker?.record({ ...call, model: text(model), tokensIn, tokensOut, cachedTokens });
}

/** As a failed chat would say it. */
const worded = (error: unknown): Error =>
  error instanceof CodedError ? error : new CodedError('AGENT_TASK_FAILED', humanizeReplyError(messageOf(error)));

function requireSignIn({ authenticated }: Readonly<AuthState>): void {
  if (!authenticated) throw new CodedError('AUTH_REQUIRED', t('请先登录后再使用'));
}

export const collabResult = (result: Loose): CollabResult => ({
  runnerType: text(result.runner_type),
  steps: list(result.steps).map((step) => collabStep(record(step))),
  finalOutput: text(result.final_output),
  totalDurationSeconds: number(result.total_duration_seconds),
  successCount: number(result.success_count),
  errorCount: number(result.error_count),
});

const collabStep = (step: Loose): CollabStep =>
  present({
    taskIndex: number(step.task_index),
    stepName: text(step.step_name),
    status: step.status === 'ok' || step.status === 'skipped' ? step.status : 'error',
    summary: text(step.summary),
    durationSeconds: finiteNumber(step.duration_seconds),
    toolTrace: step.tool_trace,
    ...figuresOf(step),
  });

export function delegationResult(result: Loose): DelegationResult {
  const step = record(list(result.steps)[0]);
  const errCount = number(result.error_count);
  const error = messageOf(result.error);
  const errorMessage =
    errCount > 0
      ? userFacingError(error || text(step.summary), t('{errCount} 步出错', { errCount }))
      : error && userFacingError(error, t('执行出错'));
  return present({
    status: result.status === 'error' || errCount > 0 ? 'error' : 'ok',
    summary: text(result.final_output) || text(step.summary),
    durationSeconds: finiteNumber(result.total_duration_seconds) ?? finiteNumber(step.duration_seconds),
    errorMessage: errorMessage || undefined,
    ...figuresOf(step),
  });
}

const figuresOf = ({ api_calls: apiCalls, exit_reason: exitReason, model, tokens }: Loose): StepFigures =>
  present({ apiCalls: finiteNumber(apiCalls), exitReason, model, tokens });
