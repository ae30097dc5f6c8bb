// A session on an agent process of its own, which starts with the first turn and stays for the next ones. Every turn ends
// once, whatever becomes of the process, and no process outlives its session.

import { randomUUID } from 'node:crypto';
import { CODES } from '../../../../agent/contract.ts';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { CodedError } from '../../../base/codedError.ts';
import { ENGINE_FILES_DAMAGED } from '../../../base/errors/engineStart.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { isMachineOffline } from '../../../base/machineOffline.ts';
import { t } from '../../../base/texts/translate.ts';
import { isSameEndpoint } from '../../models/catalog/addresses.ts';
import type { RenewedKey } from '../../models/settings/keySync.ts';
import type { AgentExit, AgentLink, AgentListener, ReleasedAgent } from '../agentLink.ts';
import { EngineTurns } from '../engineTurn.ts';
import { humanizeExit, humanizeStreamError } from '../errorTexts.ts';
import { completionOf, stateAfter, type Tell, tellEnding, tellFrame } from '../frameEvents.ts';
import { reportStartFailure } from '../launch/startHooks.ts';
import { frameTurnId } from '../protocol/fields.ts';
import type { Frame, SessionState } from '../protocol/frames.ts';
import { HostToolCallBroker } from '../protocol/hostTools.ts';
import { buildControlResponseFrame } from '../protocol/permissions.ts';
import {
  buildClarifyResponseFrame,
  buildElicitationResponseFrame,
  isElicitationAction,
} from '../protocol/questions.ts';
import { buildSubagentControlFrame, isSubagentControlAction } from '../protocol/subagentControl.ts';
import type { CompletionStats } from '../protocol/turnEnd.ts';
import { turnFrameFields } from '../protocol/turnFields.ts';
import { mapTurnStarted } from '../protocol/turnStart.ts';
import { mapErrorFields } from '../protocol/warnings.ts';
import {
  type ContextInfo,
  type DecisionDetail,
  type ElicitationAction,
  type EngineProcessOptions,
  EngineSession,
  type SteerOutcome,
  type SubagentAction,
  type SubagentReply,
} from '../session.ts';
import { watchTools } from '../toolWatch.ts';
import { answerCompliance } from './compliance.ts';
import { NetworkWait } from './networkWait.ts';
import { type AgentProgram, SessionAgent } from './sessionAgent.ts';
import { orNothing } from './start.ts';
import { Steering } from './steering.ts';
import { Stopping } from './stopping.ts';
import { TurnClock, type TurnTimeout } from './turnClock.ts';
import { UserTurn } from './userTurn.ts';

export type { AgentProgram, AgentReadyReport } from './sessionAgent.ts';

/**
 * How long the agent has, after the cancel frame, to end the turn itself before #forceStop takes
 * its process away.
 */
const CANCEL_GRACE_MS = 5000;
/**
 * The limit that #forceStop hands to terminate. It starts to count only after the grace of 5000 ms
 * is used up.
 */
const CANCEL_KILL_AFTER_TERM_MS = 2000;
/**
 * Bounds the map of ended turn ids, so that a long session doesn't gather them without end.
 */
const REMEMBERED_TURNS = 20;

/** The road on which a session reaches its agent. */
export type Connect = (
  sessionId: string,
  options: EngineProcessOptions,
  program: AgentProgram,
  listener: AgentListener,
) => AgentLink;

/**
 * Used when the constructor gets no other road: the session then drives a child process through
 * SessionAgent.
 */
const ownProcess: Connect = (...session) => new SessionAgent(...session);

/**
 * Holds at most one user's turn at a time, beside turns that the agent begins by itself and that
 * #engineTurns keeps. sendMessage sets #turn, #run gets the agent ready, #send writes the turn
 * frame, and #take sorts what comes back. A turn has two phases: without a clock it is only
 * waiting for the agent, with a clock the agent has been given it. cancel, #exited and
 * #takeForUser decide by that clock, so it must be set where the turn is handed over and nowhere
 * earlier.
 */
export class QuorvaneAgentSession extends EngineSession {
  readonly engineId = 'quorvane-agent';
  readonly #options: EngineProcessOptions;
  readonly #program: AgentProgram;
  readonly #agent: AgentLink;
  readonly #tell: Tell = (event, payload) => this.emit(event, payload);
  /** Late frames of these are dropped, or they would count for the next turn. */
  readonly #endedTurns = new BoundedMap<string, true>(REMEMBERED_TURNS);
  readonly #network = new NetworkWait();
  readonly #stopping = new Stopping();
  readonly #steering: Steering;
  readonly #hostTools: HostToolCallBroker;
  readonly #engineTurns: EngineTurns;
  readonly #answerCompliance: (event: Frame) => void;
  /**
   * The key that the next renewal must name as replaced. It begins as the configured one and moves
   * on with each renewal that fits.
   */
  #modelKey: string | undefined;
  /**
   * Set by the first closeAndWait. From then on sendMessage refuses, and later closers wait for
   * the same promise.
   */
  #closing: Promise<void> | undefined;
  #turn: UserTurn | undefined;
  #engineClock: TurnClock | undefined;
  /**
   * Empty from sendMessage until the agent names the turn, so getTurnId doesn't give the id of the
   * turn before. It outlasts the turn's end.
   */
  #lastTurnId = '';
  #messageCount = 0;
  /** Of the newest turn, once it has ended. */
  #lastStats: CompletionStats | undefined;
  #usedTokens = 0;

  /**
   * The listener's callbacks use #hostTools and #engineTurns, which are set only after connect
   * returns. A Connect must therefore not call them while it is still connecting.
   */
  constructor(options: EngineProcessOptions, program: AgentProgram, connect: Connect = ownProcess) {
    const { sessionId = randomUUID() } = options;
    const { log, health } = program;
    super(sessionId, log);
    this.#options = options;
    this.#program = program;
    this.#modelKey = options.brain?.apiKey;
    this.#agent = connect(sessionId, options, program, {
      onFrame: (frame) => this.#take(frame),
      onExit: (exit, errorOutput) => this.#exited(exit, errorOutput),
      onStreamLost: (reason) => this.#engineTurns.abandon(reason),
    });
    const write = (frame: Frame) => this.#agent.write(frame);
    this.#steering = new Steering((type, text) => write({ type, session_id: sessionId, text }));
    this.#hostTools = new HostToolCallBroker({ writeLine: write, sessionId: () => sessionId, log });
    this.#engineTurns = new EngineTurns({
      emit: this.#tell,
      hasUserTurn: () => this.hasPendingTurn(),
      setState: (state, detail) => this.#follow(state, detail),
      hold: () => this.#holdEngineTurn(),
      endedTurns: this.#endedTurns,
      // An engine turn's end may be what a stop was still waiting for, so it is checked here as
      // well as in #endTurn.
      onEnd: ({ completed }) => {
        if (completed) health.recordSuccess();
        this.#endStopWhenDone();
      },
    });
    this.#answerCompliance = answerCompliance({
      write,
      warn: (code, message) => this.emit('warning', { code, message }),
      // A compliance event can belong to an engine turn. That one then gets an error frame of its
      // own, and the user's turn isn't failed for it.
      fail: (event, code, message, recoverable) => {
        if (this.#engineTurns.tellerOf(event)) this.#engineTurns.take({ type: 'error', code, message, recoverable });
        else this.#fail(code, message, recoverable);
      },
      log,
    });
  }

  /** Nothing happens unless this session has the key that was replaced, for the same server. */
  renewModelKey({ replaces, apiKey, baseUrl }: RenewedKey): void {
    // Once key A has given way to B, a second renewal that replaces A no longer matches and is
    // ignored.
    if (this.#modelKey !== replaces || !isSameEndpoint(this.#options.brain?.baseUrl, baseUrl)) return;
    this.#modelKey = apiKey;
    this.#agent.write({ type: 'model_key', api_key: apiKey, replaces });
  }

  /**
   * #turn is set before anything is awaited, so a second call made right after the first is
   * refused. The promise settles when the turn ends, not when the message is written.
   */
  async sendMessage(content: string): Promise<void> {
    if (this.#closing) throw sessionClosed();
    if (this.#turn) throw turnRunning();
    const turn = new UserTurn();
    this.#turn = turn;
    this.#lastTurnId = '';
    this.#lastStats = undefined;
    this.#run(turn, content).catch((error) => {
      // A turn that was stopped or closed while the agent started has already settled. A late
      // start error must not fail it again, nor fail the turn that came after it.
      if (turn !== this.#turn) return;
      const isOurs = error instanceof CodedError;
      this.#fail(isOurs ? error.code : 'TURN_FAILED', isOurs ? error.message : humanizeStreamError(messageOf(error)));
    });
    return turn.ended;
  }

  /**
   * A turn the agent hasn't been given is ended on the spot, and #run then finds that it is no
   * longer the current one. Otherwise the agent is asked to stop and the turn stays open until an
   * ending frame, an exit or #forceStop. With no user's turn, the same request stops a running
   * engine turn.
   */
  cancel(): void {
    const turn = this.#turn;
    if (turn && !turn.clock) {
      this.#endStopped();
      return;
    }
    if (!this.#isAgentAtWork || this.#stopping.isUnderWay) return;
    if (turn) turn.isStopped = true;
    // The clock must not report a timeout while the stop has its own limit running.
    turn?.clock?.stop();
    this.#agent.write({ type: 'cancel', reason: 'user cancelled' });
    this.#stopping.begin(CANCEL_GRACE_MS, () => this.#forceStop());
  }

  close(): void {
    void this.closeAndWait();
  }

  /**
   * Only the first call's limits count; a later call with shorter ones doesn't hurry the end.
   */
  override closeAndWait({ termMs = 5000, killMs = 8000 } = {}): Promise<void> {
    this.#closing ??= this.#close(termMs, killMs);
    return this.#closing;
  }

  override async steer(text: string): Promise<SteerOutcome> {
    return this.#isAgentAtWork ? this.#steering.steer(text, this.#agent.takesSteers) : 'no-active-turn';
  }

  /**
   * True with no agent at work, since then there is no running turn the text could still reach.
   */
  override async unsteer(text: string): Promise<boolean> {
    return !this.#isAgentAtWork || this.#steering.takeBack(text);
  }

  /**
   * Whether the detail can be expressed depends on what the agent declared, so the capability is
   * passed on to the frame's builder.
   */
  override respondToPermission(requestId: string, approved: boolean, detail?: DecisionDetail): boolean {
    const takesDecisions = this.#agent.capabilities.has('approval_decisions_v2');
    return this.#answer(requestId, buildControlResponseFrame(requestId, approved, detail, takesDecisions));
  }

  override async respondElicitation(requestId: string, action: ElicitationAction, content?: Loose): Promise<boolean> {
    if (!requestId || !isElicitationAction(action) || !this.#agent.capabilities.has('elicitation')) return false;
    return this.#answer(requestId, buildElicitationResponseFrame(requestId, action, content));
  }

  override async respondClarify(requestId: string, answer?: string): Promise<boolean> {
    if (!requestId || !this.#agent.capabilities.has('clarify')) return false;
    return this.#answer(requestId, buildClarifyResponseFrame(requestId, answer));
  }

  override async controlSubagent(subagentId: string, action: SubagentAction, text?: string): Promise<SubagentReply> {
    // Only 'list' makes sense without a subagent's id; with an empty id the other actions are
    // refused before anything is written.
    const isUsable = isSubagentControlAction(action) && (subagentId !== '' || action === 'list');
    if (!isUsable || !this.#agent.capabilities.has('subagent_control')) return { ok: false };
    return { ok: this.#agent.write(buildSubagentControlFrame(subagentId, action, text)) };
  }

  override getCompletionStats(): CompletionStats | undefined {
    return this.#lastStats;
  }

  override getContextInfo(): ContextInfo {
    return { messageCount: this.#messageCount, usedTokens: this.#usedTokens, persistentContext: true };
  }

  override getTurnId(): string | undefined {
    return this.#lastTurnId || undefined;
  }

  override getMessageBuffer(): string | undefined {
    return this.#turn?.reply;
  }

  /**
   * True from sendMessage on, even while the agent is still starting. hasActiveTurn adds the
   * agent's own turns.
   */
  override hasPendingTurn(): boolean {
    return this.#turn !== undefined;
  }

  override hasActiveTurn(): boolean {
    return this.hasPendingTurn() || this.#engineTurns.isRunning;
  }

  override isProcessAlive(): boolean {
    return this.#agent.isAlive;
  }

  override getAgentCapabilities(): readonly string[] {
    return [...this.#agent.capabilities];
  }

  /**
   * Before the agent has declared anything its set is empty, and what an earlier start left in
   * memory answers instead.
   */
  override getKnownAgentCapabilities(): readonly string[] {
    return this.#agent.capabilities.size > 0 ? this.getAgentCapabilities() : this.#agent.rememberedCapabilities;
  }

  /** It has a turn, not only the prospect of one. */
  get #isAgentAtWork(): boolean {
    return this.#turn?.clock !== undefined || this.#engineTurns.isRunning;
  }

  async #run(turn: UserTurn, content: string): Promise<void> {
    // A stop may still be ending the old process. Starting now could hand the message to an agent
    // that is about to go.
    await this.#stopping.over;
    // The wait gave time for a cancel or a close, and starting a process for a turn that is over
    // would be wasted.
    if (turn !== this.#turn) return;
    // Clears host tool calls and engine turns left from a process that has gone, before a new one
    // takes its place. During a start there is a child worth keeping, so it is left alone.
    if (!this.#agent.isAlive && !this.#agent.isStarting) this.#letGo('process_exit');
    await this.#agent.start();
    // It was stopped meanwhile, or the session was closed.
    if (turn === this.#turn) this.#send(turn, content);
  }

  /**
   * Runs after the start, because the fields of the frame depend on what this process declared.
   * Whatever is deferred on turn.holds is undone in #endTurn, so each new resource of a turn
   * belongs there.
   */
  #send(turn: UserTurn, message: string): void {
    const options = this.#options.turnOptions?.() ?? {};
    const fields = turnFrameFields(options, this.#agent.capabilities, this.#agent.takesSections);
    const clock = this.#startClock();
    this.#messageCount += 1;
    turn.startedAt = Date.now();
    turn.clock = clock;
    turn.holds.defer(() => clock.stop());
    turn.holds.defer(watchTools(this, this.log));
    turn.holds.defer(this.#keepAwake('turn'));
    // A failed write means that no ending frame will come, so the turn is failed here instead of
    // being left to the clock.
    if (!this.#agent.write({ type: 'turn', session_id: this.sessionId, message, ...fields })) {
      this.#letGo('process_exit')?.kill();
      this.#fail('PROCESS_EXIT', diedInTurn());
      return;
    }
    this.setState('thinking');
    // A review was asked for but the agent's capabilities kept it out of the frame. The turn runs
    // on as a normal reply, with a warning.
    if (!options.review || fields.review) return;
    const code = 'review_unavailable';
    this.emit('warning', { code, message: t('当前 agent 版本不支持结构化评审，这一轮按普通回复处理') });
  }

  /**
   * The order matters. Heartbeats touch only the clocks and so don't count as the network's
   * return. Steering hears a frame before late ones are dropped. A turnStarted frame is noted
   * before the frame's owner is looked up, so that an engine turn has begun by the time its first
   * frame is placed.
   */
  #take(told: Frame): void {
    const frame = told.code === CODES.filesDamaged ? this.#reportDamage(told) : told;
    if (frame.type === 'heartbeat') {
      for (const clock of this.#clocks) clock.beat(text(frame.phase));
      return;
    }
    if (this.#hostTools.handleFrame(frame)) return;
    this.#steering.hear(frame);
    if (this.#endedTurns.has(frameTurnId(frame))) return;
    if (frame.type === 'complianceEvent') {
      this.#answerCompliance(frame);
      return;
    }
    if (frame.type === 'turnStarted') this.#noteTurn(frame);
    const tellEngineTurn = this.#engineTurns.tellerOf(frame);
    // With waiting notices at 1000 and 3000 ms and a token at 9000 ms, the wait counts from the
    // first notice and waitedMs is 8000. Each notice tells 'waiting-network' again.
    const waitedMs = this.#network.hear(frame);
    const tell = tellEngineTurn ?? this.#tell;
    if (waitedMs !== undefined) tell('runtimeEvent', { kind: 'network-restored', waitedMs });
    else if (this.#network.isUnderWay) tell('runtimeEvent', { kind: 'waiting-network' });
    if (tellEngineTurn) {
      // The user's turn may have to wait for it.
      for (const clock of this.#clocks) clock.hear(frame);
      this.#engineTurns.take(frame);
    } else this.#takeForUser(frame);
  }

  /** The agent speaks of its files; people read that they are repaired. */
  #reportDamage(frame: Frame): Frame {
    this.log.warn(this.engineId, '[quorvane-agent] 运行时缺少自己的文件', { message: frame.message });
    const message = t(ENGINE_FILES_DAMAGED);
    // Reported here because the process itself may go on running, so that no exit would tell of
    // the damage.
    reportStartFailure({ stage: 'exit', message });
    return { ...frame, message };
  }

  #noteTurn(frame: Frame): void {
    const started = this.#agent.capabilities.has('turn_ids') ? mapTurnStarted(frame) : undefined;
    if (started?.kind === 'user') {
      // The first id stays for the turn; it is what #endTurn remembers in order to drop late
      // frames.
      if (this.#turn) this.#turn.id ||= started.turnId;
      this.#lastTurnId = started.turnId;
    } else if (started) this.#engineTurns.begin(started.turnId, started.kind);
  }

  /**
   * Tells an ending from progress. For a stopped turn a mere return to idle is an ending too, and
   * even a 'complete' frame then rejects the turn as TURN_STOPPED.
   */
  #takeForUser(frame: Frame): void {
    const { type } = frame;
    const state = stateAfter(frame);
    const turn = this.#turn;
    turn?.clock?.hear(frame);
    if (type === 'complete' || type === 'error' || (turn?.isStopped && state === 'idle')) {
      // Without a clock it isn't this turn that ends.
      if (!turn?.clock) return;
      if (turn.isStopped) {
        // What it took until then counts.
        if (type === 'complete') this.#lastStats = completionOf(frame, turn).stats;
        this.#endStopped();
      } else if (type === 'complete') this.#complete(turn, frame);
      else this.#failedByAgent(frame);
      return;
    }
    // Gathered here so that getMessageBuffer can give the reply while it is still being written.
    if (turn && type === 'token') turn.reply += text(frame.text);
    if (state) this.#follow(state, text(frame.detail));
    tellFrame(frame, this.#tell);
  }

  /**
   * The turn is ended and the state is idle before 'complete' is emitted, so a listener may send
   * the next message at once. The promise of sendMessage settles last.
   */
  #complete(turn: UserTurn, frame: Frame): void {
    const completion = completionOf(frame, turn);
    const { stats, outcome } = completion;
    this.#endTurn();
    this.#lastStats = stats;
    // Replaced, not added up: after turns with 1200 and then 1500 input tokens it is 1500.
    this.#usedTokens = stats.tokensIn;
    if (outcome.completed) this.#program.health.recordSuccess();
    else if (outcome.failure) this.log.warn(this.engineId, '[quorvane-agent] 回合失败', record(frame.failure));
    tellEnding(outcome, this.#tell, frame);
    this.setState('idle');
    this.emit('complete', completion);
    turn.finish();
  }

  #failedByAgent(frame: Frame): void {
    const { code, recoverable } = mapErrorFields(frame);
    const message = humanizeStreamError(text(frame.message));
    // What it couldn't load then stays away from it.
    if (code === CODES.filesDamaged) this.#letGo('process_exit')?.kill();
    if (code !== CODES.historyRestoreRequired) {
      this.#fail(code, message, recoverable);
      return;
    }
    // No failure yet: the caller sends the turn again, with the history.
    const turn = this.#endTurn();
    // Back to idle with no 'error' event. The caller learns of it only through the code of the
    // rejected promise.
    this.setState('idle');
    turn?.fail(new CodedError(code, message));
  }

  /**
   * Serves the clocks of both kinds of turn. The process is given up as well, so the next message
   * starts a new one.
   */
  #timedOut({ message, kind, ...diagnosis }: TurnTimeout): void {
    const child = this.#letGo('process_exit');
    child?.kill();
    const errorOutput = child?.errorOutput.slice(-300);
    this.log.warn(this.engineId, '[quorvane-agent] 回合超时诊断', { ...diagnosis, errorOutput });
    this.#program.health.recordFailure(kind);
    this.#fail('TURN_NO_FRAMES', message);
  }

  #exited({ code, signal }: AgentExit, errorOutput: string): void {
    // A turn without a clock is still in #run, where the failing start rejects and ends it.
    const turn = this.#turn?.clock ? this.#turn : undefined;
    // Read before #letGo, since abandoning the engine's turns may end the stop and the exit would
    // then look unexpected.
    const wasStopping = this.#stopping.isUnderWay;
    this.#letGo('process_exit');
    if (!wasStopping) {
      this.log.warn(this.engineId, '[quorvane-agent] 子进程退出', {
        code,
        signal,
        phase: turn ? 'in_turn' : 'idle',
        messageCount: this.#messageCount,
        errorOutput: errorOutput.slice(-1200),
      });
    }
    if (turn?.isStopped) this.#endStopped();
    else if (turn) {
      this.#program.health.recordFailure('spawn_exit');
      // Exit code 0 says nothing more than that it ended. With another code, or null after a
      // signal, the error output is searched for a better message.
      const message = code === 0 ? diedInTurn() : humanizeExit(errorOutput, diedInTurn());
      reportStartFailure({ stage: 'exit', message });
      this.#fail('PROCESS_EXIT', message);
    } else if (!wasStopping && this.getState() !== 'idle') {
      // No user's turn was with the agent, yet the state shows work, as when the process dies in
      // an engine turn. There is no promise to reject, so a warning tells of it.
      this.emit('warning', { code: 'process_exited', message: t('Quorvane 运行时已退出，请重试') });
    }
  }

  /**
   * The child is released first, so its exit isn't taken for a crash.
   */
  async #forceStop(): Promise<void> {
    this.log.warn(this.engineId, '[quorvane-agent] 停止后未等到终止帧，结束子进程', { graceMs: CANCEL_GRACE_MS });
    const child = this.#letGo('interrupted');
    // After a stop of an engine turn, a new user's turn may already be waiting in #run. It isn't
    // marked as stopped and goes on.
    if (this.#turn?.isStopped) this.#endStopped();
    await child?.terminate(CANCEL_KILL_AFTER_TERM_MS);
  }

  async #close(termMs: number, killMs: number): Promise<void> {
    // Must come before #letGo. The agent's close takes the child in order to end it; after a
    // release there would be no child left to close.
    const ended = this.#agent.close({ termMs, killMs });
    this.#letGo('closed');
    this.setState('closed');
    // Fails the turn directly, without #fail, so closing emits no 'error' and the state stays
    // 'closed'.
    this.#endTurn()?.fail(sessionClosed());
    this.dropListeners();
    await Promise.all([ended, this.#stopping.over]);
  }

  /** Nothing is heard of the process any more, and whatever ran on it beside the user's turn ends. */
  #letGo(reason: string): ReleasedAgent | undefined {
    const child = this.#agent.release();
    this.#hostTools.abortAll(reason);
    this.#engineTurns.abandon(reason);
    return child;
  }

  /** Every ending of a user's turn comes by here. */
  #endTurn(): UserTurn | undefined {
    const turn = this.#turn;
    // Cleared first, so a second ending finds no turn and nobody settles it twice. The caller gets
    // the turn back and must settle it.
    this.#turn = undefined;
    if (turn?.id) this.#endedTurns.set(turn.id, true);
    turn?.holds.dispose();
    this.#network.end();
    this.#steering.endTurn();
    this.#endStopWhenDone();
    return turn;
  }

  #endStopWhenDone(): void {
    // A cancel can concern a user's turn and an engine turn together. The stop is over only when
    // neither is left.
    if (!this.#turn?.isStopped && !this.#engineTurns.isRunning) this.#stopping.end();
  }

  #endStopped(): void {
    const turn = this.#endTurn();
    this.setState('idle');
    turn?.fail(new CodedError('TURN_STOPPED', t('已停止（用户取消本回合）')));
  }

  /**
   * Works without a user's turn too, as after a timeout in an engine turn: the state and the event
   * are still told, and there is only no promise to reject.
   */
  #fail(code: string, message: string, recoverable = true): void {
    const turn = this.#endTurn();
    this.setState('error');
    this.emit('error', { code, message, engineId: this.engineId, recoverable });
    turn?.fail(new CodedError(code, message));
  }

  #follow(state: SessionState, detail = ''): void {
    this.setState(state, detail ? { detail } : {});
  }

  /** The turn doesn't wait for a person any more. */
  protected noteAnswered(requestId: string): void {
    for (const clock of this.#clocks) clock.answered(requestId);
  }

  /**
   * The clocks are told even if the write then fails, because the person has answered either way.
   */
  #answer(requestId: string, frame: Frame): boolean {
    this.noteAnswered(requestId);
    return this.#agent.write(frame);
  }

  /**
   * A user's turn and an engine turn can be under way together, and a sign of life from the
   * process counts for both.
   */
  get #clocks(): readonly TurnClock[] {
    return [this.#turn?.clock, this.#engineClock].filter((clock) => clock !== undefined);
  }

  #startClock(): TurnClock {
    return new TurnClock({
      isAttended: this.#options.interactive === true,
      isWaitingForNetwork: () => this.#network.isUnderWay,
      isOffline: isMachineOffline,
      onTimeout: (timeout) => this.#timedOut(timeout),
      log: this.log,
    });
  }

  #holdEngineTurn(): () => void {
    const allowSleep = this.#keepAwake('auto');
    const clock = this.#startClock();
    this.#engineClock = clock;
    return () => {
      allowSleep();
      clock.stop();
    };
  }

  /** A guard that fails keeps no turn from running. */
  #keepAwake(purpose: 'turn' | 'auto'): () => void {
    // The purpose keeps the two holds apart: for session s1 they are 'engine:s1:turn' and
    // 'engine:s1:auto', so the end of one doesn't release the other.
    const release = orNothing(() => this.#options.powerGuard?.(`engine:${this.sessionId}:${purpose}`));
    return () => orNothing(release);
  }
}

const diedInTurn = () => t('Quorvane 运行时在回合途中意外退出，请重试');
export const turnRunning = () => new CodedError('TURN_RUNNING', t('上一条消息还在处理，请等它结束后再发'));
const sessionClosed = () => new CodedError('SESSION_CLOSED', t('会话已关闭'));
