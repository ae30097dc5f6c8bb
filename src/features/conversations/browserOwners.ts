// Which turn stands behind a browser command. Some commands arrive under a task id that the agent made up for the turn:
// they belong to the turn that is browsing, and while that isn't clear, to each that may be.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { isConversationId } from './conversation.ts';
import type { RuntimeState } from './settings/runtimeState.ts';

/** So long a turn that is only starting to browse may take to show it. */
const SETTLE_MS = 150;

export interface ActiveAgentTurn {
  readonly sessionId: string;
  readonly browsing: boolean;
}

export interface BrowserRun {
  readonly conversationId?: string;
  readonly sessionId?: string;
}

export interface BrowserOwnersNeeds {
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState' | 'explicitConversationMode'>;
  readonly activeAgentTurns: () => readonly ActiveAgentTurn[];
  readonly conversationIdForSession: (sessionId: string) => string | undefined;
  /** The session works for a workflow run in which everything runs unasked. */
  readonly isExpertWorkflowSession?: (sessionId: string) => boolean;
  readonly log: Log;
}

const bareUuid = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Ids of sessions, conversations and runs all have a prefix. */
export const isUnattributedTaskId = (id: unknown): id is string => typeof id === 'string' && bareUuid.test(id);

export class BrowserOwners {
  readonly #needs: BrowserOwnersNeeds;
  /** The session of each task id. */
  readonly #owners = new Map<string, string>();
  /** The sessions of which one owns the task id. */
  readonly #candidates = new Map<string, readonly string[]>();

  constructor(needs: BrowserOwnersNeeds) {
    this.#needs = needs;
  }

  activeTurns(): readonly ActiveAgentTurn[] {
    const turns = this.#needs.activeAgentTurns();
    const running = new Set(turns.map(({ sessionId }) => sessionId));
    for (const [taskId, owner] of this.#owners) if (!running.has(owner)) this.#owners.delete(taskId);
    for (const [taskId, sessions] of this.#candidates) {
      if (!sessions.some((session) => running.has(session))) this.#candidates.delete(taskId);
    }
    return turns;
  }

  /** The session that owns the task id, as far as that is clear. */
  async claimPerTurnTask(taskId: string, settleMs = SETTLE_MS): Promise<string | undefined> {
    if (!isUnattributedTaskId(taskId)) return undefined;
    this.activeTurns();
    if (!this.#owners.has(taskId) && settleMs > 0) await wait(settleMs);
    const likely = this.#likelyOwners();
    const owner = this.#owners.get(taskId);
    if (owner) return owner;
    const [only, ...others] = likely;
    if (only?.browsing && others.length === 0) return this.#own(taskId, only.sessionId);
    if (only) this.#candidates.set(taskId, sessionsOf(likely));
    return undefined;
  }

  /** The session, when it may own the task id. */
  claimPerTurnTaskBySession(taskId: string, sessionId: string): string | undefined {
    const isRunning = sessionsOf(this.activeTurns()).includes(sessionId);
    return isRunning && isUnattributedTaskId(taskId) ? this.#own(taskId, sessionId) : undefined;
  }

  perTurnTaskHeldByOthers(taskId: string, requester: string): boolean {
    const running = sessionsOf(this.activeTurns());
    const own = this.#owners.get(requester) ?? requester;
    return (this.#candidates.get(taskId) ?? []).some((session) => session !== own && running.includes(session));
  }

  /** Stops what the sessions do in the browser, also under task ids that can only be theirs. */
  cancelBrowserOwners(
    tabs: { readonly cancelOwner: (owner: string) => void } | undefined,
    sessionIds: readonly string[],
  ): void {
    const stopping = new Set(sessionIds.filter((sessionId) => sessionId !== ''));
    const running = new Set(sessionsOf(this.#needs.activeAgentTurns()));
    const goesOn = (session: string) => running.has(session) && !stopping.has(session);
    const owned = [...this.#owners].filter(([, owner]) => stopping.has(owner));
    const claimed = [...this.#candidates].filter(
      ([, sessions]) => sessions.some((session) => stopping.has(session)) && !sessions.some(goesOn),
    );
    for (const owner of new Set([...stopping, ...[...owned, ...claimed].map(([taskId]) => taskId)])) {
      try {
        tabs?.cancelOwner(owner);
      } catch (error) {
        this.#needs.log.warn('conversations', `Browser not stopped: ${messageOf(error)}`);
      }
    }
  }

  /** Whether everything of the run goes unasked, as far as its own ids tell. */
  isExpertKnownRun({ conversationId, sessionId = '' }: BrowserRun): boolean {
    const { runtimeState, conversationIdForSession, isExpertWorkflowSession } = this.#needs;
    const conversation = conversationId || conversationIdForSession(sessionId);
    const { mode, allowed } = runtimeState.getConversationModeState(conversation ?? '');
    const isExpert = isConversationId(conversation)
      ? mode === 'expert'
      : runtimeState.explicitConversationMode(sessionId) === 'expert' && allowed.includes('expert');
    return isExpert || (sessionId !== '' && isExpertWorkflowSession?.(sessionId) === true);
  }

  /** As above; a task id without a clear owner counts only when all that may own it are such runs. */
  isExpertModeRun(run: BrowserRun): boolean {
    if (this.isExpertKnownRun(run)) return true;
    const { conversationId, sessionId } = run;
    if (conversationId || !isUnattributedTaskId(sessionId)) return false;
    const likely = sessionsOf(this.#likelyOwners());
    const owner = this.#owners.get(sessionId);
    const sessions = owner ? [owner] : likely;
    return sessions.length > 0 && sessions.every((session) => this.isExpertKnownRun({ sessionId: session }));
  }

  /** The turns that are browsing, else all. */
  #likelyOwners(): readonly ActiveAgentTurn[] {
    const turns = this.activeTurns();
    const browsing = turns.filter((turn) => turn.browsing);
    return browsing.length > 0 ? browsing : turns;
  }

  #own(taskId: string, sessionId: string): string {
    this.#candidates.delete(taskId);
    this.#owners.set(taskId, sessionId);
    return sessionId;
  }
}

const sessionsOf = (turns: readonly ActiveAgentTurn[]): readonly string[] => turns.map(({ sessionId }) => sessionId);
