// The conversation that stands open: its lines as far as they have been read, the reply that is being written, and what
// the user is about to say. What was typed is never lost: whatever could not be sent comes back into the box.

import { computed, type InjectionKey, inject, provide, type ShallowRef, shallowReactive, shallowRef, watch } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { OpenForm } from '../../src/bridge/requests/conversations.ts';
import type { Attachment } from '../../src/bridge/vocabulary/attachments.ts';
import { quorvane, type RuntimeEvent, type Utterance } from '../bridge.ts';
import { language } from '../language.ts';
import { sentenceOf, succeeds, tell } from '../notices.ts';
import { ChatFiles, offerFiles } from './chatFiles.ts';
import { delayOf } from './delays.ts';
import { Draft } from './draft.ts';
import { LiveReply } from './liveReply.ts';
import { type Subtask, withSubtask } from './subtasks.ts';
import { ChatTranslations } from './translations.ts';

/** The same one each time, so that a line without any isn't drawn anew. */
const NO_WARNINGS: readonly string[] = [];

/** Of the transcript, or sent but not there yet, or else the reply that is under way. */
export interface ChatLine {
  readonly key: string;
  readonly utterance?: Utterance;
  readonly sent?: string;
  readonly live?: LiveReply | undefined;
  /** What the user has to know about this reply. */
  readonly warnings: readonly string[];
}

export class OpenChat {
  readonly id: string;
  readonly #draft: Draft;
  /** What stands in the box, and the files that go with it. */
  readonly draft: ShallowRef<string>;
  readonly files: ShallowRef<readonly Attachment[]>;
  readonly utterances = shallowRef<readonly Utterance[]>([]);
  readonly translations: ChatTranslations;
  readonly itsFiles: ChatFiles;
  /** There are earlier lines. */
  readonly hasMore = shallowRef(false);
  readonly isRead = shallowRef(false);
  /** A turn runs: what is sent now adds to it. */
  readonly isBusy = shallowRef(false);
  readonly live = shallowRef<LiveReply>();
  /** Who is at it; in a group that changes. */
  readonly speaker = shallowRef('');
  /** Of the reply that is under way or comes next: its line keeps it in the transcript, and with it what is drawn. */
  readonly #replyKey = shallowRef(crypto.randomUUID());
  readonly #keys = new Map<string, string>();
  /** By the reply's key. */
  readonly #warnings = shallowReactive(new Map<string, readonly string[]>());
  /** Sent, but not in the transcript yet. */
  readonly sent = shallowRef<readonly string[]>([]);
  /** Why the reply takes longer at the moment. */
  readonly delay = shallowRef('');
  /** Of the turn that runs. */
  readonly subtasks = shallowRef<readonly Subtask[]>([]);
  /** The user's lines that nobody has read yet. */
  readonly unread = shallowRef<readonly string[]>([]);
  /** They wait for somebody to fill them in. */
  readonly forms = shallowRef<readonly OpenForm[]>([]);
  /** The reply stands in the transcript; the turn may take a moment to end. */
  readonly #isAnswered = shallowRef(false);
  /** As they are drawn: the transcript's, and the reply that is under way. */
  readonly lines = computed<readonly ChatLine[]>(() => {
    const line = (key: string, rest: Omit<ChatLine, 'key' | 'warnings'>): ChatLine => ({
      key,
      warnings: this.#warnings.get(key) ?? NO_WARNINGS,
      ...rest,
    });
    const said = this.utterances.value.filter((utterance) => !showsItself(utterance));
    const isUnderWay = this.live.value !== undefined || (this.isBusy.value && !this.#isAnswered.value);
    return [
      ...said.map((utterance) => line(this.#keys.get(utterance.id) ?? utterance.id, { utterance })),
      ...this.sent.value.map((sent, position) => line(`sent-${position}`, { sent })),
      ...(isUnderWay ? [line(this.#replyKey.value, { live: this.live.value })] : []),
    ];
  });
  /** Chosen for the next message and all later ones; nothing when that stays as it was. */
  readonly connectorIds = shallowRef<readonly string[]>();
  readonly #endings: readonly (() => void)[];
  #reading = Promise.resolve();
  #nextReading: Promise<void> | undefined;

  constructor(id: string) {
    this.id = id;
    this.#draft = new Draft(id);
    this.draft = this.#draft.text;
    this.files = this.#draft.files;
    this.translations = new ChatTranslations(id, this.utterances);
    this.itsFiles = new ChatFiles(() => id);
    const here =
      <Payload extends { readonly conversationId: string }>(take: (payload: Payload) => void) =>
      (payload: Payload) => {
        if (payload.conversationId === id) take(payload);
      };
    const { conversation, conversationRuntime } = quorvane;
    this.#endings = [
      this.#draft.stop,
      this.translations.stop,
      conversation.onStreamToken(here((token) => this.#reply().takeText(token))),
      conversation.onToolCalls(here((calls) => this.#reply().takeCalls(calls))),
      conversation.onTyping(
        here(({ speakerName, typing }) => {
          if (typing) this.speaker.value = speakerName;
          if (typing && !this.isBusy.value) this.#isAnswered.value = false;
          this.isBusy.value = typing;
        }),
      ),
      conversation.onProgress(
        here(({ queued, queuePosition = 0 }) => {
          if (queued && queuePosition > 0)
            this.delay.value = t('模型服务正忙，前面还有 {n} 个请求', { n: queuePosition });
          else if (queued) this.delay.value = t('模型服务正忙，请求在排队，轮到时会马上回复');
        }),
      ),
      conversation.onWaiting(
        here(({ messageIds }) => {
          this.unread.value = messageIds;
        }),
      ),
      conversation.onWarning(
        here(({ code, message, unsentText }) => {
          if (unsentText) this.#takeBack(unsentText);
          // A failed message leaves a line in the transcript.
          if (code === 'SEND_FAILED') return;
          if (this.isBusy.value) this.#warn(message);
          else tell(message);
        }),
      ),
      conversation.onUpdated((updated) => {
        if (updated.id === id && !('deleted' in updated)) void succeeds(this.read());
      }),
      conversationRuntime.onRuntimeEvent(here((event) => void this.#follow(event))),
      watch(language, () => void succeeds(this.#readNotesAnew())),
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
    const content = this.#draft.take();
    if (content !== '') await this.say(content);
  }

  async say(content: string): Promise<void> {
    this.sent.value = [...this.sent.value, content];
    try {
      if (isCommand(content)) await this.#run(content);
      else if (this.isBusy.value) await this.#steer(content);
      else await this.#sendMessage(content);
    } catch (error) {
      this.#takeBack(content);
      tell(sentenceOf(error));
    }
  }

  /** What the user said last. */
  async sayAgain(): Promise<void> {
    const last = this.utterances.value.findLast(({ speakerId }) => speakerId === 'user');
    if (last) await this.say(last.content);
  }

  async stop(): Promise<void> {
    await succeeds(quorvane.control.cancel({ kind: 'conversation', conversationId: this.id }));
  }

  /** False when it stays. */
  async delete({ id }: Utterance): Promise<boolean> {
    const deleting = quorvane.conversation.deleteMessage(this.id, id);
    if (!(await succeeds(deleting)) || !(await deleting).ok) return false;
    this.utterances.value = this.utterances.value.filter((utterance) => utterance.id !== id);
    return true;
  }

  /** Nobody has read it yet, so it can still be worded anew. */
  async takeBack(utterance: Utterance): Promise<void> {
    if (await this.delete(utterance)) this.putBack(utterance.content);
  }

  /** Into the box. */
  putBack(content: string): void {
    this.#draft.putBack(content);
  }

  /** Nobody waits for it any more; why, as far as people have to know. */
  closeForm(requestId: string, why = ''): void {
    this.forms.value = this.forms.value.filter((form) => form.requestId !== requestId);
    if (why) tell(why);
  }

  attach(files: readonly Attachment[]): void {
    this.#draft.attach(files);
  }

  async #sendMessage(content: string): Promise<void> {
    this.isBusy.value = true;
    this.#isAnswered.value = false;
    try {
      const connectorIds = this.connectorIds.value;
      const requestId = crypto.randomUUID();
      const { usageAnswer } = await quorvane.conversation.sendMessage({
        id: this.id,
        content,
        requestId,
        usageAnswer: true,
        ...(connectorIds && { connectorIds }),
      });
      if (this.connectorIds.value === connectorIds) this.connectorIds.value = undefined;
      // Nobody else was asked.
      if (usageAnswer) this.isBusy.value = false;
    } catch (error) {
      this.isBusy.value = false;
      throw error;
    }
  }

  /** The user's own, in the chat's folder. */
  async #run(content: string): Promise<void> {
    const request = { conversationId: this.id, command: content.slice(1) };
    const { exitCode, message, output } = await quorvane.conversationRuntime.runCommand(request);
    if (exitCode === undefined && !output) throw new Error(message);
    await this.read();
    this.sent.value = without(this.sent.value, content);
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
    this.putBack(content);
  }

  #warn(message: string): void {
    const key = this.#replyKey.value;
    const known = this.#warnings.get(key) ?? [];
    if (!known.includes(message)) this.#warnings.set(key, [...known, message]);
  }

  #reply(): LiveReply {
    this.delay.value = '';
    this.#isAnswered.value = false;
    this.live.value ??= new LiveReply();
    return this.live.value;
  }

  async #follow(event: RuntimeEvent): Promise<void> {
    if (event.kind === 'reasoning') this.#reply().takeReasoning(event.text);
    if (event.kind === 'tool-output') this.live.value?.takeOutput(event.toolUseId, event.text);
    if (event.kind === 'subagent') this.subtasks.value = withSubtask(this.subtasks.value, event);
    if (event.kind === 'turn-started') {
      this.subtasks.value = [];
      this.isBusy.value = true;
      this.#isAnswered.value = false;
    }
    if (event.kind === 'elicitation-request') {
      const isSame = ({ requestId }: OpenForm) => requestId === event.requestId;
      const isKnown = this.forms.value.some(isSame);
      this.forms.value = isKnown
        ? this.forms.value.map((form) => (isSame(form) ? event : form))
        : [...this.forms.value, event];
    }
    if (event.kind === 'request-closed') this.closeForm(event.requestId);
    if (event.kind === 'timeline-entry') await succeeds(this.read());
    this.delay.value = event.kind === 'network-restored' ? '' : delayOf({ ...event }) || this.delay.value;
    if (event.kind === 'turn-finished') {
      const ended = this.live.value;
      this.isBusy.value = false;
      this.delay.value = '';
      this.subtasks.value = [];
      await succeeds(this.read());
      if (this.live.value === ended) this.live.value = undefined;
      // Another turn runs on.
      if (this.isBusy.value) await succeeds(quorvane.conversation.resync(this.id));
    }
  }

  /** What the system has noted comes in the language of the moment. */
  async #readNotesAnew(): Promise<void> {
    const before = this.utterances.value;
    if (!before.some(isNote)) return;
    const { utterances } = await quorvane.conversation.open(this.id, { limit: before.length });
    const notes = new Map(utterances.filter(isNote).map((note) => [note.id, note]));
    this.utterances.value = this.utterances.value.map((line) => notes.get(line.id) ?? line);
  }

  async #readNewest(): Promise<void> {
    const { utterances: newest, hasMore, busy, waiting, forms } = await quorvane.conversation.open(this.id);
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
    for (const { speakerId, content, meta } of fresh) {
      const said = speakerId === 'user' ? content : meta?.timeline?.data?.question;
      if (typeof said === 'string') this.sent.value = without(this.sent.value, said.trim());
    }
    this.unread.value = waiting;
    this.forms.value = forms;
    const reply = fresh.findLast(({ kind }) => kind === 'node');
    if (!this.isRead.value) this.isBusy.value = busy;
    else if (reply) this.#endReply(reply);
    this.isRead.value = true;
  }

  /** The reply stands in the transcript now. */
  #endReply({ id }: Utterance): void {
    if (this.isBusy.value || this.live.value) {
      this.#keys.set(id, this.#replyKey.value);
      this.#replyKey.value = crypto.randomUUID();
    }
    this.live.value = undefined;
    this.#isAnswered.value = true;
  }
}

const isNote = ({ meta }: Utterance) => meta?.i18nLines !== undefined;

/** A step that the rules allowed tells as much where it stands. */
const showsItself = ({ meta }: Utterance) =>
  meta?.timeline?.data?.approved === true && meta.timeline.data.decider === 'auto';

/** "!git status" is for the computer, not for the employee; "!!!" isn't. */
export const isCommand = (content: string): boolean => /^![^\s!]/.test(content);

const chatKey: InjectionKey<OpenChat> = Symbol('chat');

/** For what stands inside the calling component. */
export function offerChat(chat: OpenChat): void {
  provide(chatKey, chat);
  offerFiles(chat.itsFiles);
}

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
