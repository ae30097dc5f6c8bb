// Sends a message to an agent and gathers all that it does, until the turn ends, into one reply. A request that the model's
// channel refused for its limits goes out again by itself. Ends exactly once, whatever the listeners do.

import { QUEUED_DETAIL } from '../../../../../agent/contract.ts';
import { channelReplyError } from '../../../../base/billing/channelReplyError.ts';
import { CodedError } from '../../../../base/codedError.ts';
import type { Log } from '../../../../base/log/log.ts';
import { present } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { PermissionRequestPayload } from '../../../../core/engines/protocol/permissionRequest.ts';
import type { ToolResult, ToolUse } from '../../../../core/engines/protocol/toolCalls.ts';
import type { EngineSession } from '../../../../core/engines/session.ts';
import type {
  RuntimeEvent,
  SessionEvent,
  SessionPayload,
  StateChange,
  TurnComplete,
} from '../../../../core/engines/sessionEvents.ts';
import { isDiscardedAttemptRetry } from '../../../../core/models/calls/turnText.ts';
import { MAX_REJECTED_RETRIES, type OutputCaps } from '../../settings/outputCap.ts';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';
import type { ReplyOutcome } from './recorder.ts';
import { endedExecution, type ToolExecution, withFileChanges, withToolResult, withToolUse } from './toolRecords.ts';

/**
 * Goes with onProgress only while the turn waits in a queue; the tool name is then empty.
 */
export interface QueuePlace {
  readonly queued: true;
  readonly queuePosition?: number;
  readonly etaSeconds?: number;
}

export type SubagentPhase = 'start' | 'progress' | 'complete';

export interface ReplyListeners {
  /** With `again` it is the whole reply, which differs from what came in pieces. */
  readonly onDelta: (text: string, again?: true) => void;
  /** All calls of the turn; one that changed is a new record. */
  readonly onToolUpdate: (calls: readonly ToolCallRecord[]) => void;
  /**
   * Comes after the onToolUpdate that put the request's file changes into the calls.
   */
  readonly onPermissionRequest: (request: PermissionRequestPayload) => void;
  /** The turn says nothing, but works or waits. */
  readonly onProgress: (seconds: number, toolName: string, queue?: QueuePlace) => void;
  /**
   * Not called for a warning without a message.
   */
  readonly onWarning: (code: string, message: string) => void;
  /**
   * Also hears the retry-status that the collection makes up itself when it sends a refused
   * request again.
   */
  readonly onRuntimeEvent: (event: RuntimeEvent) => void;
  readonly onSubagent: (phase: SubagentPhase, payload: object) => void;
  /**
   * Can come twice at the end of a turn: first with the session's outcome, then with a failure if
   * the reply proves to be a channel's error. The later one counts. A refused turn that goes out
   * again reports none.
   */
  readonly onOutcome: (outcome: ReplyOutcome) => void;
  /** Once for each call. */
  readonly onToolStarted: (use: ToolUse) => void;
  /**
   * Comes before the onToolUpdate that shows the result.
   */
  readonly onToolExecuted: (execution: ToolExecution) => void;
  /** Whether a refused request may go out again. */
  readonly canResend: () => boolean;
  /** Right before it does, while the session still has the figures of the refused turn. */
  readonly onResend: () => void;
}

export interface ReplyNeeds {
  readonly outputCaps: Pick<OutputCaps, 'keepCap' | 'rejectedRetryMessage'>;
  readonly log: Log;
}

/** Rejects when the message could not be sent, the agent reports an error, or the turn is cancelled. */
export function collectReply(
  needs: ReplyNeeds,
  session: EngineSession,
  content: string,
  listeners: ReplyListeners,
): Promise<string> {
  // The constructor subscribes and sends, so the turn is under way when this returns.
  return new Collection(needs, session, content, listeners).reply;
}

/**
 * Serves one turn, including its repeats: a resend goes through the same subscriptions, and the
 * calls gathered so far stay. The subscriptions last until #end, which both ways of settling the
 * promise go through.
 */
class Collection {
  readonly #needs: ReplyNeeds;
  readonly #session: EngineSession;
  readonly #content: string;
  readonly #listeners: ReplyListeners;
  /**
   * Not reset by a resend, so a wait in the queue is counted from the first sending.
   */
  readonly #startedAt = performance.now();
  readonly #ended = Promise.withResolvers<string>();
  readonly #subscriptions: readonly (() => void)[];
  #text = '';
  /** Where the text since the last tool call begins. */
  #attemptStart = 0;
  #calls: readonly ToolCallRecord[] = [];
  #resends = 0;
  #isOver = false;

  constructor(needs: ReplyNeeds, session: EngineSession, content: string, listeners: ReplyListeners) {
    const { onSubagent, onWarning } = listeners;
    this.#needs = needs;
    this.#session = session;
    this.#content = content;
    this.#listeners = listeners;
    this.#subscriptions = [
      this.#hear('runtimeEvent', (event) => this.#takeEvent(event)),
      this.#hear('stateChange', (change) => this.#takeState(change)),
      this.#hear('warning', ({ code, message }) => message && onWarning(code, message)),
      this.#hear('token', ({ text }) => this.#write(text)),
      this.#hear('complete', (complete) => this.#complete(complete)),
      this.#hear('error', ({ code, message, cause }) => this.#fail(new CodedError(code, message, { cause }))),
      this.#hear('toolUse', (use) => this.#startTool(use)),
      this.#hear('toolResult', (result) => this.#endTool(result)),
      this.#hear('permissionRequest', (request) => this.#takeRequest(request)),
      this.#hear('subagentStart', (payload) => onSubagent('start', payload)),
      this.#hear('subagentProgress', (payload) => onSubagent('progress', payload)),
      this.#hear('subagentComplete', (payload) => onSubagent('complete', payload)),
    ];
    // Must stay last: events that arrive while the message is being sent already find their
    // listeners.
    this.#send(content);
  }

  get reply(): Promise<string> {
    return this.#ended.promise;
  }

  /** Turns that the agent starts by itself are somebody else's. */
  #hear<Event extends SessionEvent>(event: Event, take: (payload: SessionPayload<Event>) => unknown): () => void {
    return this.#session.on(event, (payload) => {
      if (!payload.autonomous) take(payload);
    });
  }

  #send(content: string): void {
    // Success means nothing here, as the turn ends with a 'complete' or 'error' event. A rejection
    // that comes after that end is ignored by #fail.
    this.#session.sendMessage(content).catch((error) => this.#fail(error));
  }

  #end(): void {
    // Also tells a resend that is still waiting in setImmediate to give up.
    this.#isOver = true;
    for (const unsubscribe of this.#subscriptions) unsubscribe();
  }

  #fail(error: unknown): void {
    if (this.#isOver) return;
    this.#end();
    this.#ended.reject(error);
  }

  #write(text: string): void {
    if (text === '') return;
    this.#text += text;
    this.#listeners.onDelta(text);
  }

  #startTool(use: ToolUse): void {
    const known = this.#calls.length;
    this.#calls = withToolUse(this.#calls, use);
    // An engine may announce a call again with more input. The list then does not grow: for the
    // ids a, b, b it has 1, 2, 2 records, so the third announcement neither moves the start of the
    // attempt nor reports a new start.
    if (this.#calls.length > known) {
      this.#attemptStart = this.#text.length;
      this.#listeners.onToolStarted(use);
    }
    this.#listeners.onToolUpdate(this.#calls);
  }

  #endTool(result: ToolResult): void {
    // Looks at the calls as they were before the result is entered below.
    const execution = endedExecution(this.#calls, result, this.#session);
    if (execution) this.#listeners.onToolExecuted(execution);
    this.#calls = withToolResult(this.#calls, result);
    this.#listeners.onToolUpdate(this.#calls);
  }

  #takeRequest(request: PermissionRequestPayload): void {
    this.#calls = withFileChanges(this.#calls, request);
    this.#listeners.onToolUpdate(this.#calls);
    this.#listeners.onPermissionRequest(withSeverity(request));
  }

  #takeState({ queued, queuePosition, etaSeconds, detail = '' }: StateChange): void {
    const { onProgress } = this.#listeners;
    if (queued || detail === QUEUED_DETAIL) {
      // Whole seconds, rounded down: 2,900 ms give 2.
      const waited = Math.floor((performance.now() - this.#startedAt) / 1000);
      onProgress(waited, '', present({ queued: true as const, queuePosition, etaSeconds }));
      return;
    }
    // 'working:12:run: all' gives 12 and 'run: all'. Any other detail leaves `seconds` undefined
    // and reports nothing, while '0' is a non-empty string and is reported as 0.
    const [, seconds, tool = ''] = /^working:(\d+(?:\.\d+)?):(.*)$/s.exec(detail) ?? [];
    if (seconds) onProgress(Number(seconds), tool.trim());
  }

  #takeEvent(event: RuntimeEvent): void {
    // Cuts the text before the listener hears of the retry. Other retries keep what has streamed.
    if (event.kind === 'retry-status' && isDiscardedAttemptRetry(event.reasonKind)) this.#dropAttempt();
    this.#listeners.onRuntimeEvent(event);
  }

  #dropAttempt(): void {
    // With 'First. ' before the last new call and 'Void' after it, the cut is at 7. Without a call
    // the whole text goes.
    this.#text = this.#text.slice(0, this.#attemptStart);
  }

  #complete({ finalMessage, outcome }: TurnComplete): void {
    const neededCap = outcome?.neededOutputTokens;
    // Done before the choice below, so the cap is kept even if this turn is refused and goes out
    // again.
    if (neededCap) this.#needs.outputCaps.keepCap(this.#session.sessionId, neededCap);
    const hasFinal = finalMessage.trim() !== '';
    const reply = hasFinal ? finalMessage : this.#text;
    // An undefined message means that the turn ends here. The subscriptions stay open otherwise,
    // for the answer to the repeat.
    const again = this.#listeners.canResend() ? this.#messageToResend(reply) : undefined;
    if (again !== undefined) {
      this.#resend(again, reply);
      return;
    }
    // Before the listeners are told, so that nothing they set off can reach this collection as a
    // further event.
    this.#end();
    try {
      if (outcome) this.#listeners.onOutcome(outcome);
      // 'Hello world' ends with 'world', so a final 'world \n' is not shown twice.
      const isShown = this.#text.trimEnd().endsWith(finalMessage.trimEnd());
      if (hasFinal && !isShown) {
        if (this.#text) this.#listeners.onDelta(`\n\n${finalMessage}`, true);
        else this.#listeners.onDelta(finalMessage);
      }
    } finally {
      // Stands in the finally so that the caller gets its reply even if onDelta throws above.
      this.#ended.resolve(channelReplyAsFailure(reply, this.#listeners.onOutcome, outcome, this.#needs.log));
    }
  }

  /**
   * `sent` is the original message even after a repeat, and `attempts` counts the repeats already
   * made, so it is 0 at the first refusal.
   */
  #messageToResend(reply: string): string | undefined {
    return this.#needs.outputCaps.rejectedRetryMessage({
      sessionId: this.#session.sessionId,
      reply,
      attempts: this.#resends,
      sent: this.#content,
      tools: this.#calls,
      resume: t('刚才模型接口临时拒绝了一次请求。请接着完成我上面的要求；已经查到的内容如果看不到了，重新查一遍即可。'),
    });
  }

  #resend(message: string, reply: string): void {
    this.#resends += 1;
    // The refusal may have streamed as text. What stood before the last new tool call remains.
    this.#dropAttempt();
    this.#needs.log.warn('conversation', '模型接口按思考预算拒绝，带上输出上限自动再发', {
      attempt: this.#resends,
      toolCalls: this.#calls.length,
      reply: reply.slice(0, 300),
    });
    // The session is still busy with the end of the refused turn.
    setImmediate(() => {
      // The agent may have reported an error in the meantime.
      if (this.#isOver) return;
      // Asked anew, because the user can stop the turn between the refusal and this moment.
      // Without an end here the promise would stay open, as nothing is sent that could complete
      // it.
      if (!this.#listeners.canResend()) {
        this.#fail(new CodedError('TURN_CANCELLED', t('已停止（用户取消本回合）')));
        return;
      }
      this.#listeners.onResend();
      this.#send(message);
    });
    // Runs before the callback above, so the retry is announced before the message goes out. It
    // goes straight to the listener, since the attempt has already been dropped.
    this.#listeners.onRuntimeEvent({
      kind: 'retry-status',
      attempt: this.#resends,
      maxAttempts: MAX_REJECTED_RETRIES,
      waitSeconds: 0,
      reasonKind: 'request_rejected',
    });
  }
}

/** The gravest kind is shown as such. */
export const withSeverity = (request: PermissionRequestPayload): PermissionRequestPayload =>
  request.severity === 'extreme' ? { ...request, riskLevel: 'extreme' } : request;

/** Some channels send their errors as replies. People then read what happened, and the turn counts as failed. */
export function channelReplyAsFailure(
  reply: string,
  onOutcome: (outcome: ReplyOutcome) => void,
  previous: ReplyOutcome | undefined,
  log: Log,
): string {
  // An ordinary reply passes through unchanged, without a further outcome.
  const failure = channelReplyError(reply);
  if (!failure) return reply;
  const { failureKind: kind, message, channelReply, situation: billing } = failure;
  log.warn('conversation', '回复是通道错误提示，本轮按失败处理', { raw: failure.raw.slice(0, 300) });
  // The earlier outcome is spread first: its other facts survive, but a `completed: true` in it is
  // overruled.
  onOutcome({
    ...previous,
    completed: false,
    partial: false,
    failure: { kind, message, channelReply, ...(billing && { billing }) },
  });
  return message;
}
