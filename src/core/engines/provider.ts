// The road to an agent. Whoever needs one for a role asks here, gets a provider, and from then on works with its sessions.

import { getRestrictedBrand } from '../../base/brand/current.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { present } from '../../base/loose.ts';
import { appendAgentResponseLanguageDirective } from '../../base/texts/replyLanguage.ts';
import { ModelCallError } from '../models/calls/channelError.ts';
import type { ResolvedBrain } from '../models/settings/brain.ts';
import { type ProcessOptionNeeds, processOptions } from './processOptions.ts';
import type { AgentEngine, EngineRegistry } from './registry.ts';
import type { EngineSession, EngineSessionOptions } from './session.ts';
import { sessionFingerprint } from './sessionFingerprint.ts';
import type { SessionRegistry } from './sessionRegistry.ts';

export interface SessionProvider {
  readonly engineId: string;
  /** A new session, or the conversation's living one when nothing has changed that was settled at its start. */
  create(options: EngineSessionOptions): EngineSession;
  get(sessionId: string): EngineSession | undefined;
  /** Ends the session for good. */
  close(sessionId: string): void;
  /** Stops the running turn. */
  cancel(sessionId: string): void;
}

export interface SessionProviderNeeds extends ProcessOptionNeeds {
  readonly engineRegistry: Pick<EngineRegistry, 'getActive' | 'resolveForRole'>;
  /** Knows every session from then on. */
  readonly sessionRegistry?: Pick<SessionRegistry, 'adopt' | 'bumpActivity' | 'registerProbes'>;
  /** Serves when the registry has no engine for somebody. */
  readonly ruzuridaAdapter?: AgentEngine;
  /** Why the brand's own model channel can't be used; nothing when it can. */
  readonly brandChannelProblem?: () => string | undefined;
  readonly log: Log;
}

/** Nothing when no engine can serve the role. The brain is the one that the caller will use, if it isn't the role's own. */
export function resolveSessionProvider(
  needs: SessionProviderNeeds,
  roleId?: string,
  _brain?: Partial<ResolvedBrain>,
): SessionProvider | undefined {
  const { engineRegistry, log, ruzuridaAdapter } = needs;
  try {
    return sessionsOn(roleId ? engineRegistry.resolveForRole(roleId) : engineRegistry.getActive(), needs);
  } catch (error) {
    log.warn('session', 'engineRegistry.resolveForRole 失败', { roleId, message: messageOf(error) });
    return ruzuridaAdapter && sessionsOn(ruzuridaAdapter, needs);
  }
}

const sessionsOn = (engine: AgentEngine, needs: SessionProviderNeeds): SessionProvider => ({
  engineId: engine.engineId,
  create: (options) => {
    const session = createSession(engine, needs, options);
    // Others end with the one question that they were made for.
    if (options.conversationId && needs.sessionRegistry) noteSession(needs.sessionRegistry, engine, session, options);
    return session;
  },
  get: (sessionId) => engine.getSession(sessionId),
  close: (sessionId) => engine.closeSession(sessionId),
  cancel: (sessionId) => engine.getSession(sessionId)?.cancel(),
});

/** Keys of the brain are no business of whoever looks at the registry. */
function noteSession(
  sessions: NonNullable<SessionProviderNeeds['sessionRegistry']>,
  { engineId }: AgentEngine,
  session: EngineSession,
  { brain, conversationId, role }: EngineSessionOptions,
): void {
  const { sessionId } = session;
  const { provider, model } = brain ?? {};
  const about = { roleId: role?.id ?? '', engineId, brain: present({ provider, model }) };
  sessions.adopt({ id: sessionId, ...about, conversationId, source: 'conversation' });
  sessions.bumpActivity(sessionId);
  sessions.registerProbes(sessionId, {
    aliveCheck: () => session.getState() !== 'closed',
    onDestroy: () => session.close(),
  });
}

interface Origin {
  readonly fingerprint: string;
  /** Of the latest `create`: the next turn goes by them. */
  options: EngineSessionOptions;
}

const origins = new WeakMap<EngineSession, Origin>();

function createSession(engine: AgentEngine, needs: SessionProviderNeeds, options: EngineSessionOptions): EngineSession {
  const problem = getRestrictedBrand() && needs.brandChannelProblem?.();
  if (problem) throw new ModelCallError('auth', problem, 'BRAND_CHANNEL_UNAVAILABLE');
  const origin: Origin = { fingerprint: sessionFingerprint(options, needs.turnContext), options };
  const living = reusableSession(engine, origin);
  if (living) return living;
  const session = engine.createSession({
    ...withAgentResponseLanguage(options),
    ...processOptions(needs, () => origin.options),
  });
  origins.set(session, origin);
  return session;
}

/** Ends a session that is of no use any more. A running turn is left alone. */
function reusableSession(engine: AgentEngine, { fingerprint, options }: Origin): EngineSession | undefined {
  const { sessionId, conversationId } = options;
  const session = sessionId && conversationId ? engine.getSession(sessionId) : undefined;
  if (!session || session.hasPendingTurn() || session.getState() === 'closed') return undefined;
  const origin = origins.get(session);
  // Where each turn has a process of its own, none can have been lost.
  const isWhole = session.isProcessAlive() || session.getContextInfo()?.persistentContext === false;
  const isUnchanged = isWhole && origin?.fingerprint === fingerprint;
  if (origin && isUnchanged && engine.keepSession?.(session.sessionId) !== false) {
    origin.options = options;
    return session;
  }
  engine.closeSession(session.sessionId);
  return undefined;
}

function withAgentResponseLanguage(options: EngineSessionOptions): EngineSessionOptions {
  const { role, responseLocale } = options;
  const systemPrompt = appendAgentResponseLanguageDirective(role?.systemPrompt, responseLocale);
  return systemPrompt ? { ...options, role: { ...role, id: role?.id ?? '', systemPrompt } } : options;
}
