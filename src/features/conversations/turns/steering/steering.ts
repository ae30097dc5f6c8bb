// What the user writes while a turn runs. The text is offered to the turn; what the turn doesn't take goes out as the next
// message once the conversation is idle. Each text stands in the transcript from the moment it is accepted, and once.
// Windows know which of them nobody has read yet. One whose line the user deletes goes out no more.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import { clipMiddle } from '../../../../base/texts/clip.ts';
import { t } from '../../../../base/texts/translate.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import { MAX_STEER_CHARS } from '../../../../core/engines/protocol/frames.ts';
import type { ReviewRequest } from '../../../../core/engines/protocol/review.ts';
import { normalizeSteerText } from '../../../../core/engines/protocol/warnings.ts';
import type { RuntimeEvent } from '../../../../core/engines/sessionEvents.ts';
import { transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import { makeUtteranceId, type Utterance, type UtteranceMeta } from '../../transcripts/utterance.ts';
import type { SendOptions, SteerAnswer } from '../orchestrator.ts';
import type { RunningTurn, RunningTurns, TurnState } from '../runningTurns.ts';
import type { StreamPushes } from '../windows/streamPushes.ts';
import { MAX_STEER_QUEUE, SteerQueue, type SteerText } from './steerQueue.ts';
import { SteerReceipts, type SteerVerdict } from './steerReceipts.ts';

export const STEER_REQUEUED_WARNING_CODE = 'steer_requeued';
const STEER_FLUSH_POLL_MS = 250;
/** A little longer than any turn. */
const STEER_FLUSH_MAX_WAIT_MS = 35 * 60_000;
const PREVIEW_CHARS = 40;

export interface SteerOptions {
  readonly signal?: AbortSignal;
  /** Facts for the user's line. A text with context for the model waits for a turn of its own. */
  readonly meta?: Pick<UtteranceMeta, 'requestId' | 'modelContext'>;
  /** A text with code to review waits for a turn of its own, too. */
  readonly review?: ReviewRequest | undefined;
}

/** Texts that the agent answers by itself in a turn of its own. */
export interface FollowUpText {
  readonly text: string;
  /** The lines under which they were written. */
  readonly lines: readonly Utterance[];
}

export interface SteeringNeeds {
  readonly turns: Pick<RunningTurns, 'of' | 'isBusy'>;
  readonly conversations: Pick<ConversationStore, 'get' | 'appendMessage'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getNewest'>;
  readonly pushes: Pick<StreamPushes, 'emitWarning'>;
  /** Sends a message of the user, and shows a failure together with the text. */
  readonly send: (
    conversationId: string,
    text: string,
    options: Pick<SendOptions, 'replaces' | 'modelContext' | 'requestId' | 'review'>,
  ) => unknown;
  readonly log: Log;
}

export class Steering {
  readonly #needs: SteeringNeeds;
  readonly #queue = new SteerQueue();
  readonly #receipts = new SteerReceipts(this.#queue);
  /** The conversations whose queue waits to go out, each with what makes it look again at once. */
  readonly #flushing = new Map<string, () => void>();
  /** Texts for which the agent starts turns of its own. */
  readonly #takenOver = new Map<string, readonly { readonly text: string; readonly steers: readonly SteerText[] }[]>();
  /** What windows were told last, by conversation. */
  readonly #told = new Map<string, string>();

  constructor(needs: SteeringNeeds) {
    this.#needs = needs;
  }

  /** In an idle conversation the text is sent at once. */
  async steer(conversationId: string, given: string, options: SteerOptions = {}): Promise<SteerAnswer> {
    const { signal, meta, review } = options;
    const { conversations, transcripts, turns } = this.#needs;
    const text = normalizeSteerText(given);
    if (text === '') return refused(t('补充内容不能为空'));
    if (given.trim().length > MAX_STEER_CHARS) {
      return refused(t('补充内容太长（最多 {max} 字）', { max: MAX_STEER_CHARS }));
    }
    const conversation = await conversations.get(conversationId);
    if (!conversation) return refused(t('对话不存在'));
    if (signal?.aborted) return refused(t('已停止，补充内容没有送出'));

    const turn = turns.of(conversationId);
    const transcriptRef = turn?.transcriptRef ?? transcriptRefOf(conversation);
    const lineId = makeUtteranceId(transcripts.getNewest(transcriptRef).length);
    const steer = { text, seq: this.#queue.nextSteerSeq(), lineId, transcriptRef, review };
    const offered = meta?.modelContext || review ? undefined : this.#offer(conversationId, steer, turn);
    if (!offered && this.#queue.isFull(conversationId)) {
      return refused(t('等待发送的补充已有 {max} 条，请等这一轮结束后再发', { max: MAX_STEER_QUEUE }));
    }
    // From its verdict to its line nothing may come between, or the text would go out without it.
    const verdict = (await offered)?.() ?? 'retry';
    if (verdict === 'dropped') return refused(t('已停止，补充内容没有送出'));
    if (verdict === 'retry') this.#queue.enqueueSteer(conversationId, steer);
    transcripts.appendUtterance(transcriptRef, {
      id: lineId,
      speakerId: 'user',
      speakerName: t('我'),
      content: text,
      kind: 'interjection',
      meta: { ...meta, steer: true },
    });
    this.#tellWaiting(conversationId);
    await conversations.appendMessage(conversationId, text, false);
    this.scheduleSteerFlush(conversationId);
    return { accepted: true };
  }

  /** The lines of the conversation that nobody has read yet. */
  waitingLines(conversationId: string): readonly string[] {
    const steers = [...this.#receipts.offeredSteers(conversationId), ...this.#queue.queuedSteers(conversationId)];
    return steers.map(({ lineId }) => lineId);
  }

  /**
   * To be called when the user deletes the line of a text. False when the agent has the text already; nothing when it had
   * not waited at all.
   */
  async takeBack(conversationId: string, lineId: string): Promise<boolean | undefined> {
    const wasQueued = this.#queue.removeQueuedSteer(conversationId, (steer) => steer.lineId === lineId);
    const offered = wasQueued ? undefined : this.#receipts.takeBack(conversationId, lineId);
    this.#tellWaiting(conversationId);
    if (!offered) return wasQueued || undefined;
    return (await this.#needs.turns.of(conversationId)?.session?.unsteer(offered.text)) ?? true;
  }

  /** What the agent says about texts that a turn was given. */
  hearReceipt(conversationId: string, event: RuntimeEvent): void {
    if (event.kind === 'steer-applied') this.#receipts.confirmSteerApplied(conversationId, event.text);
    const missed =
      event.kind === 'steer-not-applied' ? this.#receipts.rejectSteer(conversationId, event.text) : undefined;
    if (missed) this.#requeueSteers(conversationId, [missed]);
    this.#tellWaiting(conversationId);
  }

  /** The agent starts a turn of its own for texts that came too late for the last one: they must not go out again. */
  onKernelRequeuedSteer(conversationId: string, text: string): void {
    const taken = normalizeSteerText(text);
    const known = [...this.#receipts.offeredSteers(conversationId), ...this.#queue.queuedSteers(conversationId)];
    const parts = partsOf(taken, known, (steer) => steer.text);
    for (const steer of parts) {
      if (this.#receipts.takeOver(conversationId, steer)) this.#warnOfDelay(conversationId, steer);
      else this.#queue.removeQueuedSteer(conversationId, ({ lineId }) => lineId === steer.lineId);
    }
    const earlier = this.#takenOver.get(conversationId) ?? [];
    this.#takenOver.set(conversationId, [...earlier, { text: taken, steers: parts }]);
    this.#tellWaiting(conversationId);
    this.#needs.log.info('conversation', '[steer] runtime took over unread steer as a follow-up turn', {
      conversationId,
      count: parts.length,
    });
  }

  /** What the agent's own turn answers, each once, without what the user has deleted since. */
  takeFollowUp(conversationId: string): FollowUpText | undefined {
    const [oldest, ...later] = this.#takenOver.get(conversationId) ?? [];
    if (later.length > 0) this.#takenOver.set(conversationId, later);
    else this.#takenOver.delete(conversationId);
    if (!oldest) return undefined;
    const lines = this.#linesOf(oldest.steers);
    const isComplete = lines.length === oldest.steers.length;
    const text = isComplete ? oldest.text : lines.map(({ content }) => content).join('\n');
    return text ? { text, lines } : undefined;
  }

  /** At the end of a turn: what it was given and did not take goes out as the next message. */
  endTurn(conversationId: string, state: TurnState): void {
    this.#requeueSteers(conversationId, this.#receipts.takeUnconfirmedSteers(conversationId, state));
    this.scheduleSteerFlush(conversationId);
  }

  /** After a stop nothing goes out any more. Gives the texts that the agent hasn't got; their lines stay. */
  drop(conversationId: string): readonly SteerText[] {
    const { log } = this.#needs;
    const unread = this.#receipts.dropSteerAcks(conversationId);
    const queued = this.#queue.drainSteerQueue(conversationId);
    this.#takenOver.delete(conversationId);
    this.#tellWaiting(conversationId);
    const count = unread.length;
    const { length } = queued;
    if (count > 0) log.info('conversation', '[stop] 丢弃待并入的补充输入', { conversationId, count });
    if (length > 0) log.info('conversation', '[stop] 丢弃排队中的补充输入', { conversationId, length });
    return [...unread, ...queued];
  }

  /** The conversations in which texts wait. */
  get waiting(): readonly string[] {
    return [...new Set([...this.#receipts.conversations, ...this.#queue.conversations])];
  }

  /** Whether texts wait to go out. */
  hasQueuedSteers(conversationId: string): boolean {
    return this.#queue.queuedSteers(conversationId).length > 0;
  }

  /** Sends the queue as one message as soon as the conversation is idle, before anything that is written later. */
  scheduleSteerFlush(conversationId: string): void {
    this.#flushing.get(conversationId)?.();
    if (this.#flushing.has(conversationId) || !this.hasQueuedSteers(conversationId)) return;
    this.#flushing.set(conversationId, () => {});
    this.#untilIdle(conversationId)
      .then((isIdle) => {
        this.#flushing.delete(conversationId);
        return isIdle ? this.#flush(conversationId) : undefined;
      })
      .catch((error) => {
        this.#needs.log.warn('conversation', '[steer] 发送排队的补充失败', { conversationId, error: messageOf(error) });
      });
  }

  /** Gives what settles its fate; nothing when no turn can take it now. */
  #offer(
    conversationId: string,
    steer: SteerText,
    turn: RunningTurn | undefined,
  ): Promise<() => SteerVerdict> | undefined {
    if (!turn?.session || turn.state.flushed || this.#receipts.isFull(conversationId)) return undefined;
    const ack = this.#receipts.beginSteerAck(conversationId, steer, turn.state);
    const answered = turn.session.steer(steer.text).catch(() => 'failed' as const);
    return answered.then((outcome) => () => ack.settle(outcome));
  }

  #requeueSteers(conversationId: string, steers: readonly SteerText[]): void {
    for (const steer of steers) {
      this.#queue.enqueueSteer(conversationId, steer);
      this.#warnOfDelay(conversationId, steer);
    }
    if (steers.length === 0) return;
    this.#needs.log.info('conversation', '[steer] 补充未并入本轮，改为本轮结束后发送', {
      conversationId,
      count: steers.length,
    });
    this.scheduleSteerFlush(conversationId);
  }

  #warnOfDelay(conversationId: string, { text }: SteerText): void {
    const speakerName = this.#needs.turns.of(conversationId)?.speakerName ?? '';
    this.#needs.pushes.emitWarning(conversationId, speakerName, {
      code: STEER_REQUEUED_WARNING_CODE,
      message: t('补充说明「{text}」没赶上本轮，本轮结束后会作为新消息发出', { text: clipMiddle(text, PREVIEW_CHARS) }),
      text,
    });
  }

  async #untilIdle(conversationId: string): Promise<boolean> {
    const deadline = performance.now() + STEER_FLUSH_MAX_WAIT_MS;
    await wait(0);
    while (this.#needs.turns.isBusy(conversationId)) {
      if (performance.now() > deadline) {
        this.#needs.log.warn('conversation', '[steer] 等待对话空闲超时，排队的补充先保留', { conversationId });
        return false;
      }
      const { promise: isCalled, resolve: call } = Promise.withResolvers<void>();
      this.#flushing.set(conversationId, call);
      await Promise.race([isCalled, wait(STEER_FLUSH_POLL_MS, undefined, { ref: false })]);
    }
    return true;
  }

  async #flush(conversationId: string): Promise<void> {
    const { conversations, send, turns } = this.#needs;
    const conversation = await conversations.get(conversationId);
    // Another turn may have begun by itself meanwhile.
    if (conversation && turns.isBusy(conversationId)) {
      this.scheduleSteerFlush(conversationId);
      return;
    }
    const steers = this.#queue.takeNextMessage(conversationId);
    const lines = this.#linesOf(steers);
    this.#tellWaiting(conversationId);
    if (!conversation) return;
    if (lines.length === 0) {
      this.scheduleSteerFlush(conversationId);
      return;
    }
    const modelContext = lines.flatMap(({ meta }) => meta?.modelContext ?? []).join('\n\n');
    const requestId = lines.flatMap(({ meta }) => meta?.requestId ?? []);
    const review = steers[0]?.review;
    send(conversationId, lines.map(({ content }) => content).join('\n\n'), {
      replaces: lines.map(({ id }) => id),
      ...(modelContext && { modelContext }),
      ...(requestId.length > 0 && { requestId }),
      ...(review && { review }),
    });
  }

  /** Those that still stand. */
  #linesOf(steers: readonly SteerText[]): readonly Utterance[] {
    return steers.flatMap(({ transcriptRef, lineId }) => {
      const newest = this.#needs.transcripts.getNewest(transcriptRef);
      return newest.findLast(({ id }) => id === lineId) ?? [];
    });
  }

  #tellWaiting(conversationId: string): void {
    const messageIds = this.waitingLines(conversationId);
    const news = messageIds.join();
    if (news === (this.#told.get(conversationId) ?? '')) return;
    if (news) this.#told.set(conversationId, news);
    else this.#told.delete(conversationId);
    broadcast('CONVERSATION_WAITING', { conversationId, messageIds });
  }
}

const refused = (reason: string): SteerAnswer => ({ accepted: false, reason });

/** Those of the texts of which the whole one consists, each on lines of its own and counted once. */
function partsOf<Part>(whole: string, parts: readonly Part[], textOf: (part: Part) => string): readonly Part[] {
  let rest = `\n${whole}\n`;
  return parts.filter((part) => {
    const lines = `\n${textOf(part)}\n`;
    const isPart = rest.includes(lines);
    if (isPart) rest = rest.replace(lines, () => '\n');
    return isPart;
  });
}
