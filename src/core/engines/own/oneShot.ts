// Runs one command of the agent that prints its result as JSON and ends. A run settles once and leaves no process behind.

import { CodedError } from '../../../base/codedError.ts';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { jsonIn, record } from '../../../base/loose.ts';
import { readRegisteredBackgroundPids } from '../../../base/processes/backgroundPids.ts';
import { terminateChild } from '../../../base/processes/tree.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AgentProgram } from '../child/childSession.ts';
import { humanizeExit, humanizeSpawnError } from '../errorTexts.ts';
import { startAgentProcess } from '../launch/agentProcess.ts';
import { endOf } from '../launch/processEnd.ts';
import { reportStartFailure, type StartFailure } from '../launch/startHooks.ts';
import { startEventsLogTailer } from './eventsLog.ts';

const ONESHOT_HARD_TIMEOUT_MS = 30 * 60_000;
const STOP_GRACE_MS = 5000;
const KEPT_ERROR_OUTPUT = 4096;
const SOURCE = 'quorvane-agent';

export type OneShotProgram = Pick<AgentProgram, 'launch' | 'environment' | 'home' | 'log'>;

export interface OneShot {
  /** Names the run in the log. */
  readonly kind: 'collab-run' | 'collab-validate' | 'delegate';
  readonly args: readonly string[];
  /** After these there is a result, whatever it says. */
  readonly acceptExitCodes: readonly number[];
  readonly workingDirectory?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

export async function runOneShot(program: OneShotProgram, run: OneShot): Promise<unknown> {
  const { log } = program;
  const { kind, acceptExitCodes } = run;
  const { exitCode, output, errorOutput, hasTimedOut } = await runToEnd(program, run).catch((error) => {
    const { code, message } = record(error);
    log.warn(SOURCE, `[quorvane-agent ${kind}] process error`, { code, message });
    throw new CodedError('AGENT_START_FAILED', reported('spawn', humanizeSpawnError(error)), { cause: error });
  });
  if (hasTimedOut) {
    const minutes = ONESHOT_HARD_TIMEOUT_MS / 60_000;
    throw new CodedError(
      'AGENT_TASK_TIMEOUT',
      t('协作任务超过 {p0} 分钟没有返回，已自动停止。请稍后重试；若反复出现，请检查网络与模型服务是否正常。', {
        p0: minutes,
      }),
    );
  }
  const result = jsonIn(output.slice(Math.max(0, output.indexOf('{'))));
  if (!acceptExitCodes.includes(exitCode)) {
    log.warn(SOURCE, `[quorvane-agent ${kind}] exited`, { exitCode, errorOutput: errorOutput.slice(-800) });
    const otherwise = t('协作任务没有完成，请重试；若反复出现，请检查网络与模型服务是否正常。');
    throw new CodedError('AGENT_TASK_FAILED', reported('exit', humanizeExit(errorOutput, otherwise)));
  }
  if (result !== undefined) return result;
  const facts = { exitCode, output: output.slice(0, 400), errorOutput: errorOutput.slice(-400) };
  log.warn(SOURCE, `[quorvane-agent ${kind}] invalid JSON`, facts);
  throw new CodedError('AGENT_RESULT_INVALID', t('Quorvane 运行时返回结果异常，请稍后重试'));
}

/** People read that the engine is repaired: it has to be. */
function reported(stage: StartFailure['stage'], message: string): string {
  reportStartFailure({ stage, message });
  return message;
}

async function runToEnd({ launch, environment, home, log }: OneShotProgram, { kind, signal, ...run }: OneShot) {
  const child = startAgentProcess(launch(), run.args, {
    env: environment(),
    stdio: ['ignore', 'pipe', 'pipe'],
    cwd: run.workingDirectory,
    agentHome: home,
    log,
  });
  const output: Buffer[] = [];
  let errorOutput = '';
  let hasTimedOut = false;
  child.stdout?.on('data', (chunk: Buffer) => output.push(chunk));
  const decode = createChunkDecoder(true);
  child.stderr?.on('data', (chunk: Buffer) => {
    const piece = decode(chunk);
    errorOutput = (errorOutput + piece).slice(-KEPT_ERROR_OUTPUT);
    for (const line of piece.split(/\r?\n/).filter(Boolean)) {
      log.info(SOURCE, `[quorvane-agent ${kind} stderr] ${line.slice(0, 800)}`);
    }
  });

  const stop = () =>
    void terminateChild(child, { graceMs: STOP_GRACE_MS, protect: () => readRegisteredBackgroundPids(home) });
  const timer = setTimeout(() => {
    hasTimedOut = true;
    stop();
  }, ONESHOT_HARD_TIMEOUT_MS);
  signal?.addEventListener('abort', stop, { once: true });
  if (signal?.aborted) stop();
  const events = startEventsLogTailer(home, log, kind);
  try {
    const { code } = await endOf(child, home);
    // On Windows a process that was ended by force has a usual code.
    const exitCode = signal?.aborted ? -1 : (code ?? -1);
    return { exitCode, output: Buffer.concat(output).toString().trim(), errorOutput, hasTimedOut };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
    events.drainOnceAndStop();
  }
}
