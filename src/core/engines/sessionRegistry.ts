// All agent sessions of this run, whatever engine has them: whom they serve, when they last had a turn and how they are. In
// memory only. Nothing here ever fails; an unknown session is answered with false or nothing.

import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { Log } from '../../base/log/log.ts';
import { present } from '../../base/loose.ts';
import type {
  SessionFilter,
  SessionMeta,
  SessionSnapshot,
  SessionStateChange,
} from '../../bridge/requests/sessions.ts';

const SOURCE = 'session-registry';
const MAX_LISTENERS = 50;

export interface NewSession extends Pick<SessionMeta, 'roleId' | 'engineId' | 'brain' | 'source'> {
  readonly id?: string;
  readonly conversationId?: string | undefined;
}

export interface AdoptedSession
  extends NewSession,
    Partial<Pick<SessionMeta, 'createdAt' | 'lastActiveAt' | 'totalTurns'>> {
  readonly id: string;
}

/** How the real session is, and how it ends. */
export interface SessionProbes {
  readonly aliveCheck?: () => boolean;
  readonly transcriptLength?: () => number;
  readonly onDestroy?: () => void;
}

interface Entry {
  meta: SessionMeta;
  state: string;
  lastError?: string | undefined;
  probes: SessionProbes;
}

export class SessionRegistry extends EventEmitter<{ 'state-change': [SessionStateChange] }> {
  readonly #log: Log;
  readonly #now: () => number;
  readonly #entries = new Map<string, Entry>();

  constructor(log: Log, now: () => number = Date.now) {
    super();
    this.#log = log;
    this.#now = now;
    this.setMaxListeners(MAX_LISTENERS);
  }

  /** Takes the place of one with the same id. */
  create({ id = newId(), ...session }: NewSession): SessionMeta {
    const meta = this.#add({ ...session, id });
    this.#log.info(SOURCE, '[create]', { id, roleId: meta.roleId, source: meta.source });
    return meta;
  }

  /** A known session only gains the conversation. */
  adopt(session: AdoptedSession): SessionMeta {
    const known = this.#entries.get(session.id);
    if (!known) return this.#add(session);
    if (session.conversationId) this.attach(session.id, session.conversationId);
    return known.meta;
  }

  snapshot(id: string): SessionSnapshot | undefined {
    const entry = this.#entries.get(id);
    return entry && snapshotOf(entry);
  }

  /** Those to which all of the filter applies, the latest active first. */
  list({ roleId, engineId, state, conversationId, limit }: SessionFilter = {}): readonly SessionSnapshot[] {
    const states = typeof state === 'string' ? [state] : state;
    const found = [...this.#entries.values()].filter(
      ({ meta, state: current }) =>
        (!roleId || meta.roleId === roleId) &&
        (!engineId || meta.engineId === engineId) &&
        (!states || states.includes(current)) &&
        (!conversationId || meta.attachedConversationIds.includes(conversationId)),
    );
    const sorted = found.toSorted((one, other) => other.meta.lastActiveAt - one.meta.lastActiveAt);
    return sorted.slice(0, limit || undefined).map(snapshotOf);
  }

  attach(sessionId: string, conversationId: string): boolean {
    return this.#change(sessionId, ({ attachedConversationIds: ids }) => ({
      attachedConversationIds: [...new Set([...ids, conversationId])],
    }));
  }

  detach(sessionId: string, conversationId: string): boolean {
    return this.#change(sessionId, ({ attachedConversationIds: ids }) => ({
      attachedConversationIds: ids.filter((id) => id !== conversationId),
    }));
  }

  /** The new session has nothing of the old one but its role, engine and brain. */
  fork(sessionId: string, { newRoleId }: { readonly newRoleId?: string } = {}): SessionMeta | undefined {
    const origin = this.#entries.get(sessionId)?.meta;
    if (!origin) return undefined;
    const { engineId, brain, roleId } = origin;
    const meta = this.#add({ id: newId(), roleId: newRoleId || roleId, engineId, brain, source: 'conversation' });
    this.#log.info(SOURCE, '[fork]', { from: sessionId, to: meta.id, newRoleId });
    return meta;
  }

  pause(sessionId: string): boolean {
    this.setState(sessionId, 'paused', 'user pause');
    return this.#entries.has(sessionId);
  }

  /** False when it isn't paused. */
  resume(sessionId: string): boolean {
    if (this.#entries.get(sessionId)?.state !== 'paused') return false;
    this.setState(sessionId, 'idle', 'user resume');
    return true;
  }

  destroy(sessionId: string): boolean {
    const entry = this.#entries.get(sessionId);
    if (!entry) return false;
    probed(() => entry.probes.onDestroy?.(), undefined);
    this.#entries.delete(sessionId);
    this.#log.info(SOURCE, '[destroy]', { sessionId });
    return true;
  }

  setState(sessionId: string, to: string, reason: string): void {
    const entry = this.#entries.get(sessionId);
    if (!entry || entry.state === to) return;
    const from = entry.state;
    const ts = this.#now();
    entry.state = to;
    entry.meta = { ...entry.meta, lastActiveAt: ts };
    if (to === 'crashed') entry.lastError = reason;
    if (to === 'idle') entry.lastError = undefined;
    this.emit('state-change', { sessionId, from, to, reason, ts });
  }

  /** The session has one more turn. */
  bumpActivity(sessionId: string): void {
    this.#change(sessionId, ({ totalTurns }) => ({ totalTurns: totalTurns + 1, lastActiveAt: this.#now() }));
  }

  /** Returns the function that ends the subscription. */
  onStateChange(hear: (change: SessionStateChange) => void): () => void {
    this.on('state-change', hear);
    return () => void this.off('state-change', hear);
  }

  /** Those that aren't given stay as they are. */
  registerProbes(sessionId: string, probes: SessionProbes): void {
    const entry = this.#entries.get(sessionId);
    if (entry) entry.probes = { ...entry.probes, ...present(probes) };
  }

  clear(): void {
    this.#entries.clear();
  }

  #add({ conversationId, ...session }: AdoptedSession): SessionMeta {
    const now = this.#now();
    const attachedConversationIds = conversationId ? [conversationId] : [];
    const meta = { createdAt: now, lastActiveAt: now, totalTurns: 0, ...present(session), attachedConversationIds };
    this.#entries.set(meta.id, { meta, state: 'idle', probes: {} });
    return meta;
  }

  #change(sessionId: string, change: (meta: SessionMeta) => Partial<SessionMeta>): boolean {
    const entry = this.#entries.get(sessionId);
    if (entry) entry.meta = { ...entry.meta, ...change(entry.meta) };
    return entry !== undefined;
  }
}

const newId = () => `sess_${randomUUID().slice(0, 12)}`;

const snapshotOf = ({ meta, state, lastError, probes }: Entry): SessionSnapshot => ({
  ...meta,
  state,
  alive: probed(probes.aliveCheck ?? (() => true), false),
  transcriptLength: probed(probes.transcriptLength ?? (() => 0), 0),
  ...(lastError !== undefined && { lastError }),
});

/** A session that can't be asked is as good as none. */
function probed<Answer>(ask: () => Answer, otherwise: Answer): Answer {
  try {
    return ask();
  } catch {
    return otherwise;
  }
}
