// The account's traces of workflow runs, for whatever runs workflows.

import { messageOf } from '../../base/errors/messageOf.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { RunTraceRecorder, type RunTraceRecorderNeeds } from '../../core/telemetry/traces/recorder.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** People are at work by then, and a start has enough to do. */
const PRUNE_AFTER_MS = 60_000;

export interface RunTraceNeeds extends Pick<RuntimeNeeds, 'desktop' | 'scope'> {
  readonly memoryRepository: RunTraceRecorderNeeds['memory'];
  readonly prices: RunTraceRecorderNeeds['prices'];
  readonly freshenPrices: () => Promise<void>;
  readonly modelInUse: () => string | undefined;
}

export function openRunTraces(needs: RunTraceNeeds) {
  const { desktop, scope, memoryRepository, prices, freshenPrices, modelInUse } = needs;
  const { log } = desktop;
  const warn = (message: string) => (error: unknown) => log.warn('workflow', message, { error: messageOf(error) });
  const open = () =>
    new RunTraceRecorder({
      memory: memoryRepository,
      prices,
      modelInUse,
      // Before the first employee has answered.
      onBegin: () => void freshenPrices().catch(warn('未能更新价格')),
      onError: warn('运行轨迹写盘失败'),
      onSecretLeak: (runId, names) => log.warn('workflow', '工作流变量里出现疑似凭据（轨迹已脱敏）', { runId, names }),
    });
  let runTraces = open();
  scope.beforeAccountKeyChange(() => runTraces.close());
  scope.beforeCopy(() => runTraces.flushAll());
  scope.onAccountKeyChange(() => {
    runTraces = open();
  });
  onAppWillQuit('run-traces', () => runTraces.flushAll());

  async function prune(): Promise<void> {
    // Until somebody has signed in there is nothing, and nothing may stand in the way of what moves into their home.
    if (!scope.getActiveAccountKey()) return;
    const { traces, snapshots } = await runTraces.prune();
    if (traces > 0) log.info('workflow', '已清理过期运行轨迹', { count: traces });
    if (snapshots > 0) log.info('workflow', '已清理过期运行快照', { count: snapshots });
  }
  setTimeout(() => void prune().catch(warn('未能清理过期运行轨迹')), PRUNE_AFTER_MS).unref();
  /** Of the account in use. */
  return { runTraces: () => runTraces };
}
