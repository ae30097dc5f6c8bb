// Sees to it that this machine takes work from the cluster: without the router whoever sends some waits in vain.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';

const ATTEMPTS = 3;

export interface DispatchRouterNeeds {
  readonly cluster: { hasDispatchHandler(): boolean };
  /** Fails when it can't. */
  readonly registerDispatchRouter: () => unknown;
  readonly log: Log;
  readonly pause?: (ms: number) => Promise<unknown>;
}

/** Gives what sees to it, as often as somebody asks. It never fails; who asks meanwhile waits for the same attempts. */
export function dispatchRouterKeeper({ cluster, log, pause = wait, registerDispatchRouter }: DispatchRouterNeeds) {
  let running: Promise<void> | undefined;

  async function register(): Promise<void> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      try {
        await registerDispatchRouter();
        return;
      } catch (error) {
        log.warn('cluster', '统一派发路由器注册失败，稍后重试', { attempt, error: messageOf(error) });
        if (attempt < ATTEMPTS) await pause(attempt * 1000);
      }
    }
    log.error('cluster', '统一派发路由器注册失败：本机对集群不可用，任何派发都会在对端等满 10 秒后失败');
  }

  return async function ensureClusterDispatchRouter(): Promise<void> {
    if (cluster.hasDispatchHandler()) return;
    running ??= register().finally(() => {
      running = undefined;
    });
    await running;
  };
}
