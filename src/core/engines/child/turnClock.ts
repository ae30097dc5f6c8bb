// Watches over the time of one user's turn and reports at most once that it took too long. It counts its own ticks: while
// the computer sleeps or a person is being asked, no time passes for the turn.

import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { EngineFailureKind } from '../own/health.ts';
import { mapRetryStatus } from '../protocol/activity.ts';
import type { Frame } from '../protocol/frames.ts';
import {
  decideTurnSilence,
  type SilenceDecision,
  TURN_ABSOLUTE_CAP_MS,
  TURN_IDLE_CAP_MS,
  UNATTENDED_NETWORK_WAIT_CAP_MS,
} from './silence.ts';

/**
 * Has to divide TURN_IDLE_CAP_MS evenly, as #noteLongInit waits for exactly that elapsed time.
 */
const TICK_MS = 1000;
/**
 * Holds only until the first frame or heartbeat; after either, the other limits decide.
 */
const FIRST_FRAME_MS = 120_000;

export interface TurnTimeout extends Diagnosis {
  /** For people. */
  readonly message: string;
  readonly kind: EngineFailureKind;
}

interface Diagnosis {
  /** As the agent calls what it was doing. */
  readonly phase: string;
  readonly elapsedMs: number;
  readonly heartbeats: number;
  readonly tokens: number;
}

interface Overrun {
  readonly reason: string;
  readonly kind: EngineFailureKind;
  readonly isNetwork: boolean;
}

/**
 * Whether somebody watches is fixed for the turn, while the state of the network is asked anew as
 * the clock ticks.
 */
export interface TurnClockNeeds {
  /** Somebody watches the session and may stop a long wait himself. */
  readonly isAttended: boolean;
  readonly isWaitingForNetwork: () => boolean;
  readonly isOffline: () => boolean;
  readonly onTimeout: (timeout: TurnTimeout) => void;
  readonly log: Log;
}

const questions = ['permissionRequest', 'clarifyRequest', 'elicitationRequest'];

const idleReasons: Readonly<Record<'network' | 'idle', string>> = {
  network: i18nKey('等网络恢复超过 {p0} 秒，模型服务一直连不上，已停止本轮'),
  idle: i18nKey('{p0}s 没有任何输出（疑似模型服务连接异常，多为网络/代理问题）'),
};

export class TurnClock {
  readonly #needs: TurnClockNeeds;
  /**
   * Runs from creation on, so whoever ends the turn normally must call stop, or the clock goes on
   * ticking and may report a turn that is over.
   */
  readonly #timer = setInterval(() => this.#tick(), TICK_MS);
  /**
   * Ids instead of a count: a repeated toolUse counts once, and a result for an unknown id changes
   * nothing.
   */
  readonly #tools = new Set<string>();
  /** To a person. */
  readonly #questions = new Set<string>();
  /**
   * Only beats change it. Until one says "init", the turn is judged by its silence and not by the
   * limit for setting up.
   */
  #phase = 'unknown';
  #hasSpoken = false;
  #heartbeats = 0;
  #tokens = 0;
  #elapsedMs = 0;
  /**
   * Negative during an announced pause: 600 seconds start it at -600 000.
   */
  #idleMs = 0;
  #offlineMs = 0;
  /**
   * Starts again at 0 when the wait ends, but only stands still while the machine is offline;
   * #offlineMs adds up over the whole turn.
   */
  #networkWaitMs = 0;

  constructor(needs: TurnClockNeeds) {
    this.#needs = needs;
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  /** A sign of life that doesn't bring the turn forward. */
  beat(phase: string): void {
    // Leaves #idleMs alone, so an agent that only beats still runs into the limit for silence.
    this.#heartbeats += 1;
    this.#phase = phase || this.#phase;
  }

  hear(frame: Frame): void {
    const { type } = frame;
    if (type === 'token') this.#tokens += 1;
    this.#hasSpoken = true;
    // An announced pause doesn't count as silence.
    this.#idleMs = -1000 * (mapRetryStatus(frame)?.waitSeconds ?? 0);
    const [toolId, requestId] = [text(frame.tool_use_id), text(frame.request_id)];
    if (toolId && type === 'toolUse') this.#tools.add(toolId);
    if (type === 'toolResult') this.#tools.delete(toolId);
    if (requestId && questions.includes(type)) this.#questions.add(requestId);
    // Nobody answered in time.
    if (type === 'warning') this.#questions.delete(requestId);
  }

  /** A person has answered the agent. */
  answered(requestId: string): void {
    this.#questions.delete(requestId);
    // The agent gets the full time for silence again, counted from the answer. Other open
    // questions still hold the clock.
    this.#idleMs = 0;
  }

  #tick(): void {
    // With a question open no counter moves, so none of the limits can be reached.
    if (this.#questions.size > 0) return;
    const isWaiting = this.#needs.isWaitingForNetwork();
    // Being offline matters only while the agent waits for the network; otherwise the tick counts
    // as usual.
    const isOffline = isWaiting && this.#needs.isOffline();
    this.#elapsedMs += TICK_MS;
    this.#idleMs += TICK_MS;
    if (isOffline) this.#offlineMs += TICK_MS;
    else this.#networkWaitMs = isWaiting ? this.#networkWaitMs + TICK_MS : 0;

    // Comes after the counting, so a limit is reported on the very tick that reaches it: 120 000
    // ms on the 120th.
    const overrun = this.#overrun(isWaiting, isOffline);
    if (!overrun) return;
    // Before the callback, so that no further tick can report the same turn again.
    this.stop();
    const { reason, kind, isNetwork } = overrun;
    const { phase, heartbeats, tokens } = this.#diagnosis;
    const diagPart = t('（阶段={p0}，心跳 {p1} 次，token {p2}）', { p0: phase, p1: heartbeats, p2: tokens });
    const message = isNetwork
      ? t('网络连接失败：{reason}{diagPart}', { reason, diagPart })
      : t('本轮处理异常：{reason}{diagPart}', { reason, diagPart });
    this.#needs.onTimeout({ message, kind, ...this.#diagnosis });
  }

  get #diagnosis(): Diagnosis {
    return {
      phase: this.#phase,
      elapsedMs: this.#elapsedMs,
      heartbeats: this.#heartbeats,
      tokens: this.#tokens,
    };
  }

  /**
   * The first limit that is passed gives the reason. The one for the whole turn comes before the
   * judgement of silence, so a running tool can't hold it off.
   */
  #overrun(waitingNetwork: boolean, isOffline: boolean): Overrun | undefined {
    if (!this.#hasSpoken && this.#heartbeats === 0 && this.#elapsedMs >= FIRST_FRAME_MS) {
      const reason = t('{p0}s 内没有收到 AI 运行时的任何回应', { p0: FIRST_FRAME_MS / 1000 });
      return { reason, kind: 'turn_no_frames', isNetwork: false };
    }
    // 2700 seconds of which 900 were offline count as 1800 and end the turn.
    if (this.#elapsedMs - this.#offlineMs >= TURN_ABSOLUTE_CAP_MS) {
      const minutes = TURN_ABSOLUTE_CAP_MS / 60_000;
      const reason = t('已连续运行超过 {p0} 分钟仍未结束，已自动停止（防止无限运行）', { p0: minutes });
      return { reason, kind: 'turn_hard_cap', isNetwork: false };
    }
    // Someone watching can stop the wait himself, and offline the model service isn't to blame; in
    // both cases the wait has no limit.
    const isCapped = !this.#needs.isAttended && !isOffline;
    const decision = decideTurnSilence({
      phase: this.#phase,
      elapsedMs: this.#elapsedMs,
      idleMs: this.#idleMs,
      toolsInFlight: this.#tools.size,
      waitingNetwork,
      networkWaitMs: this.#networkWaitMs,
      networkWaitCapMs: isCapped ? UNATTENDED_NETWORK_WAIT_CAP_MS : undefined,
    });
    // The suggested time for the next look isn't used, as the clock looks at every tick anyway.
    return decision.action === 'timeout' ? this.#silent(decision) : this.#noteLongInit(decision);
  }

  #silent({ kind, seconds }: SilenceDecision & { readonly action: 'timeout' }): Overrun {
    // Silence before the first token is put down to the connection too, which changes the message
    // but not the kind.
    const isNetwork = kind === 'network' || (kind === 'idle' && this.#tokens === 0);
    const reason =
      kind === 'init'
        ? t('初始化超时（>{p0}s 仍在构造期）——首次冷启动需加载本地依赖，', { p0: seconds }) +
          t('不是模型 API 或网络问题。建议稍后重试一次（二次启动有缓存会快很多）；若持续超时请重启应用')
        : t(idleReasons[kind], { p0: seconds });
    return { reason, kind: 'turn_hard_cap', isNetwork };
  }

  #noteLongInit(decision: SilenceDecision): undefined {
    // Elapsed time grows by whole ticks and never goes back, so it equals 180 000 on one tick only
    // and the note is written at most once.
    if (this.#elapsedMs !== TURN_IDLE_CAP_MS || decision.action !== 'wait' || decision.why !== 'init') return;
    this.#needs.log.info(
      'quorvane-agent',
      '[quorvane-agent] 180s 时仍在 init 构造期，硬上限放宽至 300s',
      this.#diagnosis,
    );
  }
}
