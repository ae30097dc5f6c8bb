// An agent for tests: it plays one script for each message that it gets.

import { CodedError } from '../../../../base/codedError.ts';
import { silentLog } from '../../../../base/log/log.ts';
import type { CompletionStats } from '../../../../core/engines/protocol/turnEnd.ts';
import { EngineSession } from '../../../../core/engines/session.ts';
import type { TurnComplete } from '../../../../core/engines/sessionEvents.ts';

/**
 * What it returns is ignored, a promise too. The turn ends only when end, fail or refuse is
 * called, or the session is cancelled or closed.
 */
export type Script = (agent: ScriptedSession) => unknown;

const stats = { tokensIn: 1, tokensOut: 1, durationMs: 1, toolsUsed: [] };

/**
 * Each message opens a promise that the script later settles: the say and use methods emit events
 * in between, end resolves it, and fail and refuse reject it.
 */
export class ScriptedSession extends EngineSession {
  readonly engineId = 'scripted';
  readonly sent: string[] = [];
  /** What it declares. */
  capabilities: readonly string[] = ['history_restore'];
  readonly #scripts: Script[];
  #turn: PromiseWithResolvers<void> | undefined;
  /** Also while the next turn runs, as some engines have it. */
  #lastStats: CompletionStats | undefined;

  constructor(scripts: readonly Script[], sessionId = 'session') {
    super(sessionId, silentLog);
    // Copied, because playing a script takes it off the list and would otherwise empty the
    // caller's array.
    this.#scripts = [...scripts];
  }

  /** As real agents do, it settles after the turn's last event. */
  async sendMessage(content: string): Promise<void> {
    const turn = Promise.withResolvers<void>();
    this.sent.push(content);
    // Must be set before the script runs, since a script may end the turn at once.
    this.#turn = turn;
    // Put off to a microtask, so the caller has its promise before the first event. With no script
    // left, the turn stays open until it is cancelled or closed.
    queueMicrotask(() => this.#scripts.shift()?.(this));
    await turn.promise;
  }

  say(text: string): void {
    this.emit('token', { text });
  }

  use(toolUseId: string, toolName: string, toolInput: object = {}): void {
    this.emit('toolUse', { toolUseId, toolName, toolInput });
  }

  end(finalMessage = '', more: Partial<TurnComplete> = {}): void {
    // Stored before the event goes out, so a listener that asks for the stats on completion gets
    // those of this turn.
    this.#lastStats = more.stats ?? stats;
    this.emit('complete', { finalMessage, stats, ...more });
    this.#turn?.resolve();
  }

  fail(code: string, message = code): void {
    // The event comes first and the rejection after it, in the same order as with end.
    this.emit('error', { code, message, engineId: this.engineId, recoverable: true });
    this.refuse(code, message);
  }

  /** Fails without an event. */
  refuse(code: string, message = code): void {
    // Does nothing before the first message, and nothing after the turn has settled, so a late
    // cancel or close leaves a finished turn as it was.
    this.#turn?.reject(new CodedError(code, message));
  }

  cancel(): void {
    this.refuse('TURN_STOPPED');
  }

  close(): void {
    this.refuse('SESSION_CLOSED');
  }

  override getCompletionStats(): CompletionStats | undefined {
    return this.#lastStats;
  }

  override getKnownAgentCapabilities(): readonly string[] {
    return this.capabilities;
  }
}
