// What engines of others have in common. They take model and key from the application's settings with each session, so a
// change of these only has to end the sessions that have nothing to do.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AgentEngine, EngineHealth } from '../registry.ts';
import type { EngineProcessOptions } from '../session.ts';
import type { OutsideSession } from './outsideSession.ts';

export abstract class OutsideEngine implements AgentEngine {
  abstract readonly engineId: string;
  abstract readonly displayName: string;
  abstract readonly capabilities: Readonly<Record<string, boolean>>;
  readonly #sessions = new Map<string, OutsideSession>();

  protected abstract open(options: EngineProcessOptions): OutsideSession;
  /** The sentence that says how it is; fails with the one that says why it can't be used. */
  protected abstract lookUp(): string | Promise<string>;

  /** Nothing has to be started before a turn. */
  async initialize(): Promise<void> {}

  async healthCheck(): Promise<EngineHealth> {
    const startedAt = performance.now();
    const answer = (healthy: boolean, message: string) => ({
      healthy,
      message,
      latencyMs: Math.round(performance.now() - startedAt),
      lastCheckedAt: Date.now(),
    });
    try {
      return answer(true, await this.lookUp());
    } catch (error) {
      if (!(error instanceof CodedError)) throw error;
      return answer(false, error.message);
    }
  }

  async onConfigUpdate(): Promise<void> {
    for (const session of this.#sessions.values()) if (!session.hasPendingTurn()) session.close();
  }

  createSession(options: EngineProcessOptions): OutsideSession {
    const { sessionId = '' } = options;
    if (this.#sessions.has(sessionId)) {
      throw new CodedError('SESSION_EXISTS', t('会话 {p0} 已存在', { p0: sessionId }));
    }
    const session = this.open(options);
    this.#sessions.set(session.sessionId, session);
    session.on('stateChange', ({ state }) => {
      if (state === 'closed') this.#sessions.delete(session.sessionId);
    });
    return session;
  }

  getSession(sessionId: string): OutsideSession | undefined {
    return this.#sessions.get(sessionId);
  }

  closeSession(sessionId: string): void {
    this.#sessions.get(sessionId)?.close();
  }

  async shutdown(): Promise<void> {
    for (const session of [...this.#sessions.values()]) session.close();
  }
}
