// Turns that the agent starts by itself, to go on with a goal or to answer what came too late for the turn before. They
// stand in the conversation like any reply. While a turn of the user runs, only that one is shown as it streams.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import type { SessionEvent, SessionPayload, TurnComplete } from '../../../core/engines/sessionEvents.ts';
import { type Conversation, groupPreview } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { ToolCallRecord } from '../transcripts/utterance.ts';
import type { Permissions } from './questions/permissions.ts';
import { type TurnEventNeeds, takeRuntimeEvent } from './reply/engineEvents.ts';
import { channelReplyAsFailure, withSeverity } from './reply/reply.ts';
import { settleStatus } from './reply/replyLine.ts';
import { recordSpent, recordTokenUse, type TokenUseNeeds } from './reply/tokenUse.ts';
import { begunCalls, endedExecution, withToolResult, withToolUse } from './reply/toolRecords.ts';
import type { ToolReports } from './reply/toolReports.ts';
import type { UnfinishedReplies } from './reply/unfinishedReplies.ts';
import { newTurnState, type RunningTurn, type RunningTurns } from './runningTurns.ts';
import type { Steering } from './steering/steering.ts';
import type { ConversationEvents, ConversationTurn } from './windows/conversationEvents.ts';
import type { DesktopNotices } from './windows/desktopNotices.ts';
import type { StreamPushes } from './windows/streamPushes.ts';
import type { ToolCallStream } from './windows/toolCallStream.ts';

/** The engine ends its turns earlier; this is for one that has gone silent. */
const AUTONOMOUS_TURN_MAX_MS = 35 * 60_000;

/** The conversation that a session serves, and who speaks in it. */
export interface AutonomousContext {
  readonly conversationId: string;
  readonly roleId: string;
  readonly speakerName: string;
  /**
   * Names the transcript that lines are written to and deleted from. Pushes, events, steering and
   * permissions go by conversationId instead.
   */
  readonly transcriptRef: string;
  readonly model?: string;
  /**
   * Decides two things at the end of a turn: only 'single' has its status settled, and 'task' puts
   * the speaker's name into the preview.
   */
  readonly kind: Conversation['kind'];
}

/** To be called whenever a conversation takes a session; the latest context counts. */
export type WireAutonomousTurns = (session: EngineSession, context: AutonomousContext) => void;

export interface AutonomousTurnNeeds extends TurnEventNeeds, TokenUseNeeds {
  readonly notices: DesktopNotices;
  readonly turns: RunningTurns;
  readonly conversations: Pick<ConversationStore, 'appendMessage' | 'setStatus'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'deleteUtterances' | 'getNewest'>;
  readonly events: ConversationEvents;
  readonly pushes: StreamPushes;
  readonly toolCalls: ToolCallStream;
  readonly toolReports: ToolReports;
  readonly permissions: Permissions;
  readonly steering: Steering;
  readonly unfinishedReplies: Pick<UnfinishedReplies, 'follow'>;
  readonly log: Log;
}

export function autonomousTurns(needs: AutonomousTurnNeeds): WireAutonomousTurns {
  // Held weakly, so that this map alone doesn't keep a session in memory.
  const contexts = new WeakMap<EngineSession, AutonomousContext>();
  return (session, context) => {
    // Has to be asked before the context is set, or a new session would look wired and never get
    // its listeners.
    const isWired = contexts.has(session);
    contexts.set(session, context);
    if (isWired) return;
    // Looked up at each event, so a session that is wired again reports under its latest context.
    // A turn that has already started keeps the one it began with.
    const current = () => contexts.get(session) ?? context;
    session.on('turnStarted', ({ turnId, kind }) => {
      // Nothing needs to hold the object here: its constructor registers the turn and subscribes,
      // and its subscriptions keep it alive until it finishes.
      new AutonomousTurn(needs, session, current(), turnId, kind);
    });
    session.on('spent', (share) => recordSpent(needs, current(), share));
    session.on('runtimeEvent', (event) => {
      // Listened for outside any turn, since the text comes back before the follow-up turn that
      // answers it. That turn fetches it in #moveSteerText.
      if (event.kind === 'steer-requeued') {
        needs.steering.onKernelRequeuedSteer(current().conversationId, event.text);
      }
    });
  };
}

/**
 * One turn of the agent, from its start to its line in the transcript. The constructor sets
 * everything going; after that only events and the timer drive it, and both end in #finish.
 */
class AutonomousTurn {
  readonly #needs: AutonomousTurnNeeds;
  readonly #context: AutonomousContext;
  readonly #turnId: string;
  readonly #turnKind: string;
  readonly #turn: RunningTurn;
  readonly #conversationTurn: ConversationTurn;
  readonly #subscriptions: readonly (() => void)[];
  readonly #timer: NodeJS.Timeout;
  readonly #endCopy: () => void;
  /**
   * Set before #finish first waits, so that 'complete' and the timer can't both end the turn.
   */
  #isOver = false;

  constructor(
    needs: AutonomousTurnNeeds,
    session: EngineSession,
    context: AutonomousContext,
    turnId: string,
    turnKind: string,
  ) {
    const { conversationId, roleId, speakerName, transcriptRef, model } = context;
    const { events, permissions, pushes, toolReports, turns } = needs;
    const state = newTurnState(true);
    const { recorder } = state;
    this.#needs = needs;
    this.#context = context;
    this.#turnId = turnId;
    this.#turnKind = turnKind;
    const startedAt = performance.now();
    // The model is left out altogether when the context has none.
    this.#turn = { session, transcriptRef, roleId, speakerName, turnKind, state, startedAt, ...(model && { model }) };
    this.#conversationTurn = events.beginConversationTurn(conversationId, { turnKind, autonomous: true, speakerName });
    turns.autonomous.set(conversationId, this.#turn);
    this.#endCopy = needs.unfinishedReplies.follow(conversationId, this.#turn);
    // #isShown reads #needs and #context, so both must be set by now.
    if (this.#isShown) pushes.emitTyping(conversationId, true, speakerName);

    const hear = <Event extends SessionEvent>(event: Event, take: (payload: SessionPayload<Event>) => unknown) =>
      session.on(event, (payload) => {
        // Lets through what belongs to this very turn. Once the turn is flushed nothing more is
        // taken in, though it still waits for its end.
        if (payload.autonomous && payload.turnId === turnId && !state.flushed) take(payload);
      });
    this.#subscriptions = [
      hear('token', ({ text }) => {
        // Text and segments are kept even while the turn is hidden, for the line is made from
        // them; only the push depends on #isShown.
        state.text += text;
        const segment = recorder.onText(text);
        if (this.#isShown) pushes.emitStreamToken(conversationId, speakerName, text, segment);
      }),
      hear('toolUse', (use) => {
        const calls = withToolUse(state.toolCalls, use);
        // The list grows only for a call that is new in it, so a start is reported just then.
        if (calls.length > state.toolCalls.length) toolReports.onToolStarted(use);
        // Before #takeCalls, which asks the recorder for the segment of each call it pushes.
        recorder.onTool(use.toolUseId);
        this.#takeCalls(calls);
      }),
      hear('toolResult', (result) => {
        // Looks at the calls as they were before the result is put in, so it must come before
        // #takeCalls replaces them.
        const execution = endedExecution(state.toolCalls, result, session);
        if (execution) toolReports.onToolExecuted(conversationId, execution);
        this.#takeCalls(withToolResult(state.toolCalls, result));
      }),
      hear('runtimeEvent', (event) => {
        // Reasoning of a hidden turn goes to the recorder alone. Other events take the common way
        // even then.
        if (event.kind === 'reasoning' && !this.#isShown) recorder.onReasoning(event.text);
        else takeRuntimeEvent(needs, conversationId, state, event);
      }),
      hear('warning', ({ code, message }) => {
        if (message && this.#isShown) pushes.emitWarning(conversationId, speakerName, { code, message });
      }),
      hear('permissionRequest', (request) =>
        permissions.emitPermissionRequest(conversationId, this.#turn, withSeverity(request)),
      ),
      hear('subagentStart', (payload) => events.emitSubagent(conversationId, 'start', payload)),
      hear('subagentProgress', (payload) => events.emitSubagent(conversationId, 'progress', payload)),
      hear('subagentComplete', (payload) => events.emitSubagent(conversationId, 'complete', payload)),
      session.on('complete', (complete) => {
        // Doesn't go through hear, which ignores a flushed turn: a stopped turn has to be finished
        // and removed as well.
        if (complete.autonomous && complete.turnId === turnId) void this.#finish(complete);
      }),
    ];
    // An interval, because a tick with an open question does nothing and another must follow. If a
    // question is open at 35 minutes, the timer can end the turn at 70 at the earliest.
    this.#timer = setInterval(() => {
      // The time that a person takes for an answer isn't the agent's.
      if (state.pendingApprovals.size + recorder.openRequests.size === 0) void this.#finish();
    }, AUTONOMOUS_TURN_MAX_MS).unref();
  }

  /** The reply that a window shows as it streams is the user's turn, if there is one. */
  get #isShown(): boolean {
    // Asked anew each time, so the turn shows up or vanishes as turns of the user end and begin.
    return !this.#needs.turns.user.has(this.#context.conversationId);
  }

  /**
   * The state is replaced before the check, as a hidden turn needs its calls for the transcript
   * too.
   */
  #takeCalls(calls: readonly ToolCallRecord[]): void {
    const { conversationId, speakerName } = this.#context;
    const { state } = this.#turn;
    state.toolCalls = calls;
    if (!this.#isShown) return;
    const segmentOf = (toolUseId: string) => state.recorder.segmentOfTool(toolUseId);
    this.#needs.toolCalls.pushToolCalls(conversationId, speakerName, calls, state, segmentOf);
  }

  /**
   * Ends the turn once; called without `complete` when the timer has run out. The order matters:
   * the turn leaves the running ones first, then its line is written, and the end is announced
   * last, so that whoever hears of it finds the line in place.
   */
  async #finish(complete?: TurnComplete): Promise<void> {
    if (this.#isOver) return;
    this.#isOver = true;
    clearInterval(this.#timer);
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    const { conversationId, kind, speakerName, transcriptRef } = this.#context;
    const { turns, permissions, pushes, steering, toolCalls, log } = this.#needs;
    const { state } = this.#turn;
    // Read once, so that all the steps below agree on whether the turn was stopped, even if that
    // changes while they wait.
    const { recorder, flushed } = state;
    turns.remove(conversationId, state);
    // Before the line is written, since #record and #wasCutOff judge by the recorder's outcome.
    if (complete?.outcome) recorder.onOutcome(complete.outcome);
    // Outside the check for a stopped turn: its tokens were spent all the same.
    recordTokenUse(this.#needs, conversationId, this.#turn, complete?.stats);
    try {
      if (!flushed) await this.#record(complete);
    } catch (error) {
      // A failed write is only logged, because requests, typing and the running turn must still be
      // closed below.
      log.warn('conversation', '[autonomous] 续跑回合落库失败', { conversationId, error: messageOf(error) });
    }
    this.#endCopy();
    steering.endTurn(conversationId, state);
    await permissions.closeOpenRequests(conversationId, state, flushed ? 'stopped' : 'turn-ended');
    if (!flushed && kind === 'single') await settleStatus(this.#needs, conversationId, transcriptRef);
    // Another turn may have begun during the waits above; its tool output and typing sign must
    // stay.
    if (!turns.of(conversationId)) {
      toolCalls.clearToolOutput(conversationId);
      pushes.emitTyping(conversationId, false, speakerName);
    }
    this.#conversationTurn.finish(flushed || this.#wasCutOff, recorder.failure);
    pushes.keepTyping(conversationId);
  }

  /** It ended early, and not for a failure. */
  get #wasCutOff(): boolean {
    // Needs an outcome that says the turn wasn't completed, and no failure. { completed: false }
    // without a failure counts as cut off, with one it doesn't.
    const { outcome, failure } = this.#turn.state.recorder;
    return outcome !== undefined && !outcome.completed && !failure;
  }

  async #record(complete: TurnComplete | undefined): Promise<void> {
    const { conversations, transcripts, notices, log } = this.#needs;
    const { conversationId, roleId, speakerName, transcriptRef, kind } = this.#context;
    const { startedAt, state } = this.#turn;
    const { recorder, text, toolCalls } = state;
    const facts = { turnKind: this.#turnKind, turnId: this.#turnId };
    // First of all, so that the user's words are in the transcript before the reply is appended
    // behind them.
    if (this.#turnKind === 'steer_followup') this.#moveSteerText(facts);

    const finalMessage = complete?.finalMessage ?? '';
    // A blank final message says nothing, so what was streamed is kept; otherwise the recorder
    // joins the two.
    const said = finalMessage.trim() === '' ? recorder.keptText(text) : recorder.wholeReply(text, finalMessage);
    // May hand the recorder a new outcome, so whatever depends on the outcome has to be read after
    // this.
    const reply = channelReplyAsFailure(said, (outcome) => recorder.onOutcome(outcome), recorder.outcome, log);
    const isWhole = complete !== undefined && recorder.outcome?.completed !== false;
    // A whole turn keeps the calls that have ended: of t1 with a result and t2 still pending, t1
    // stays. For a turn that isn't whole, begunCalls chooses.
    const done = isWhole ? toolCalls.filter(({ status }) => status !== 'pending') : begunCalls(state);
    // Without words and calls there is no line, no preview and no notice. Calls alone do get a
    // line, with a fixed sentence in place of the reply.
    if (reply.trim() === '' && done.length === 0) return;
    const content = reply.trim() === '' ? t('（本轮续跑没有文字回复，以下是已完成的操作）') : reply;
    // Goes into the line's meta only if the turn was cut off; the reason falls back to
    // 'incomplete' when the outcome gives none.
    const stopped = { stopped: true, stopReason: recorder.outcome?.exitReason ?? 'incomplete' };
    const { utterance } = transcripts.appendUtterance(transcriptRef, {
      id: state.lineId,
      speakerId: roleId,
      speakerName,
      content,
      kind: 'node',
      ...(done.length > 0 && { toolCalls: done }),
      meta: { ...recorder.replyMeta(), ...facts, autonomous: true, ...(this.#wasCutOff && stopped) },
    });
    const preview = kind === 'task' ? groupPreview(speakerName, content) : content;
    await conversations.appendMessage(conversationId, preview);
    await notices.replied(conversationId, utterance, { startedAt, failed: recorder.failure !== undefined });
  }

  /** What the user had added to the turn before now stands in front of its own reply. */
  #moveSteerText(facts: { readonly turnKind: string; readonly turnId: string }): void {
    const { steering, transcripts } = this.#needs;
    const { conversationId, transcriptRef } = this.#context;
    // Nothing was handed back if this is empty, and then the transcript stays as it is.
    const followUp = steering.takeFollowUp(conversationId);
    if (!followUp) return;
    const { text: content, lines } = followUp;
    // Several additions become one line, which has to carry the request ids of them all. An id may
    // be missing, single or a list: none, 'a' and ['b', 'c'] give ['a', 'b', 'c'].
    const requestId = lines.flatMap(({ meta }) => meta?.requestId ?? []);
    transcripts.appendUtterance(transcriptRef, {
      speakerId: 'user',
      speakerName: t('我'),
      content,
      kind: 'interjection',
      meta: { steer: true, ...(requestId.length > 0 && { requestId }), ...facts },
    });
    const written = lines.map(({ id }) => id);
    // The old lines go after the new one has been appended, so an append that throws doesn't lose
    // the user's words.
    transcripts.deleteUtterances(transcriptRef, written);
  }
}
