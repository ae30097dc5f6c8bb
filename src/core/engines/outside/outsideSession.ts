// A session with an engine of others. Each turn is a program or a request of its own that knows nothing of the turns before
// it, so the next one may begin while a stopped one still ends: what that says and how it ends no longer counts.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SessionState } from '../protocol/frames.ts';
import type { CompletionStats } from '../protocol/turnEnd.ts';
import { type ContextInfo, type EngineProcessOptions, EngineSession } from '../session.ts';

const MAX_MESSAGE = 300;
/** They fail again until somebody changes the settings. */
const lasting = new Set(['NO_EXEC', 'NO_API_KEY', 'MODEL_UNSUITABLE', 'SPAWN_ERROR']);

export class OutsideTurn {
  readonly #stop = new AbortController();
  readonly signal = this.#stop.signal;
  readonly stop = () => this.#stop.abort();
  readonly toolsUsed: string[] = [];
  reply = '';
  tokensIn = 0;
  tokensOut = 0;
  /** Those of `tokensIn` that the provider still had. */
  cacheReadTokens: number | undefined;
  /** As the engine itself measured it. */
  durationMs: number | undefined;
}

export abstract class OutsideSession extends EngineSession {
  protected readonly options: EngineProcessOptions;
  #turn: OutsideTurn | undefined;
  #stats: CompletionStats = { tokensIn: 0, tokensOut: 0, durationMs: 0, toolsUsed: [] };
  #messageCount = 0;

  constructor(options: EngineProcessOptions, log: Log) {
    super(options.sessionId ?? randomUUID(), log);
    this.options = options;
  }

  /** Says the reply through `say`. Fails with a sentence for people; what it throws after a stop is of no interest. */
  protected abstract answer(content: string, turn: OutsideTurn): Promise<void>;

  protected stoppedMessage(): string {
    return t('已停止（用户取消本回合）');
  }

  async sendMessage(content: string): Promise<void> {
    const state = this.getState();
    if (state !== 'idle' && state !== 'error') {
      throw new CodedError('TURN_RUNNING', t('当前会话状态为 {p0}，无法发送消息', { p0: state }));
    }
    const turn = new OutsideTurn();
    const startedAt = Date.now();
    this.#turn = turn;
    this.#messageCount += 1;
    this.setState('thinking');
    let failure: unknown;
    try {
      await this.answer(content, turn);
    } catch (error) {
      failure = error;
    }
    const { tokensIn, tokensOut, cacheReadTokens, toolsUsed } = turn;
    const durationMs = turn.durationMs ?? Date.now() - startedAt;
    this.#stats = { tokensIn, tokensOut, durationMs, toolsUsed, ...(cacheReadTokens && { cacheReadTokens }) };
    if (turn.signal.aborted) throw new CodedError('TURN_STOPPED', this.stoppedMessage());
    this.#turn = undefined;
    if (failure !== undefined) {
      this.#fail(failure);
      throw failure;
    }
    this.setState('idle');
    this.emit('complete', { finalMessage: turn.reply, stats: this.#stats });
  }

  #fail(error: unknown): void {
    this.setState('error');
    const code = text(record(error).code) || 'UNKNOWN';
    this.emit('error', {
      code,
      message: messageOf(error).slice(0, MAX_MESSAGE),
      engineId: this.engineId,
      recoverable: !lasting.has(code),
      cause: error,
    });
  }

  protected say(turn: OutsideTurn, said: string): void {
    if (turn.signal.aborted || said === '') return;
    turn.reply += said;
    this.emit('token', { text: said });
  }

  /** A state of the turn, as long as it runs. */
  protected during(turn: OutsideTurn, state: SessionState): void {
    if (this.#turn === turn && this.getState() !== state) this.setState(state);
  }

  protected get systemPrompt(): string {
    const { role, systemPromptSuffix } = this.options;
    return [role?.systemPrompt, systemPromptSuffix?.()].filter(Boolean).join('\n\n');
  }

  /** The turn itself ends when its program has. */
  cancel(): void {
    const turn = this.#turn;
    if (!turn) return;
    this.#turn = undefined;
    turn.stop();
    this.setState('idle');
  }

  close(): void {
    this.cancel();
    this.setState('closed');
    this.dropListeners();
  }

  override getMessageBuffer(): string | undefined {
    return this.#turn?.reply;
  }

  override getCompletionStats(): CompletionStats {
    return this.#stats;
  }

  override getContextInfo(): ContextInfo {
    return { messageCount: this.#messageCount, usedTokens: this.#stats.tokensIn, persistentContext: false };
  }

  override hasPendingTurn(): boolean {
    return this.#turn !== undefined;
  }

  override hasActiveTurn(): boolean {
    return this.hasPendingTurn();
  }
}
