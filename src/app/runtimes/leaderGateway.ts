// The messaging gateway runs on the machine that leads the cluster. A new leader waits until no other machine serves the
// same bots any more: two at once would each answer the same messages.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { list, record } from '../../base/loose.ts';

const PROBE_MS = 5000;
const RETRY_MS = 20_000;
/** After so many tries it looks less often. */
const QUICK_TRIES = 3;
const SLOW_RETRY_MS = 60_000;
const WARN_EVERY = 30;

export interface LeaderGatewayNeeds {
  readonly cluster: {
    getSelf(): { readonly nodeId: string };
    getOnlineNodes(): readonly { readonly nodeId: string; readonly status: string }[];
    dispatchTask(dispatch: object): Promise<unknown>;
  };
  readonly gateway: {
    start(): Promise<unknown>;
    stop(): Promise<unknown>;
    /** Names of the bots that it serves. */
    getImIdentityLocks(): readonly string[] | null;
  };
  readonly log: Log;
  readonly wait?: (ms: number) => Promise<unknown>;
}

export interface LeaderChange {
  readonly currentLeader: string | null;
  readonly isSelfLeader: boolean;
  readonly reason?: string;
}

/** Gives what hears of each change of the leader. A later change takes the place of what an earlier one began. */
export function runGatewayOnLeader(needs: LeaderGatewayNeeds): (change: LeaderChange) => Promise<void> {
  const { gateway, log } = needs;
  const pause = needs.wait ?? ((ms: number) => wait(ms, undefined, { ref: false }));
  let latest = 0;

  return async ({ currentLeader, isSelfLeader, reason }) => {
    latest += 1;
    const own = latest;
    const isCurrent = () => own === latest;
    log.info('gateway', 'leader 变更触发 gateway 重新评估', { currentLeader, isSelfLeader, reason });
    if (!isSelfLeader) {
      await attempt(() => gateway.stop(), 'leader 让位停止 gateway 失败');
      return;
    }
    for (let tries = 0; isCurrent(); tries++) {
      const rival = await findRival();
      if (!isCurrent()) return;
      if (!rival) {
        await attempt(() => gateway.start(), 'leader 上任启动 gateway 失败');
        return;
      }
      warnOfRival(rival, tries);
      await pause(tries < QUICK_TRIES ? RETRY_MS : SLOW_RETRY_MS);
    }
  };

  async function attempt(change: () => Promise<unknown>, failure: string): Promise<void> {
    try {
      await change();
    } catch (error) {
      log.warn('gateway', failure, { error: messageOf(error) });
    }
  }

  /** The machine that still serves one of our bots. One that doesn't answer counts as none. */
  async function findRival(): Promise<string | undefined> {
    try {
      const { nodeId: ownId } = needs.cluster.getSelf();
      const others = needs.cluster.getOnlineNodes().filter(({ nodeId, status }) => nodeId && status === 'online');
      for (const { nodeId } of others) {
        if (nodeId !== ownId && (await servesOurBots(nodeId))) return nodeId;
      }
    } catch (error) {
      log.warn('gateway', 'leader 双启防护探测异常，按无冲突继续启动', { error: messageOf(error) });
    }
    return undefined;
  }

  async function servesOurBots(nodeId: string): Promise<boolean> {
    const question = {
      ...{ taskId: randomUUID(), idempotencyKey: randomUUID(), targetNodeId: nodeId },
      ...{ roleId: 'status.report', priority: 'normal', payload: {} },
    };
    const asked = needs.cluster.dispatchTask(question).catch(() => undefined);
    const { output, status } = record(await Promise.race([asked, wait(PROBE_MS, undefined, { ref: false })]));
    const { gatewayRunning, imIdentityLocks } = record(output);
    if (status !== 'success' || gatewayRunning !== true) return false;
    const theirs = list(imIdentityLocks).map(String);
    const ours = gateway.getImIdentityLocks() ?? [];
    // Who can't say which bots it serves may serve ours.
    return theirs.length === 0 || ours.length === 0 || theirs.some((lock) => ours.includes(lock));
  }

  function warnOfRival(nodeId: string, tries: number): void {
    const rival = `leader 双启防护：节点 ${nodeId}`;
    if (tries < QUICK_TRIES) {
      log.warn('gateway', `${rival} 已在跑同一个 IM 机器人的 gateway，退避 20s 复查（第 ${tries + 1} 次）`);
    } else if (tries === QUICK_TRIES || tries % WARN_EVERY === 0) {
      const message = `${rival} 仍在跑同一个 IM 机器人的 gateway，改为每分钟复查，对端停了本机自动接手`;
      log.warn('gateway', message);
    }
  }
}
