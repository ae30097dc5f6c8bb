// A turn on its way through a worker of the runtime service. When the connection breaks, its stream is taken up behind the
// last frame; when the service itself is gone, a new agent goes on with the turn. Either way no frame is missed and none
// comes twice. Whatever happens, it ends in a last frame, unless it is given up.

import { setTimeout as wait } from 'node:timers/promises';
import { SERVICE_PATHS, type TurnSoFar } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord, numeric, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { type SseMessage, streamSse } from '../../runtime/eventStream.ts';
import { YelvoApiError } from '../../runtime/serviceError.ts';
import type { AgentListener } from '../agentLink.ts';
import { CODES, type Frame, frameStreamSeq } from '../protocol/frames.ts';
import { agentSupports } from './features.ts';
import { ForeignFrames } from './foreignFrames.ts';
import { cancelRemoteTurn, openRemoteTurnResume, type RemoteTurn, type ServiceAccess } from './remoteTurn.ts';

/** In a row, without a single new frame between them. */
const MAX_STREAM_RESUMES = 5;
const PAUSES_MS = [0, 100, 300, 1000, 2000];
/** The service sends signs of life all the time. */
const STREAM_SILENCE_CAP_MS = 90_000;
const KEEPALIVE_EVERY_PHASE_CAPS = ['stream_keepalive'];
/** The service runs, but knows neither us nor the turn: it is another one than before. */
const strangerStatuses = [401, 404];

export interface TurnCarrier extends AgentListener {
  readonly sessionId: string;
  readonly service: ServiceAccess;
  /** Whether the agent that began the turn is still there, as far as is known. */
  readonly isThere: () => boolean;
  /** The service doesn't know it any more. */
  readonly noteGone: () => void;
  /** Gets the session a new agent, as soon as the service can give one. */
  readonly renewAgent: () => Promise<void>;
  readonly log: Log;
}

export class CarriedTurn {
  readonly #carrier: TurnCarrier;
  readonly #frame: Frame;
  readonly #givenUp = new AbortController();
  readonly #soFar = { text: '', calls: [] as string[], results: [] as string[], steers: [] as string[] };
  readonly #foreign: ForeignFrames;
  readonly #cursor = { seq: -1 };
  /** To people, and nobody has answered yet. */
  readonly #questions = new Set<string>();
  #remote: RemoteTurn = {};
  /** Frames so far. */
  #heard = 0;
  #hasSpoken = false;
  /** The user's turn is over, and the agent goes on by itself. */
  #isAnswered = false;
  #isStopped = false;

  constructor(carrier: TurnCarrier, frame: Frame) {
    this.#carrier = carrier;
    // A turn with a name can be sent again: the agent knows it.
    this.#frame = { turn_id: crypto.randomUUID(), ...frame };
    this.#foreign = new ForeignFrames(carrier.sessionId);
  }

  async run(): Promise<void> {
    for (let failures = 0; ; ) {
      const heard = this.#heard;
      try {
        await this.#read(failures === 0 ? this.#begin() : await this.#goOn(failures));
        break;
      } catch (error) {
        if (this.#givenUp.signal.aborted) break;
        if (isFromStranger(error)) this.#carrier.noteGone();
        failures = this.#heard > heard ? 1 : failures + 1;
        if (mayPass(error) && failures <= MAX_STREAM_RESUMES) continue;
        this.#fail(error);
        break;
      }
    }
    this.#foreign.log(this.#carrier.log);
  }

  /** The agent ends the turn by itself, if there is one. */
  cancel(): void {
    this.#isStopped = true;
    if (!this.#carrier.isThere()) this.#endStopped();
    // Before that the request could overtake the turn.
    else if (this.#heard > 0) this.#stopRemote();
  }

  #endStopped(): void {
    this.giveUp();
    this.#carrier.onFrame({ type: 'complete', completed: false, partial: true, exit_reason: 'interrupted' });
  }

  #stopRemote(): void {
    const { service, sessionId, log } = this.#carrier;
    void cancelRemoteTurn({ ...service, log }, sessionId, this.#remote);
  }

  answered(requestId: string): void {
    this.#questions.delete(requestId);
  }

  /** Nothing more is heard of it. */
  giveUp(): void {
    this.#givenUp.abort();
  }

  #begin(soFar?: TurnSoFar): AsyncIterable<SseMessage> {
    const { service } = this.#carrier;
    this.#cursor.seq = -1;
    const remote: RemoteTurn = { turnId: text(this.#frame.turn_id) };
    this.#remote = remote;
    return this.#watched((signal, onActivity) =>
      streamSse(SERVICE_PATHS.conversation, {
        ...service,
        baseUrl: service.getBaseUrl(),
        body: { ...this.#frame, ...(soFar && { so_far: soFar }) },
        isConverted: true,
        signal,
        onActivity,
        onHandshake: ({ streamRunId }) => {
          if (streamRunId) remote.runId = streamRunId;
        },
      }),
    );
  }

  async #goOn(failures: number): Promise<AsyncIterable<SseMessage>> {
    const { isThere, onFrame, renewAgent, service, sessionId } = this.#carrier;
    await wait(PAUSES_MS[failures - 1], undefined, { signal: this.#givenUp.signal });
    if (isThere()) {
      const session = { sessionId, agentSessionId: sessionId, service };
      return this.#watched((signal, onActivity) =>
        openRemoteTurnResume({ ...session, onActivity }, this.#remote, signal, this.#cursor),
      );
    }
    if (this.#isAnswered) throw new Error('The agent is gone');
    // The wish to stop may have been lost with the agent.
    if (this.#isStopped) this.#endStopped();
    this.#givenUp.signal.throwIfAborted();
    // The next agent asks anew.
    for (const request_id of this.#questions) {
      onFrame({ type: 'warning', code: CODES.approvalTimeout, message: 'The agent is gone', request_id });
    }
    this.#questions.clear();
    await renewAgent();
    this.#givenUp.signal.throwIfAborted();
    return this.#begin(this.#soFar);
  }

  /** A stream that gives no sign of life counts as broken. */
  async *#watched(
    open: (signal: AbortSignal, onActivity: () => void) => AsyncIterable<SseMessage>,
  ): AsyncGenerator<SseMessage> {
    const silence = new AbortController();
    const timer = setTimeout(() => {
      if (!agentSupports(...KEEPALIVE_EVERY_PHASE_CAPS)) return;
      const { log, sessionId } = this.#carrier;
      log.warn('worker-session', '[worker-path] 流长时间没有任何字节（含 keepalive），重新接上', { sessionId });
      silence.abort(new YelvoApiError(0, 'The stream fell silent'));
    }, STREAM_SILENCE_CAP_MS);
    try {
      yield* open(AbortSignal.any([this.#givenUp.signal, silence.signal]), () => timer.refresh());
    } finally {
      clearTimeout(timer);
    }
  }

  /** Ends with the turn; a stream that ends before it has broken. */
  async #read(messages: AsyncIterable<SseMessage>): Promise<void> {
    for await (const { data } of messages) {
      if (this.#givenUp.signal.aborted) return;
      if (isRecord(data) && typeof data.type === 'string' && this.#take(data as Frame)) {
        this.#remote.ended = true;
        return;
      }
    }
    throw new YelvoApiError(0, 'The stream ended before the turn');
  }

  /** True when nothing will follow. */
  #take(frame: Frame): boolean {
    const { onExit, onFrame } = this.#carrier;
    if (frame.type === 'streamGap') throw new Error('stream gap');
    const seq = frameStreamSeq(frame) ?? this.#cursor.seq + 1;
    if (seq <= this.#cursor.seq) return false;
    this.#cursor.seq = seq;
    this.#heard += 1;
    if (this.#heard === 1 && this.#isStopped) this.#stopRemote();
    if (frame.type === 'agentExit') {
      onExit({ code: numeric(frame.code) ?? null, signal: null }, text(frame.error_output));
      return true;
    }
    if (this.#foreign.has(frame)) return false;
    this.#note(frame);
    const isComplete = frame.type === 'complete';
    const isIdle = frame.type === 'stateChange' && frame.state === 'idle';
    const isLast = (isComplete && !frame.more) || frame.type === 'error' || (this.#isAnswered && isIdle);
    this.#isAnswered ||= isComplete;
    onFrame(frame);
    return isLast;
  }

  /** What another agent would have to know to go on. */
  #note({ type, text: said, tool_use_id, request_id }: Frame): void {
    if (type === 'permissionRequest') this.#questions.add(text(request_id));
    if (type === 'token') this.#soFar.text += text(said);
    if (type === 'toolUse') {
      this.#soFar.calls.push(text(tool_use_id));
      this.#soFar.text = '';
    }
    if (type === 'toolResult') this.#soFar.results.push(text(tool_use_id));
    if (type === 'steerApplied') this.#soFar.steers.push(text(said));
    this.#hasSpoken ||= type === 'token' || type === 'toolUse';
  }

  /** What was said until then stays, and people may let the agent go on. */
  #fail(error: unknown): void {
    const { log, noteGone, onFrame, onStreamLost, sessionId } = this.#carrier;
    log.warn('worker-session', '[worker-path] 回合流中断，无法接上', { sessionId, message: messageOf(error) });
    this.#stopRemote();
    // The next turn doesn't wait for whatever this one still does.
    noteGone();
    if (this.#isAnswered) onStreamLost('stream_end');
    else if (this.#hasSpoken) {
      onFrame({ type: 'complete', completed: false, partial: true, exit_reason: 'stream_end' });
    } else {
      const message = isTransportError(error) ? t('运行时正在应用新配置，本轮回复已中断，请重试') : messageOf(error);
      onFrame({ type: 'error', code: 'stream_broken', message, recoverable: true });
    }
  }
}

const isTransportError = (error: unknown) => error instanceof YelvoApiError && error.status === 0;

const isFromStranger = (error: unknown): boolean =>
  error instanceof YelvoApiError && strangerStatuses.includes(error.status);

const mayPass = (error: unknown) => isTransportError(error) || isFromStranger(error);
