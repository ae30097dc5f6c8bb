// Restarts of the agents' service, whoever asks for one. Running replies may end first, for a while. The others go on in the
// next service, most of them in mid-sentence; what can't is cut off and begun again. Windows see how far it has come.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { finiteNumber, number, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { AgentRestartResult, AgentServicePhase } from '../../../bridge/requests/agents.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { RestartGate } from '../../../core/runtime/restarts.ts';

export interface AgentRestartNeeds {
  readonly proc: {
    restart(reason: string): Promise<void>;
    getStatus(): string;
    setRestartGate(gate: RestartGate): void;
  };
  /** Conversations with a turn that runs in the service. */
  readonly busyConversations: () => readonly string[];
  /** Those of them whose turn the next service can't take up. */
  readonly cutOffConversations: () => readonly string[];
  /** How much else would be cut off. */
  readonly otherBusyCount?: () => number;
  /** Keeps the reply so far. */
  readonly interruptTurn: (conversationId: string) => Promise<unknown>;
  readonly resumeConversation: (conversationId: string) => Promise<unknown>;
  readonly notifyResumeFailed: (conversationId: string) => Promise<unknown>;
  readonly broadcast: (phase: AgentServicePhase) => void;
  readonly log: Log;
  readonly now?: () => number;
  readonly sleep?: (milliseconds: number) => Promise<unknown>;
}

interface DrainOptions {
  readonly force: boolean;
  readonly drainTimeoutMs: number;
}

const DEFAULT_DRAIN_TIMEOUT_MS = 60_000;
/** New turns wait for five minutes at most. */
const MAX_DRAIN_TIMEOUT_MS = 240_000;
const POLL_MS = 250;
const MAX_MESSAGE = 300;
const NOT_READY = 'not-ready';
const SOURCE = 'agent-service';
const noService: AgentRestartResult = { ok: false, drained: true, interrupted: [], message: NOT_READY };
const usualDrain: DrainOptions = { force: false, drainTimeoutMs: DEFAULT_DRAIN_TIMEOUT_MS };
/** It stands in the log. */
const plainReason = /^[\w.-]{1,32}$/;

export const clampDrain = (wanted: unknown): number =>
  Math.min(Math.max(finiteNumber(wanted) ?? DEFAULT_DRAIN_TIMEOUT_MS, 0), MAX_DRAIN_TIMEOUT_MS);

export class AgentServiceRestarter implements RestartGate {
  readonly #needs: AgentRestartNeeds;
  readonly #now: () => number;
  readonly #sleep: (milliseconds: number) => Promise<unknown>;
  /** Of the restart that a person asks for now. */
  #wanted: DrainOptions | undefined;
  #last = { drained: true, interrupted: [] as readonly string[] };

  /** From now on no restart passes without it. */
  constructor(needs: AgentRestartNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#sleep = needs.sleep ?? wait;
    needs.proc.setRestartGate(this);
  }

  /** Never fails: the result tells. */
  async restart(request: Sent<'AGENT_SERVICE_RESTART'>): Promise<AgentRestartResult> {
    const { proc } = this.#needs;
    const reason = text(request.reason);
    this.#wanted = { force: request.force === true, drainTimeoutMs: clampDrain(request.drainTimeoutMs) };
    this.#last = { drained: true, interrupted: [] };
    try {
      await proc.restart(plainReason.test(reason) ? reason : 'manual');
      const isReady = proc.getStatus() === 'ready';
      return { ok: isReady, ...this.#last, ...(!isReady && { message: NOT_READY }) };
    } catch (error) {
      return { ok: false, ...this.#last, message: messageOf(error) };
    } finally {
      this.#wanted = undefined;
    }
  }

  async beforeRestart(reason: string): Promise<{ readonly interrupted: readonly string[] }> {
    const { broadcast, interruptTurn, log } = this.#needs;
    const { drainTimeoutMs, force } = this.#wanted ?? usualDrain;
    const deadline = this.#now() + (force ? 0 : drainTimeoutMs);
    const waiting = idsFrom(this.#needs.busyConversations);
    if (this.#isBusy()) {
      broadcast({ phase: 'draining', waiting, at: this.#now() });
      const count = { waiting: waiting.length, other: this.#othersBusy() };
      log.info(SOURCE, '[agent-service] 重启前等待进行中的回合结束', { reason, ...count });
    }
    while (this.#isBusy() && this.#now() < deadline) await this.#sleep(POLL_MS);
    const interrupted = idsFrom(this.#needs.cutOffConversations);
    this.#last = { drained: !this.#isBusy(), interrupted };
    if (interrupted.length > 0) {
      log.warn(SOURCE, '[agent-service] 排空超时，以下对话的回合会被打断', { reason, conversations: interrupted });
      await Promise.allSettled(interrupted.map((conversationId) => interruptTurn(conversationId)));
    }
    broadcast({ phase: 'restarting', interrupted, at: this.#now() });
    return { interrupted };
  }

  afterRestart({ ok, interrupted, error = '' }: Parameters<RestartGate['afterRestart']>[0]): void {
    const { broadcast, log, notifyResumeFailed, resumeConversation } = this.#needs;
    const at = this.#now();
    broadcast(ok ? { phase: 'ready', interrupted, at } : { phase: 'failed', interrupted, message: error, at });
    for (const conversationId of interrupted) {
      (ok ? resumeConversation : notifyResumeFailed)(conversationId).catch((failure) =>
        log.warn(SOURCE, '[agent-service] 自动续跑失败', { conversationId, message: messageOf(failure) }),
      );
    }
  }

  #isBusy(): boolean {
    return idsFrom(this.#needs.busyConversations).length + this.#othersBusy() > 0;
  }

  #othersBusy(): number {
    try {
      return Math.max(0, number(this.#needs.otherBusyCount?.()));
    } catch {
      return 0;
    }
  }
}

/** Whoever can't be asked keeps nobody from a restart. */
function idsFrom(ask: () => readonly string[]): readonly string[] {
  try {
    return [...new Set(ask())];
  } catch {
    return [];
  }
}

/** Without a restarter there is no service in this run of the application. */
export function registerAgentRestart({ handle }: Registrar, restarter: AgentServiceRestarter | undefined): void {
  handle('AGENT_SERVICE_RESTART', async (request) => {
    const { message, ...result } = (await restarter?.restart(request)) ?? noService;
    return { ...result, ...(message && { message: restartMessage(message) }) };
  });
}

/** For people. */
export const restartMessage = (message: string): string =>
  message === NOT_READY
    ? t('智能体服务重启后没有就绪，请稍后再试或查看日志')
    : t('智能体服务重启失败：{msg}', { msg: message.slice(0, MAX_MESSAGE) });
