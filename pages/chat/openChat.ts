// The conversation that stands open: its lines as far as they have been read, the reply that is being written, and what
// the user is about to say. What was typed is never lost: whatever could not be sent comes back into the box.

import { type InjectionKey, inject, provide, shallowRef, watch } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import { quorvane, type RuntimeEvent, type Utterance } from '../bridge.ts';
import { sentenceOf, succeeds, tell } from '../notices.ts';
import { LiveReply } from './liveReply.ts';

export class OpenChat {
  readonly id: string;
  /** What stands in the box. It survives a reload of the page. */
  readonly draft = shallowRef('');
  readonly utterances = shallowRef<readonly Utterance[]>([]);
  /** There are earlier lines. */
  readonly hasMore = shallowRef(false);
  readonly isRead = shallowRef(false);
  /** A turn runs: what is sent now adds to it. */
  readonly isBusy = shallowRef(false);
  readonly live = shallowRef<LiveReply>();
  /** Sent, but not in the transcript yet. */
  readonly sent = shallowRef<readonly string[]>([]);
  /** Why the reply takes longer at the moment. */
  readonly waiting = shallowRef('');
  readonly #endings: readonly (() => void)[];
  #reading = Promise.resolve();
  #nextReading: Promise<void> | undefined;

  constructor(id: string) {
    this.id = id;
    const draftName = `draft:${id}`;
    this.draft.value = sessionStorage.getItem(draftName) ?? '';
    const here =
      <Payload extends { readonly conversationId: string }>(take: (payload: Payload) => void) =>
      (payload: Payload) => {
        if (payload.conversationId === id) take(payload);
      };
    const { conversation, conversationRuntime } = quorvane;
    this.#endings = [
      watch(this.draft, (text) => sessionStorage.setItem(draftName, text)),
      conversation.onStreamToken(here((token) => this.#reply().takeText(token))),
      conversation.onToolCalls(here((calls) => this.#reply().takeCalls(calls))),
      conversation.onTyping(
        here(({ typing }) => {
          this.isBusy.value = typing;
        }),
      ),
      conversation.onWarning(
        here(({ code, message, unsentText }) => {
          if (unsentText) this.#takeBack(unsentText);
          // A failed message leaves a line in the transcript.
          if (code !== 'SEND_FAILED') tell(message);
        }),
      ),
      conversation.onUpdated((updated) => {
        if (updated.id === id && !('deleted' in updated)) void succeeds(this.read());
      }),
      conversationRuntime.onRuntimeEvent(here((event) => void this.#follow(event))),
    ];
  }

  close(): void {
    for (const end of this.#endings) end();
  }

  async open(): Promise<void> {
    await succeeds(this.read());
    if (this.isBusy.value) await succeeds(quorvane.conversation.resync(this.id));
  }

  /** Reads the newest lines. Whoever asks while that is under way shares the next reading. */
  read(): Promise<void> {
    this.#nextReading ??= this.#reading
      .catch(() => {}) // whoever asked for it has heard of it
      .then(() => {
        this.#nextReading = undefined;
        this.#reading = this.#readNewest();
        return this.#reading;
      });
    return this.#nextReading;
  }

  async readEarlier(): Promise<void> {
    const [first] = this.utterances.value;
    if (!first || !this.hasMore.value) return;
    this.hasMore.value = false; // so that nobody asks for them twice
    const { utterances, hasMore } = await quorvane.conversation.open(this.id, { beforeId: first.id }).catch((error) => {
      this.hasMore.value = true;
      throw error;
    });
    this.utterances.value = [...utterances, ...this.utterances.value];
    this.hasMore.value = hasMore;
  }

  async send(): Promise<void> {
    const content = this.draft.value.trim();
    if (content === '') return;
    this.draft.value = '';
    await this.say(content);
  }

  async say(content: string): Promise<void> {
    this.sent.value = [...this.sent.value, content];
    try {
      if (this.isBusy.value) await this.#steer(content);
      else await this.#sendMessage(content);
    } catch (error) {
      this.#takeBack(content);
      tell(sentenceOf(error));
    }
  }

  async stop(): Promise<void> {
    await succeeds(quorvane.control.cancel({ kind: 'conversation', conversationId: this.id }));
  }

  async delete({ id }: Utterance): Promise<void> {
    if (!(await succeeds(quorvane.conversation.deleteMessage(this.id, id)))) return;
    this.utterances.value = this.utterances.value.filter((utterance) => utterance.id !== id);
  }

  async wholeOutput(toolUseId: string): Promise<string> {
    const { toolOutput = '' } = await quorvane.conversation.open(this.id, { toolUseId });
    return toolOutput;
  }

  async #sendMessage(content: string): Promise<void> {
    this.isBusy.value = true;
    try {
      await quorvane.conversation.sendMessage({ id: this.id, content, requestId: crypto.randomUUID() });
    } catch (error) {
      this.isBusy.value = false;
      throw error;
    }
  }

  async #steer(text: string): Promise<void> {
    const { accepted, reason } = await quorvane.conversationRuntime.steer({ conversationId: this.id, text });
    if (!accepted) throw new Error(reason || t('这条补充没有送到，请稍后再试'));
    await this.read();
    // Its line may have other blanks than what was typed.
    this.sent.value = without(this.sent.value, text);
  }

  #takeBack(content: string): void {
    this.sent.value = without(this.sent.value, content);
    this.draft.value = [content, this.draft.value].filter((text) => text !== '').join('\n\n');
  }

  #reply(): LiveReply {
    this.waiting.value = '';
    this.live.value ??= new LiveReply();
    return this.live.value;
  }

  async #follow(event: RuntimeEvent): Promise<void> {
    if (event.kind === 'reasoning') this.#reply().takeReasoning(event.text);
    if (event.kind === 'turn-started') this.isBusy.value = true;
    if (event.kind === 'timeline-entry') await succeeds(this.read());
    if (event.kind === 'waiting-network') this.waiting.value = t('网络断开了，恢复后会继续回复');
    if (event.kind === 'network-restored') this.waiting.value = '';
    if (event.kind === 'retry-status') {
      const { attempt, maxAttempts, reasonKind, waitSeconds } = event;
      const values = { seconds: Math.ceil(waitSeconds), attempt, maxAttempts };
      this.waiting.value =
        reasonKind === 'rate_limit'
          ? t('模型服务限制了请求频率，{seconds} 秒后继续（第 {attempt} 次，共 {maxAttempts} 次）', values)
          : t('模型暂时没有回应，{seconds} 秒后重试（第 {attempt} 次，共 {maxAttempts} 次）', values);
    }
    if (event.kind === 'turn-finished') {
      const ended = this.live.value;
      this.isBusy.value = false;
      this.waiting.value = '';
      await succeeds(this.read());
      if (this.live.value === ended) this.live.value = undefined;
      // Another turn runs on.
      if (this.isBusy.value) await succeeds(quorvane.conversation.resync(this.id));
    }
  }

  async #readNewest(): Promise<void> {
    const { utterances: newest, hasMore, busy } = await quorvane.conversation.open(this.id);
    const before = this.utterances.value;
    const known = new Map(before.map((utterance) => [utterance.id, utterance]));
    const fresh = newest.filter(({ id }) => !known.has(id));
    const overlap = before.findIndex(({ id }) => id === newest[0]?.id);
    this.utterances.value = [
      ...before.slice(0, Math.max(overlap, 0)),
      // A line that stands never changes: the one that is drawn already stays.
      ...newest.map((utterance) => known.get(utterance.id) ?? utterance),
    ];
    if (overlap < 0) this.hasMore.value = hasMore;
    for (const { speakerId, content } of fresh) {
      if (speakerId === 'user') this.sent.value = without(this.sent.value, content.trim());
    }
    if (!this.isRead.value) this.isBusy.value = busy;
    // The reply stands in the transcript now.
    else if (fresh.some(({ kind }) => kind === 'node')) this.live.value = undefined;
    this.isRead.value = true;
  }
}

const chatKey: InjectionKey<OpenChat> = Symbol('chat');

/** For what stands inside the calling component. */
export const offerChat = (chat: OpenChat): void => provide(chatKey, chat);

export function theChat(): OpenChat {
  const chat = inject(chatKey);
  if (!chat) throw new Error('There is no open chat around this component');
  return chat;
}

/** The list without the first such text. */
function without(texts: readonly string[], text: string): readonly string[] {
  const position = texts.indexOf(text);
  return texts.filter((_, index) => index !== position);
}
