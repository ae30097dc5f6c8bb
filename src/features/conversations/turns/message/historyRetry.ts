// Does the agent still know the conversation? It restores earlier turns by itself, as a rule. When it can't, the turn goes
// out again with the history that the desktop keeps, once.

import { BoundedMap } from '../../../../base/boundedMap.ts';
import { record } from '../../../../base/loose.ts';
import { CODES } from '../../../../core/engines/protocol/frames.ts';
import type { EngineSession } from '../../../../core/engines/session.ts';

const MAX_MARKS = 2000;

/** Sessions whose agent has lost the earlier turns: the next message brings them along. */
export class MissingHistories {
  readonly #sessions = new BoundedMap<string, true>(MAX_MARKS);

  mark(sessionId: string): void {
    this.#sessions.set(sessionId, true);
  }

  has(sessionId: string): boolean {
    return this.#sessions.has(sessionId);
  }

  clear(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }
}

/** `withHistory` gives the same message behind the earlier turns, or nothing when there are none. */
export async function sendWithHistoryRetry(
  session: EngineSession,
  send: (message: string) => Promise<string>,
  message: string,
  withHistory: () => string | undefined,
): Promise<string> {
  try {
    return await send(message);
  } catch (error) {
    const asksForHistory = record(error).code === CODES.historyRestoreRequired;
    const complete = asksForHistory ? withHistory() : undefined;
    if (complete === undefined) throw error;
    session.prepareForHistoryReplay();
    return send(complete);
  }
}

function sessionDeclares(session: EngineSession, capability: string): boolean {
  try {
    return session.getKnownAgentCapabilities().includes(capability);
  } catch {
    return false; // an agent that can't be asked has declared nothing
  }
}

export const agentRestoresHistory = (session: EngineSession): boolean =>
  session.historyManagedNatively || sessionDeclares(session, 'history_restore');

/** The agent itself remembers that its last turn was interrupted. */
export const agentKeepsInterruptionRecord = (session: EngineSession): boolean =>
  session.engineId === 'quorvane-agent' &&
  (sessionDeclares(session, 'turn_interruption_record') || (!session.isWorkerSession && session.isProcessAlive()));
