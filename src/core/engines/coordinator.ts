// Lets several agents work together on this computer: each has a session of its own, they leave each other messages and hand
// tasks on, and a team of them works through one input.

import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { BoundedMap } from '../../base/boundedMap.ts';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import { type AgentMessage, AgentMessages, type NewMessage } from './agentMessages.ts';
import type { SessionProvider } from './provider.ts';
import type { EndedTurn, EngineSession, EngineSessionOptions } from './session.ts';
import { type ApprovalRules, judgePermission } from './sessionApprovals.ts';
import { type Replies, runTeam, type Team, type TeamMode } from './teamRun.ts';

/**
 * Counts running and finished runs together, but only finished ones are removed to keep to it; see
 * #record.
 */
const MAX_RUNS = 200;
const MAX_HANDOFFS = 1000;
const HANDOFF_TIMEOUT_MS = 5 * 60_000;
const SOURCE = 'coordinator';

/**
 * A snapshot: each change of status makes a new object. Whoever keeps one must ask getAgent again
 * for the current state.
 */
export interface AgentInstance {
  readonly instanceId: string;
  readonly roleId: string;
  readonly sessionId: string;
  /** The run that it belongs to. */
  readonly collabId?: string | undefined;
  /**
   * An agent is "thinking" during a turn and "idle" after a good one. After a failure it stays
   * "error" until a later turn succeeds, and until then it is offered no handoffs.
   */
  readonly status: 'idle' | 'thinking' | 'error';
  /** Milliseconds since 1970, like all times here. */
  readonly createdAt: number;
  readonly lastActiveAt: number;
}

export interface NewAgent extends Pick<EngineSessionOptions, 'role' | 'brain' | 'workingDirectory'> {
  readonly roleId: string;
  readonly collabId?: string;
}

/**
 * Also a snapshot. A handoff starts as "pending" and becomes "accepted" at once or "failed" after
 * the timeout; from any of the three it can be completed.
 */
export interface Handoff {
  readonly id: string;
  readonly fromAgentId: string;
  readonly targetRoleId: string;
  readonly taskDescription: string;
  readonly context: unknown;
  readonly collabId?: string | undefined;
  /** "failed" when nobody took it in time; it may still be completed. */
  readonly status: 'pending' | 'accepted' | 'failed' | 'completed';
  readonly createdAt: number;
}

/**
 * Output is there only after success and error only after failure; completedAt comes with either.
 */
export interface CollabRun extends Pick<Team, 'name' | 'input'> {
  readonly id: string;
  readonly mode: TeamMode;
  readonly agentInstanceIds: readonly string[];
  readonly status: 'running' | 'success' | 'failed';
  readonly output?: Replies;
  /** Why it failed. */
  readonly error?: string;
  readonly createdAt: number;
  readonly completedAt?: number;
  readonly traceId: string;
}

/**
 * Without maxConcurrency, or with 0, the run itself sets no limit. The agents still count towards
 * maxConcurrentAgents.
 */
export interface NewCollab extends Pick<Team, 'name' | 'input' | 'maxConcurrency'> {
  readonly mode: TeamMode;
  readonly agentConfigs: readonly Omit<NewAgent, 'collabId'>[];
}

interface CoordinatorEvents {
  readonly 'agent:created': [{ readonly instance: AgentInstance }];
  readonly 'agent:stopped': [{ readonly instanceId: string }];
  readonly 'agent:status_changed': [{ readonly instanceId: string; readonly status: AgentInstance['status'] }];
  readonly 'message:sent': [{ readonly message: AgentMessage }];
  readonly 'handoff:requested': [{ readonly handoff: Handoff }];
  readonly 'handoff:accepted': [{ readonly handoff: Handoff }];
  readonly 'handoff:timeout': [{ readonly handoff: Handoff }];
  readonly 'handoff:completed': [{ readonly handoff: Handoff; readonly result: unknown }];
  readonly 'collab:started': [{ readonly collab: CollabRun }];
  readonly 'collab:completed': [{ readonly collab: CollabRun }];
  readonly 'collab:failed': [{ readonly collab: CollabRun; readonly error: string }];
  readonly 'collab:agent_failed': [{ readonly collabId: string; readonly error: string }];
  readonly 'persist:error': [{ readonly kind: 'messages'; readonly message: string; readonly count: number }];
}

export interface CoordinatorNeeds {
  readonly sessionsFor: (roleId: string) => SessionProvider | undefined;
  readonly approvals: ApprovalRules;
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly log: Log;
  /** Told of each turn that has ended, well or not. */
  readonly countTurn?: (turn: EndedTurn) => void;
  /** The most agents that may exist at once. */
  readonly maxConcurrentAgents?: number;
  /** Keeps copies elsewhere. Nobody waits for it. */
  readonly persister?: {
    saveMessage(message: AgentMessage): Promise<unknown>;
    saveCollabRun(run: CollabRun): Promise<unknown>;
  };
}

/**
 * Only the instance is replaced during the life of an agent. The model is kept beside it because
 * the instance does not carry it and countTurn needs it.
 */
interface Agent {
  instance: AgentInstance;
  readonly session: EngineSession;
  readonly model: string;
}

type MessageListener = (message: AgentMessage) => void;

/**
 * Three parts share the map of agents. executeAgent runs turns; messages and handoffs go through
 * sendMessage to listeners and start no turn; startCollab creates agents, lets runTeam call back
 * into executeAgent, and stops them at the end. Apart from the messages, this state lives in
 * memory only.
 */
export class LocalAgentCoordinator extends EventEmitter<CoordinatorEvents> {
  readonly #needs: CoordinatorNeeds;
  readonly #agents = new Map<string, Agent>();
  readonly #messages: AgentMessages;
  /**
   * The arrays are replaced and not changed, so a listener that subscribes or leaves during a
   * delivery does not disturb the loop in sendMessage.
   */
  readonly #listeners = new Map<string, readonly MessageListener[]>();
  readonly #handoffs = new BoundedMap<string, Handoff>(MAX_HANDOFFS);
  /**
   * Has an entry only while a handoff waits for somebody: it goes when the time is up, on
   * completion or at shutdown.
   */
  readonly #timers = new Map<string, NodeJS.Timeout>();
  readonly #runs = new Map<string, CollabRun>();

  constructor(needs: CoordinatorNeeds) {
    super();
    this.#needs = needs;
    this.#messages = new AgentMessages(needs.scope);
  }

  /**
   * The limit is checked before a session is made, so a refused agent leaves nothing behind. With
   * a limit of 5, the sixth agent is refused while five exist.
   */
  createAgent({ roleId, role, brain, workingDirectory, collabId }: NewAgent): AgentInstance {
    const { approvals, maxConcurrentAgents: most = Number.POSITIVE_INFINITY, sessionsFor } = this.#needs;
    if (this.#agents.size >= most) {
      const message = t('已达到最大并发 Agent 数 ({p0})。请先停止其他 Agent。', { p0: most });
      throw new CodedError('TOO_MANY_AGENTS', message);
    }
    const instanceId = `agent_${randomUUID()}`;
    const sessionId = `session_${instanceId}`;
    // Options that were not given are left out altogether, not passed as undefined.
    const session = sessionsFor(roleId)?.create({
      sessionId,
      ...(role && { role }),
      ...(brain && { brain }),
      ...(workingDirectory && { workingDirectory }),
    });
    if (!session) throw new CodedError('ENGINE_UNAVAILABLE', t('引擎注册表和适配器均未初始化'));
    // This subscription lasts as long as the session, unlike those of a turn, so requests outside
    // executeAgent are judged too. Role and folder are fixed here for the judgement.
    session.on('permissionRequest', (request) =>
      judgePermission(approvals, session, request, { roleId, cwd: workingDirectory }),
    );
    const now = Date.now();
    const instance = {
      instanceId,
      roleId,
      sessionId,
      collabId,
      status: 'idle',
      createdAt: now,
      lastActiveAt: now,
    } as const;
    this.#agents.set(instanceId, { instance, session, model: brain?.model ?? '' });
    this.emit('agent:created', { instance });
    return instance;
  }

  /**
   * The order is that of creation, which is why requestHandoff picks the longest existing agent
   * among those that are idle.
   */
  getAgents(): readonly AgentInstance[] {
    return [...this.#agents.values()].map(({ instance }) => instance);
  }

  getAgent(instanceId: string): AgentInstance | undefined {
    return this.#agents.get(instanceId)?.instance;
  }

  /** Gives the reply. */
  async executeAgent(instanceId: string, prompt: string): Promise<string> {
    // The reply is gathered from token events and not taken from the final message. Whoever calls
    // this for one agent twice at the same time would mix the two replies, since both calls listen
    // to the same session.
    const agent = this.#agents.get(instanceId);
    if (!agent) throw new CodedError('NO_SUCH_AGENT', t('Agent 实例不存在: {instanceId}', { instanceId }));
    this.#setStatus(agent, 'thinking');
    // The subscriptions end with this call, so text of a later turn is not added to this reply.
    using heard = new DisposableStack();
    let reply = '';
    let failure: string | undefined;
    heard.defer(
      agent.session.on('token', ({ text, autonomous }) => {
        // Text that the session produces on its own account does not belong to the answer to this
        // prompt.
        if (!autonomous) reply += text;
      }),
    );
    heard.defer(
      agent.session.on('complete', ({ autonomous, outcome }) => {
        if (!autonomous) failure = outcome?.failure?.message;
      }),
    );
    try {
      await agent.session.sendMessage(prompt);
      // A session can end a turn normally and still report a failure. It is thrown here, so that
      // callers handle it like an error from sendMessage.
      if (failure !== undefined) throw new CodedError('AGENT_FAILED', failure);
    } catch (error) {
      this.#setStatus(agent, 'error');
      throw error;
    } finally {
      const { session, instance, model } = agent;
      // In finally, so that failed turns are counted as well. On success this comes before the
      // agent is idle again.
      this.#needs.countTurn?.({ session, roleId: instance.roleId, model });
    }
    this.#setStatus(agent, 'idle');
    return reply;
  }

  /**
   * May be called for an agent that is already gone, as startCollab does for members stopped
   * during the run: nothing is closed then, but the event is still emitted.
   */
  stopAgent(instanceId: string): void {
    this.#agents.get(instanceId)?.session.close();
    this.#agents.delete(instanceId);
    this.#listeners.delete(instanceId);
    this.emit('agent:stopped', { instanceId });
  }

  /** Reaches listeners only, never the session of an agent. Without an addressee it is for all but the sender. */
  sendMessage(sent: NewMessage): AgentMessage {
    // A failed save is logged and emitted but does not stop the message: it is still copied,
    // announced and delivered below.
    const message = this.#messages.add(sent, (error, count) => {
      this.#needs.log.warn(SOURCE, 'Messages of agents could not be saved', { error: messageOf(error), count });
      this.emit('persist:error', { kind: 'messages', message: messageOf(error), count });
    });
    this.#keepCopy('message', message.id, (persister) => persister.saveMessage(message));
    this.emit('message:sent', { message });
    const { fromAgentId, toAgentId } = message;
    // Goes over a copy, because a listener may subscribe or unsubscribe while it is being called.
    for (const [agentId, listeners] of [...this.#listeners]) {
      // With an addressee, all others are skipped. Without one, only the sender is: sent by "a"
      // among "a", "b" and "c", the message reaches "b" and "c".
      if (toAgentId ? agentId !== toAgentId : agentId === fromAgentId) continue;
      for (const hear of listeners) hear(message);
    }
    return message;
  }

  /** Returns the function that ends the subscription. */
  onAgentMessage(agentId: string, hear: MessageListener): () => void {
    // A new function for each subscription. If the same callback is subscribed twice, ending one
    // subscription leaves the other in place.
    const listener: MessageListener = (message) => hear(message);
    this.#listeners.set(agentId, [...(this.#listeners.get(agentId) ?? []), listener]);
    return () => {
      // Reads the present list and not the one from the time of subscribing, so later
      // subscriptions survive. Calling it a second time does nothing.
      const left = (this.#listeners.get(agentId) ?? []).filter((one) => one !== listener);
      if (left.length > 0) this.#listeners.set(agentId, left);
      else this.#listeners.delete(agentId);
    };
  }

  getMessages(collabId: string): readonly AgentMessage[] {
    return this.#messages.all().filter((message) => message.collabId === collabId);
  }

  /** An idle agent of the role takes it at once; else it waits for its completion. */
  async requestHandoff(
    fromAgentId: string,
    targetRoleId: string,
    taskDescription: string,
    context?: unknown,
    collabId?: string,
  ): Promise<Handoff> {
    const id = `handoff_${randomUUID()}`;
    const asked = { id, fromAgentId, targetRoleId, taskDescription, context, collabId, createdAt: Date.now() };
    // Stored before the event goes out, so that a listener can already complete the handoff by its
    // id.
    const handoff = this.#note({ ...asked, status: 'pending' });
    this.emit('handoff:requested', { handoff });
    // Role and run must both match, and an agent that is thinking or in error is passed over. This
    // is the only time that a taker is looked for: an agent created later is not given the waiting
    // task.
    const taker = this.getAgents().find((agent) => isFor(handoff, agent) && agent.status === 'idle');
    if (!taker) {
      const giveUp = () => {
        this.#timers.delete(id);
        this.emit('handoff:timeout', { handoff: this.#note({ ...handoff, status: 'failed' }) });
      };
      // The timer is unreferenced so that an open handoff does not keep the process running.
      this.#timers.set(id, setTimeout(giveUp, HANDOFF_TIMEOUT_MS).unref());
      return handoff;
    }
    // Accepting neither starts a turn nor changes the status of the taker. Its listeners have to
    // act on the message, and until it thinks, the same agent can be given further tasks.
    const accepted = this.#note({ ...handoff, status: 'accepted' });
    this.emit('handoff:accepted', { handoff: accepted });
    this.sendMessage({
      fromAgentId,
      toAgentId: taker.instanceId,
      collabId,
      type: 'task_handoff',
      payload: { taskDescription, context },
      refContext: { taskId: id },
    });
    return accepted;
  }

  completeHandoff(handoffId: string, result: unknown): void {
    // Comes first, so that the timeout cannot set a completed handoff back to "failed".
    this.#endTimer(handoffId);
    const asked = this.#handoffs.get(handoffId);
    // Ids that are unknown, or no longer kept, are ignored without an error.
    if (!asked) return;
    const handoff = this.#note({ ...asked, status: 'completed' });
    this.emit('handoff:completed', { handoff, result });
    const { fromAgentId, targetRoleId, collabId } = handoff;
    // The result is sent in the name of the first agent that fits, idle or not. If there is none,
    // the role id takes its place, as when somebody outside completes a task for "c" and no such
    // agent exists.
    this.sendMessage({
      fromAgentId: this.getAgents().find((agent) => isFor(handoff, agent))?.instanceId ?? targetRoleId,
      toAgentId: fromAgentId,
      collabId,
      type: 'task_result',
      payload: result,
      refContext: { taskId: handoffId },
    });
  }

  /** A run that fails is answered too: its status tells. Its agents end with it. */
  async startCollab({ name, agentConfigs, mode, input, maxConcurrency = 0 }: NewCollab): Promise<CollabRun> {
    const id = `collab_${randomUUID()}`;
    const createdAt = Date.now();
    const members: AgentInstance[] = [];
    // Creating the members is inside the try too. If the third is refused, the two before it are
    // stopped, the error goes to the caller and no run is recorded.
    try {
      for (const config of agentConfigs) members.push(this.createAgent({ ...config, collabId: id }));
      const agentInstanceIds = members.map(({ instanceId }) => instanceId);
      const started = { id, name, mode, input, agentInstanceIds, createdAt, traceId: `trace_${createdAt}` };
      const collab = this.#record({ ...started, status: 'running' });
      // Emitted before the team starts, so a listener can still stop a member, and the run goes on
      // without it.
      this.emit('collab:started', { collab });
      const team: Team = {
        ...{ name, mode, input, members, maxConcurrency },
        // Asks the live map at each call, so members stopped in the middle of the run are noticed.
        isThere: (instanceId) => this.#agents.has(instanceId),
        speak: (instanceId, prompt) => this.executeAgent(instanceId, prompt),
        onHandOver: (fromAgentId, toAgentId, payload) =>
          void this.sendMessage({ fromAgentId, toAgentId, collabId: id, type: 'task_handoff', payload }),
        onFailure: (error) => void this.emit('collab:agent_failed', { collabId: id, error }),
      };
      // The await matters: a bare return would run the finally block at once and stop the agents
      // while they still work.
      return await this.#finish(collab, team);
    } finally {
      for (const { instanceId } of members) this.stopAgent(instanceId);
    }
  }

  /**
   * Turns an error of the team into a run with status "failed", so startCollab rejects only if it
   * fails before this point.
   */
  async #finish(run: CollabRun, team: Team): Promise<CollabRun> {
    try {
      const output = await runTeam(team);
      const collab = this.#record({ ...run, status: 'success', output, completedAt: Date.now() });
      this.emit('collab:completed', { collab });
      return collab;
    } catch (failure) {
      const error = messageOf(failure);
      const collab = this.#record({ ...run, status: 'failed', error, completedAt: Date.now() });
      this.emit('collab:failed', { collab, error });
      return collab;
    }
  }

  getCollabRuns(): readonly CollabRun[] {
    return [...this.#runs.values()];
  }

  getCollabRun(collabId: string): CollabRun | undefined {
    return this.#runs.get(collabId);
  }

  /**
   * Agents are stopped while the listeners are still attached, so "agent:stopped" is heard for
   * each. The timers are ended as well, or a handoff could time out after the shutdown.
   */
  shutdown(): void {
    for (const { instanceId } of this.getAgents()) this.stopAgent(instanceId);
    for (const handoffId of [...this.#timers.keys()]) this.#endTimer(handoffId);
    for (const state of [this.#runs, this.#handoffs, this.#listeners]) state.clear();
    this.removeAllListeners();
  }

  #setStatus(agent: Agent, status: AgentInstance['status']): void {
    // Makes a new object because earlier snapshots are already in the hands of callers.
    agent.instance = { ...agent.instance, status, lastActiveAt: Date.now() };
    this.emit('agent:status_changed', { instanceId: agent.instance.instanceId, status });
  }

  #note(handoff: Handoff): Handoff {
    this.#handoffs.set(handoff.id, handoff);
    return handoff;
  }

  #endTimer(handoffId: string): void {
    // Without a timer for the id this does nothing, so it may be called for any handoff.
    clearTimeout(this.#timers.get(handoffId));
    this.#timers.delete(handoffId);
  }

  /** The oldest finished runs go first. */
  #record(run: CollabRun): CollabRun {
    // A finished run replaces its running entry and keeps that place in the map, so oldest means
    // started first, not finished first.
    this.#runs.set(run.id, run);
    const finished = this.getCollabRuns().filter(({ status }) => status !== 'running');
    // With 203 runs of which 5 are finished, the first 3 finished ones go. If all are running,
    // none goes and the map grows past the limit, because a run in progress must stay findable.
    for (const { id } of finished.slice(0, Math.max(0, this.#runs.size - MAX_RUNS))) this.#runs.delete(id);
    this.#keepCopy('collab', run.id, (persister) => persister.saveCollabRun(run));
    return run;
  }

  #keepCopy(
    what: 'message' | 'collab',
    id: string,
    save: (persister: NonNullable<CoordinatorNeeds['persister']>) => Promise<unknown>,
  ): void {
    const { log, persister } = this.#needs;
    if (!persister) return;
    // The caller does not wait, and a rejected copy ends in the log, so trouble with the persister
    // does not fail a message or a run.
    save(persister).catch((error) => log.warn(SOURCE, `A ${what} could not be kept`, { id, error: messageOf(error) }));
  }
}

/**
 * The run has to match as well. Without one on either side both are undefined and equal, so a
 * handoff outside any run goes only to agents outside any run.
 */
const isFor = ({ targetRoleId, collabId }: Handoff, agent: AgentInstance): boolean =>
  agent.roleId === targetRoleId && agent.collabId === collabId;
