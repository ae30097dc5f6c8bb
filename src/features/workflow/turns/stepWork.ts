// What an employee does in a step once its session is open: it gets the task, is watched while it works, and goes on until its
// work can be handed in.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import type { TurnOutcome } from '../../../core/engines/protocol/turnEnd.ts';
import { normalizeSteerText } from '../../../core/engines/protocol/warnings.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import type { RuntimeEvent } from '../../../core/engines/sessionEvents.ts';
import { isDiscardedAttemptRetry } from '../../../core/models/calls/turnText.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import { sendWithHistoryRetry } from '../../conversations/turns/message/historyRetry.ts';
import { collectReply, type ReplyListeners, type ReplyNeeds } from '../../conversations/turns/reply/reply.ts';
import type { ToolReports } from '../../conversations/turns/reply/toolReports.ts';
import type { TurnControl } from '../../conversations/turns/turnControl.ts';
import { approvalToolLabel } from '../../conversations/turns/windows/timelineTexts.ts';
import { inspectToolArgs } from '../toolArguments.ts';
import { NodeBackgroundWait, type RunningCommands } from './backgroundWait.ts';
import { IncompleteTurnError, workflowCompletionText } from './completion.ts';
import { FinalAnswerFold } from './finalAnswer.ts';
import { runtimeSupports } from './sessionCarry.ts';
import { StepCalls } from './stepCalls.ts';
import { type StepMessageNeeds, StepMessages } from './stepMessage.ts';
import { type StepPermissionNeeds, StepPermissions } from './stepPermissions.ts';
import { SubagentEvents } from './subagentEvents.ts';
import type { RoleTurnRequest, RoleTurnResult } from './turn.ts';
import type { DeliveredTurn, DeliveryDecision, TurnGovernanceHooks } from './turnHooks.ts';
import { type NodeUsageNeeds, recordNodeTurnUsage } from './usage.ts';

export interface StepWorkNeeds extends ReplyNeeds, StepMessageNeeds, StepPermissionNeeds, NodeUsageNeeds {
  readonly toolReports: Pick<ToolReports, 'onToolExecuted'>;
  readonly runTraces: Pick<RunTraceRecorder, 'flag' | 'noteLlmCall'>;
  readonly runningCommands?: RunningCommands;
  readonly log: ReplyNeeds['log'];
}

export interface StepWorkOptions {
  readonly request: RoleTurnRequest;
  readonly session: EngineSession;
  readonly control: TurnControl;
  /** That answers. */
  readonly model: string;
  /** What it takes in one piece, in estimated tokens. */
  readonly inputBudget: number;
  /** Aborts when the turn has to end, with the error as its reason. */
  readonly signal: AbortSignal;
  /** Ends the turn with the error. */
  readonly end: (error: Error) => void;
}

/** One message to the agent, and what came of it. */
interface Round {
  readonly fold: FinalAnswerFold;
  readonly startedAt: number;
  message: string;
  /**
   * Set by the reply's onOutcome, or by #send when a limit cut the round short.
   */
  outcome?: Partial<TurnOutcome> | undefined;
}

interface EndedRound extends Round {
  /** What may be handed on. */
  readonly text: string;
  /**
   * Present when the reply doesn't count as complete; #judge then lets the hook choose between
   * going on, failing and delivering.
   */
  readonly failure?: IncompleteTurnError;
}

/**
 * Either the message for another round or the finished result; a step that fails throws instead.
 */
type Judged = { readonly goOn: string } | { readonly result: RoleTurnResult };

/**
 * Works in rounds: #send gives the agent one message and gathers the reply, #judge decides whether
 * that can be handed in or what to say next, and run repeats this until there is a result or an
 * error. Calls, review, declared files and unfinished text are kept across rounds, while each
 * round has its own fold and start time. An instance serves one turn and has to be disposed of,
 * since it listens to the session from its construction on.
 */
export class StepWork {
  readonly #needs: StepWorkNeeds;
  readonly #options: StepWorkOptions;
  readonly #hooks: TurnGovernanceHooks;
  readonly #permissions: StepPermissions;
  readonly #messages: StepMessages;
  readonly #background: NodeBackgroundWait;
  readonly #subagents: SubagentEvents;
  readonly #stopListening: readonly (() => void)[];
  readonly #calls = new StepCalls();
  /** Unfinished work that the next round goes on with. */
  #begun: readonly string[] = [];
  /** A limit has stopped the agent: what it has by now is its work. */
  #isCutShort = false;
  /**
   * The latest review event, whichever round it came in; it is handed on with the result as it is.
   */
  #review: unknown;
  /**
   * Paths from the latest deliverables event. A new event replaces the list, and a new round
   * doesn't clear it.
   */
  #declared: readonly string[] | undefined;
  /** Settles when the agent has ended what it was told last. */
  settled: Promise<unknown> = Promise.resolve();

  constructor(needs: StepWorkNeeds, options: StepWorkOptions) {
    const { end, inputBudget, request, session } = options;
    const { hooks = {}, roleId, tag } = request;
    const { sessionId } = session;
    const startedAt = Date.now();
    const onAbort = (toolName: string) => end(refusedForGood(toolName));
    this.#needs = needs;
    this.#options = options;
    this.#hooks = hooks;
    this.#permissions = new StepPermissions(needs, { session, tag, hooks, onAbort });
    this.#messages = new StepMessages(needs, { sessionId, roleId, tag, hooks, inputBudget });
    // Asked anew at each use; without a source of running commands the list is empty and there is
    // nothing to wait for.
    this.#background = new NodeBackgroundWait(() => needs.runningCommands?.(sessionId, startedAt) ?? []);
    this.#subagents = new SubagentEvents(sessionId);
    this.#stopListening = [
      session.on('toolUse', (use) => {
        if (!use.autonomous) guarded(() => hooks.onToolUse?.(use));
      }),
      session.on('toolResult', (result) => {
        // The hook is also given the call's name and input, which are looked up by id among the
        // calls gathered so far. A result whose call isn't known there is not passed on.
        const call = this.#calls.all.find(({ toolUseId }) => toolUseId === result.toolUseId);
        if (!call || result.autonomous) return;
        guarded(() => hooks.onToolResult?.({ ...result, toolName: call.toolName, toolInput: call.toolInput }));
      }),
    ];
    // Comes last, so that a hook which uses its controls at once meets a fully built object.
    this.#bindTurnGovernance();
  }

  /**
   * Stops the hooks' listeners, withdraws open permission requests and clears the message context.
   * It doesn't cancel the session.
   */
  [Symbol.dispose](): void {
    for (const stop of this.#stopListening) stop();
    this.#permissions.end();
    this.#messages[Symbol.dispose]();
  }

  async run(): Promise<RoleTurnResult> {
    let task = this.#options.request.inputText;
    for (;;) {
      const judged = await this.#judge(await this.#send(task));
      if ('result' in judged) return judged.result;
      task = judged.goOn;
      // Moves the calls so far into the earlier ones. Each update replaces only the current
      // round's part, so without this step the first update of the next round would drop them: two
      // calls, then one, have to give three.
      this.#calls.beginRound();
    }
  }

  /** Reminders go straight to the agent: one that it doesn't take now is out of date later. */
  #bindTurnGovernance(): void {
    const { session, signal } = this.#options;
    const io = {
      sessionId: session.sessionId,
      // Answers "unavailable" for an empty reminder, for a turn that has ended and for a steer
      // that rejects, so the hook needn't handle a rejection from the session.
      steer: async (text: string): Promise<string> => {
        const reminder = normalizeSteerText(text);
        if (!reminder || signal.aborted) return 'unavailable';
        return session.steer(reminder).catch(() => 'unavailable');
      },
      cancelTurn: () => {
        if (signal.aborted) return;
        // Has to be set before the cancel: #send looks at it to tell a limit from a stop by
        // somebody else, and only the limit keeps the work done so far.
        this.#isCutShort = true;
        session.cancel();
      },
      supports: (capability: string) => runtimeSupports(session, capability),
    };
    guarded(() => this.#hooks.bind?.(io));
  }

  async #send(task: string): Promise<EndedRound> {
    const { control, session, signal } = this.#options;
    // Composing can wait for a hook, so an abort has to be able to end the wait.
    const message = await untilAborted(this.#messages.compose(task), signal);
    // From here on, what people add goes to the session.
    const round: Round = {
      fold: new FinalAnswerFold(),
      startedAt: Date.now(),
      message: [message, ...additions(control.takeUnmerged())].join('\n\n'),
    };
    // Belongs to one round. Left over from the last one, it would make a real stop in this round
    // look like a limit.
    this.#isCutShort = false;
    // Starts listening before anything is sent, so that the change to "thinking" isn't missed.
    const stopWaiting = this.#steerOnceAtWork();
    const listeners = this.#listeners(round);
    // A retry uses the same listeners and so writes into the same round and fold.
    const send = (content: string) => collectReply(this.#needs, session, content, listeners);
    const sending = sendWithHistoryRetry(session, send, round.message, () => round.message).finally(() => {
      stopWaiting();
      // After a stop, the agent still tells what it took.
      this.#recordUsage(round);
    });
    // Swallows the error for those who only wait for the agent to finish; the error itself is
    // handled through `sending` below.
    this.settled = sending.catch(() => {});
    // An abort ends this wait at once, while the sending runs on and records its usage when it
    // finishes.
    const finalMessage = await untilAborted(sending, signal).catch((error) => {
      // Only a stop that cancelTurn caused, in a turn that is still alive, is taken as a partial
      // reply; any other error ends the step.
      if (signal.aborted || !this.#isCutShort || record(error).code !== 'TURN_STOPPED') throw error;
      round.outcome = { completed: false, partial: true, exitReason: 'cancelled' };
      return '';
    });
    try {
      const end = { finalMessage, outcome: round.outcome };
      return { ...round, text: workflowCompletionText(end, round.fold.written, round.fold.collect()) };
    } catch (error) {
      // An incomplete reply is no error yet. It goes to #judge with whatever text there is: what
      // the fold collected, or else the partial output that the error carries.
      if (!(error instanceof IncompleteTurnError)) throw error;
      return { ...round, text: round.fold.collect() || error.partialOutput, failure: error };
    }
  }

  /** Words that came while the agent started wait no longer than that. */
  #steerOnceAtWork(): () => void {
    const { control, session } = this.#options;
    const stopListening = session.on('stateChange', ({ state }) => {
      if (state !== 'thinking') return;
      // One change to "thinking" is enough. The handler uses the constant that `on` is about to
      // return, so it relies on events coming only after the registration.
      stopListening();
      for (const words of control.takeUnmerged()) void control.handle.steer(words);
    });
    // Also given to the caller, who stops the listening when the round ends without the agent ever
    // having reached "thinking".
    return stopListening;
  }

  /**
   * For a complete reply, late words from people come first, then background commands, then the
   * hook. An incomplete one goes straight to the hook, and words still unread stay with the
   * control until #send takes them for the next message.
   */
  async #judge({ failure, outcome, text }: EndedRound): Promise<Judged> {
    const { control, session } = this.#options;
    if (!failure) {
      const [unread] = additions(control.takeUnmerged());
      if (unread) return { goOn: `${unread}\n\n${t('请按这些补充，重新给出这一步的完整交付。')}` };
      const nudge = this.#background.nudge(this.#calls.all);
      if (nudge) return { goOn: nudge };
    }
    const toolCalls = this.#calls.all;
    const turn = { outcome, text, toolCalls, declaredDeliverables: this.#declared };
    const { modelCalls } = session.getCompletionStats() ?? {};
    // Set only when an incomplete reply has text, so the hook can tell this case from a complete
    // delivery.
    const deliverText = failure && text ? text : undefined;
    const decision = await this.#decide({ ...turn, modelCalls, deliverText });
    if (decision?.action === 'fail') throw decision.error;
    if (decision?.action === 'continue') {
      // After a complete reply the next one replaces it, so nothing is kept. After an incomplete
      // one the next is a continuation: "A" broken off and then "B" are delivered as "A", a blank
      // line and "B". With dropsText the broken piece is left out, but earlier pieces stay.
      if (!failure) this.#begun = [];
      else if (!decision.dropsText) this.#begun = [...this.#begun, text];
      return { goOn: decision.message };
    }
    // Without a decision an incomplete reply fails the step; a decision that neither fails nor
    // continues lets it be delivered as it is.
    if (!decision && failure) throw failure;
    // Empty pieces are filtered out, so they leave no blank lines. The background note is appended
    // without a separator.
    const whole = [...this.#begun, text].filter(Boolean).join('\n\n') + this.#background.note;
    return { result: { text: whole, toolCalls, review: this.#review, verdict: decision?.meta?.verdict } };
  }

  async #decide(turn: DeliveredTurn): Promise<DeliveryDecision | undefined> {
    const { signal } = this.#options;
    try {
      // Wrapped because the hook may be missing or may return a plain value; both then pass
      // through the same wait.
      return await untilAborted(Promise.resolve(this.#hooks.beforeDeliver?.(turn)), signal);
    } catch (error) {
      // An abort has to end the step. Any other failure of the hook is logged and counts as no
      // decision, so a complete reply is still delivered.
      if (signal.aborted) throw error;
      const { nodeId, runId } = this.#options.request.tag;
      this.#needs.log.warn('groupRelay', 'The work of a step was not judged', {
        runId,
        nodeId,
        error: messageOf(error),
      });
      return undefined;
    }
  }

  #listeners(round: Round): ReplyListeners {
    const { request, session, signal } = this.#options;
    const { onProgress, tag } = request;
    const { fold } = round;
    // The signal is checked at each call and not once at the start, so events that arrive after
    // the turn has ended change nothing. Tool executions and the outcome aren't wrapped and still
    // get through.
    const whileRunning =
      <Told extends readonly unknown[]>(take: (...told: Told) => unknown) =>
      (...told: Told) => {
        if (!signal.aborted) take(...told);
      };
    return {
      onDelta: whileRunning((text, again) => {
        if (again) fold.restart();
        fold.text(text);
        onProgress?.({ text: fold.written });
      }),
      onToolStarted: whileRunning((use) => {
        const { toolInput, toolName } = use;
        fold.toolCall();
        // Has to come before the call's first update: StepCalls looks up the data access when it
        // first converts a record and then keeps the converted one.
        this.#calls.started(use);
        const findings = inspectToolArgs(toolName, toolInput);
        // Here findings are only noted in the trace. Refusing a call is up to
        // StepPermissions.take, when the agent asks for leave.
        if (findings.length > 0 && tag.runId && tag.nodeId) {
          this.#needs.runTraces.flag(tag.runId, tag.nodeId, findings, `agent:${toolName}`);
        }
      }),
      onToolUpdate: whileRunning((calls) => {
        // Updated first, so that the progress report contains the calls of all rounds in their new
        // state.
        this.#calls.update(calls);
        onProgress?.({ toolCalls: this.#calls.all });
      }),
      // What an agent has done counts, also after a stop.
      onToolExecuted: (execution) =>
        this.#needs.toolReports.onToolExecuted(tag.conversationId ?? session.sessionId, {
          ...execution,
          channel: 'workflow',
        }),
      onPermissionRequest: whileRunning((asked) => this.#permissions.take(asked)),
      onProgress: whileRunning((seconds, toolName, queue) =>
        tag.onRuntimeEvent?.({ kind: 'state-change', seconds, toolName, ...queue }),
      ),
      onWarning: () => {},
      onRuntimeEvent: whileRunning((event) => this.#take(event, fold)),
      onSubagent: whileRunning((phase, told) => tag.onRuntimeEvent?.(this.#subagents.eventOf(phase, told))),
      onOutcome: (outcome) => {
        // Channels have names of their own for some failures.
        round.outcome = outcome as TurnOutcome;
      },
      canResend: () => !signal.aborted,
      // An attempt that is sent again is recorded separately, since the recording at the end of
      // the sending comes only once.
      onResend: () => this.#recordUsage(round),
    };
  }

  /**
   * Steering, approval timeouts and review results are dealt with here and go no further.
   * Deliverables, retries and all other kinds are also passed to the hook and then to the tag.
   */
  #take(event: RuntimeEvent, fold: FinalAnswerFold): void {
    const { control, request } = this.#options;
    switch (event.kind) {
      case 'steer-applied':
        control.onSteerApplied(event.text);
        fold.steerApplied();
        return;
      case 'steer-not-applied':
        control.onSteerNotApplied(event.text);
        return;
      case 'approval-timeout':
        this.#permissions.timedOut(event.requestId);
        return;
      case 'review-result':
        this.#review = event;
        return;
      case 'deliverables':
        this.#declared = event.files.map(({ path }) => path);
        break;
      case 'retry-status':
        // The discarded attempt's text would otherwise stand in front of the new attempt's. Other
        // retries leave the fold as it is.
        if (isDiscardedAttemptRetry(event.reasonKind)) fold.restart();
        break;
    }
    guarded(() => this.#hooks.onRuntimeEvent?.(event));
    request.tag.onRuntimeEvent?.(event);
  }

  #recordUsage({ fold, message, startedAt }: Round): void {
    const { model, request, session } = this.#options;
    // May be missing. The usage is then still recorded if there is text or a call in this round,
    // with the message and the reply handed over beside it.
    const usage = session.getCompletionStats();
    // It never came as far as the model.
    if (!usage && fold.written === '' && this.#calls.isNewRoundEmpty) return;
    const { nodeId, runId, groupSessionId } = request.tag;
    recordNodeTurnUsage(this.#needs, {
      ...{ roleId: request.roleId, sessionId: session.sessionId, usage, model, runId, nodeId, groupSessionId },
      ...{ inputText: message, replyText: fold.written, turnStartedAt: startedAt },
    });
  }
}

/** What people said while nobody could hear it. */
const additions = (words: readonly string[]): readonly string[] =>
  words.length > 0 ? [[t('用户补充：'), ...words].join('\n')] : [];

/** Doing the step again with another model would only ask once more. */
const refusedForGood = (toolName: string): Error =>
  Object.assign(new Error(t('你拒绝了「{p0}」，并停下了这一步', { p0: approvalToolLabel(toolName) })), {
    __workflowNoRetry: true as const,
  });

/** A hook that fails is as good as none. */
function guarded(hook: () => unknown): void {
  // The hook's return value is neither awaited nor used, so a slow hook doesn't hold up the turn.
  try {
    hook();
  } catch {
    // The turn goes on without it.
  }
}
