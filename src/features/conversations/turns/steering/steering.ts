// What the user writes while a turn runs. The text is offered to the turn; what the turn doesn't take goes out as the next
// message once the conversation is idle. Each text stands in the transcript from the moment it is accepted, and once.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import { clipMiddle } from '../../../../base/texts/clip.ts';
import { t } from '../../../../base/texts/translate.ts';
import { MAX_STEER_CHARS } from '../../../../core/engines/protocol/frames.ts';
import { normalizeSteerText } from '../../../../core/engines/protocol/warnings.ts';
import type { RuntimeEvent } from '../../../../core/engines/sessionEvents.ts';
import { transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { Utterance, UtteranceMeta } from '../../transcripts/utterance.ts';
import type { SendOptions, SteerAnswer } from '../orchestrator.ts';
import type { RunningTurn, RunningTurns, TurnState } from '../runningTurns.ts';
import type { StreamPushes } from '../windows/streamPushes.ts';
import { MAX_STEER_QUEUE, SteerQueue, type SteerText } from './steerQueue.ts';
import { SteerReceipts } from './steerReceipts.ts';

export const STEER_REQUEUED_WARNING_CODE = 'steer_requeued';
const STEER_FLUSH_POLL_MS = 250;
/** A little longer than any turn. */
const STEER_FLUSH_MAX_WAIT_MS = 35 * 60_000;
const PREVIEW_CHARS = 40;

export interface SteerOptions {
  readonly signal?: AbortSignal;
  /** Facts for the user's line. A text with context for the model waits for a turn of its own. */
  readonly meta?: Pick<UtteranceMeta, 'requestId' | 'modelContext'>;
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
    options: Pick<SendOptions, 'replaces' | 'modelContext' | 'requestId'>,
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
  readonly #takenOver = new Map<string, readonly string[]>();

  constructor(needs: SteeringNeeds) {
    this.#needs = needs;
  }

  /** In an idle conversation the text is sent at once. */
  async steer(conversationId: string, given: string, { signal, meta }: SteerOptions = {}): Promise<SteerAnswer> {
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
    const obstacle = await this.#handIn(conversationId, text, meta?.modelContext ? undefined : turn);
    if (obstacle) return refused(obstacle);
    transcripts.appendUtterance(turn?.transcriptRef ?? transcriptRefOf(conversation), {
      speakerId: 'user',
      speakerName: t('我'),
      content: text,
      kind: 'interjection',
      meta: { ...meta, steer: true },
    });
    await conversations.appendMessage(conversationId, text, false);
    this.scheduleSteerFlush(conversationId);
    return { accepted: true };
  }

  /** What the agent says about texts that a turn was given. */
  hearReceipt(conversationId: string, event: RuntimeEvent): void {
    if (event.kind === 'steer-applied') this.#receipts.confirmSteerApplied(conversationId, event.text);
    if (event.kind !== 'steer-not-applied') return;
    const missed = this.#receipts.rejectSteer(conversationId, event.text);
    if (missed) this.#requeueSteers(conversationId, [missed]);
  }

  /** The agent starts a turn of its own for texts that came too late for the last one: they must not go out again. */
  onKernelRequeuedSteer(conversationId: string, text: string): void {
    const taken = normalizeSteerText(text);
    const known = [...this.#receipts.offeredSteers(conversationId), ...this.#queue.queuedSteers(conversationId)];
    const parts = partsOf(taken, known, (steer) => steer.text);
    for (const steer of parts) {
      if (this.#receipts.takeOver(conversationId, steer)) this.#warnOfDelay(conversationId, steer);
      else this.#queue.removeQueuedSteer(conversationId, steer.text);
    }
    this.#takenOver.set(conversationId, [...(this.#takenOver.get(conversationId) ?? []), taken]);
    this.#needs.log.info('conversation', '[steer] runtime took over unread steer as a follow-up turn', {
      conversationId,
      count: parts.length,
    });
  }

  /** The text that the agent's own turn answers, each once. */
  takeFollowUpText(conversationId: string): string | undefined {
    const [oldest, ...later] = this.#takenOver.get(conversationId) ?? [];
    if (later.length > 0) this.#takenOver.set(conversationId, later);
    else this.#takenOver.delete(conversationId);
    return oldest;
  }

  /** At the end of a turn: what it was given and did not take goes out as the next message. */
  endTurn(conversationId: string, state: TurnState): void {
    this.#requeueSteers(conversationId, this.#receipts.takeUnconfirmedSteers(conversationId, state));
    this.scheduleSteerFlush(conversationId);
  }

  /** After a stop nothing goes out any more; the texts stay in the transcript. */
  drop(conversationId: string): void {
    const { log } = this.#needs;
    const count = this.#receipts.dropSteerAcks(conversationId);
    const { length } = this.#queue.drainSteerQueue(conversationId);
    this.#takenOver.delete(conversationId);
    if (count > 0) log.info('conversation', '[stop] 丢弃待并入的补充输入', { conversationId, count });
    if (length > 0) log.info('conversation', '[stop] 丢弃排队中的补充输入', { conversationId, length });
  }

  /** The conversations in which texts wait to go out. */
  get waiting(): readonly string[] {
    return [...this.#flushing.keys()];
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

  /** The lines under which the parts of the text were written. */
  steerLines(transcriptRef: string, text: string): readonly Utterance[] {
    const lines = this.#needs.transcripts.getNewest(transcriptRef).filter(({ meta }) => meta?.steer);
    return partsOf(text, lines.reverse(), ({ content }) => content).toReversed();
  }

  /** Why nobody took the text. */
  async #handIn(conversationId: string, text: string, turn: RunningTurn | undefined): Promise<string | undefined> {
    if (!turn?.session || turn.state.flushed || this.#receipts.isFull(conversationId)) {
      const isQueued = this.#queue.enqueueSteer(conversationId, text);
      return isQueued ? undefined : t('等待发送的补充已有 {max} 条，请等这一轮结束后再发', { max: MAX_STEER_QUEUE });
    }
    const ack = this.#receipts.beginSteerAck(conversationId, text, turn.state);
    const verdict = ack.settle(await turn.session.steer(text).catch(() => 'failed' as const));
    if (verdict === 'retry') this.#queue.enqueueSteer(conversationId, text, { seq: ack.seq, force: true });
    return verdict === 'dropped' ? t('已停止，补充内容没有送出') : undefined;
  }

  #requeueSteers(conversationId: string, steers: readonly SteerText[]): void {
    for (const steer of steers) {
      this.#queue.enqueueSteer(conversationId, steer.text, { seq: steer.seq, force: true });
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
    const deadline = Date.now() + STEER_FLUSH_MAX_WAIT_MS;
    await wait(0);
    while (this.#needs.turns.isBusy(conversationId)) {
      if (Date.now() > deadline) {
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
    const conversation = await this.#needs.conversations.get(conversationId);
    const text = this.#queue.drainSteerQueue(conversationId);
    if (!conversation || !text) return;
    const lines = this.steerLines(transcriptRefOf(conversation), text);
    const modelContext = lines.flatMap(({ meta }) => meta?.modelContext ?? []).join('\n\n');
    const requestId = lines.flatMap(({ meta }) => meta?.requestId ?? []);
    this.#needs.send(conversationId, text, {
      replaces: lines.map(({ id }) => id),
      ...(modelContext && { modelContext }),
      ...(requestId.length > 0 && { requestId }),
    });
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
