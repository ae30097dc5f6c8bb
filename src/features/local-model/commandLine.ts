// Asks the agent's command line about the local model. There is always an answer: what went wrong is one, too.

import { ENVIRONMENT, LOCAL_MODEL_COMMAND, type LocalModelOption } from '../../../agent/contract.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { isRecord, jsonIn, type Loose, record, text } from '../../base/loose.ts';
import type { Environment } from '../../base/processes/environment.ts';
import { t } from '../../base/texts/translate.ts';
import type { AgentLaunch } from '../../core/engines/launch/forms.ts';
import { hearProgram } from '../../core/provisioning/python/heardProgram.ts';

export interface AgentCommandLine {
  /** Nothing when there is no agent. */
  readonly launch: () => AgentLaunch | undefined;
  readonly environment: () => Environment;
  /** Where the vendor lists the models. */
  readonly feed: () => string;
}

/**
 * Fields beyond these two come along unchecked, so readers narrow each one before they use it.
 */
export type CliAnswer = Loose & { readonly ok: boolean; readonly error?: string };

export interface CliOptions {
  readonly timeoutMs?: number;
  readonly onProgress?: ((progress: Loose) => void) | undefined;
}

const QUICK_MS = 30_000;
const MAX_ERROR_OUTPUT = 2000;

export const failed = (error: string): CliAnswer & { readonly ok: false; readonly error: string } => ({
  ok: false,
  error,
});

/**
 * Failures come back as answers, looked for in a fixed order: no launch, a failed start, a
 * timeout, no printed record. Only after these does the printed record count.
 */
export async function runCli(
  agent: AgentCommandLine,
  args: readonly [LocalModelOption, ...(LocalModelOption | (string & {}))[]],
  { timeoutMs = QUICK_MS, onProgress }: CliOptions = {},
): Promise<CliAnswer> {
  const launch = agent.launch();
  if (!launch) return failed(t('找不到智能体的命令行程序，请重新安装应用'));
  let answer: Loose | undefined;
  let errors = '';
  const signal = AbortSignal.timeout(timeoutMs);
  const { code, startFailure } = await hearProgram({
    command: launch.exe,
    args: [...launch.argsPrefix, ...LOCAL_MODEL_COMMAND, ...args, '--json'],
    env: { ...agent.environment(), [ENVIRONMENT.localModelFeed]: agent.feed() },
    signal,
    onLine(line, stream) {
      // Cut after each line, so that a talkative command leaves at most 2000 characters, the
      // latest ones.
      if (stream === 'errors') errors = `${errors}${line}\n`.slice(-MAX_ERROR_OUTPUT);
      const said = stream === 'output' ? jsonIn(line) : undefined;
      if (!isRecord(said)) return;
      // Progress is passed on and never becomes the answer. Of several other records the last one
      // stands.
      if ('progress' in said) onProgress?.(record(said.progress));
      else answer = said;
    },
  });
  if (startFailure) return failed(t('启动智脑命令失败：{p0}', { p0: messageOf(startFailure) }));
  // Asked before the answer is looked at: once the time is up, even a record that was already
  // printed is dropped.
  if (signal.aborted) return failed(t('智脑操作超时'));
  if (!answer) return failed(errors.trim() || t('智脑操作失败（退出码 {code}）', { code: code ?? -1 }));
  const { error, ok, values } = answer;
  // The record is spread first so that the later fields override it. A missing `ok` follows from
  // the exit code: `{"a":1}` with code 0 becomes `{"a":1,"ok":true}`.
  return {
    ...answer,
    ok: typeof ok === 'boolean' ? ok : code === 0,
    ...(text(error) && { error: t(text(error), record(values) as Record<string, string>) }),
  };
}
