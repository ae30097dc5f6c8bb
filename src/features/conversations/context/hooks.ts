// Lets the local commands that people attached to a conversation take part in it: when it starts, when a message is sent
// and when a turn ends. A failing command never stops a message, and what a turn's end asks for never asks for more.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';

const MAX_CONTEXT_CHARS = 12_000;
const MAX_STARTED = 1000;
const MAX_HOOK_PROMPT_CHARS = 32_000;
const MAX_LAST_REPLY_CHARS = 8000;
const MAX_CONTINUE_CHARS = 8000;
const MAX_REASON_CHARS = 2000;

export interface HookedTurn {
  readonly conversationId: string;
  readonly sessionId?: string;
  readonly workingDirectory?: string;
}

export interface HookVerdict {
  readonly blocked: boolean;
  readonly reason: string;
}

export interface PromptVerdict extends HookVerdict {
  readonly additionalContext: string;
}

export interface EndedTurn extends HookedTurn {
  readonly completed: boolean;
  readonly lastReply: string;
}

/** Moments at which nobody waits for the commands. */
export type NoticedEvent = 'interrupt' | 'pre-compact' | 'post-compact' | 'session-end';

/** What runs the commands. It answers nothing when none is attached or allowed at that moment. */
export interface ConversationHooksAdapter {
  start(turn: HookedTurn): Promise<Partial<PromptVerdict> | undefined>;
  promptSubmit(turn: HookedTurn & { readonly prompt: string }): Promise<Partial<PromptVerdict> | undefined>;
  /** `stopHookActive`: the turn was itself one that a command had asked for. */
  turnEnd(
    turn: EndedTurn & { readonly stopHookActive: boolean },
  ): Promise<{ readonly continueWith?: string } | undefined>;
  notify(event: NoticedEvent, turn: HookedTurn): Promise<void>;
}

export class PromptHookBlockedError extends CodedError {
  constructor(reason = '') {
    const message = reason
      ? t('提交前钩子阻止了这条消息：{reason}', { reason })
      : t('提交前钩子阻止了这条消息，请检查钩子的配置');
    super('PROMPT_HOOK_BLOCKED', message);
  }
}

export class SessionHookBlockedError extends CodedError {
  constructor(reason = '') {
    const message = reason
      ? t('会话开始钩子阻止了本轮：{reason}', { reason })
      : t('会话开始钩子阻止了本轮，请检查钩子的配置');
    super('SESSION_HOOK_BLOCKED', message);
  }
}

const FREE: PromptVerdict = { blocked: false, reason: '', additionalContext: '' };

export class ConversationHooks {
  readonly #log: Log;
  #adapter: ConversationHooksAdapter | undefined;
  /** What the start commands of each conversation added. */
  readonly #started = new BoundedMap<string, string>(MAX_STARTED);
  readonly #starting = new Map<string, Promise<HookVerdict>>();
  /** Conversations whose running turn was asked for at the end of another one. */
  readonly #continuing = new BoundedMap<string, true>(MAX_STARTED);

  constructor(log: Log) {
    this.#log = log;
  }

  /** Gives the function that takes the adapter away again. */
  install(adapter: ConversationHooksAdapter): () => void {
    this.#adapter = adapter;
    return () => {
      if (this.#adapter === adapter) this.#adapter = undefined;
    };
  }

  /** To be awaited before a turn. The commands run once for each conversation, and again after they blocked a turn. */
  async ensureSessionStarted(turn: HookedTurn): Promise<HookVerdict> {
    const { conversationId } = turn;
    if (this.#started.has(conversationId)) return FREE;
    const underWay = this.#starting.get(conversationId);
    if (underWay) return underWay;
    const start = this.#start(turn).finally(() => this.#starting.delete(conversationId));
    this.#starting.set(conversationId, start);
    return start;
  }

  async #start(turn: HookedTurn): Promise<HookVerdict> {
    const answer = await this.#ask((adapter) => adapter.start(turn), {});
    if (!answer) return FREE;
    const { blocked, reason = '', additionalContext = '' } = answer;
    if (blocked) return { blocked, reason: reason.slice(0, MAX_REASON_CHARS) };
    this.#started.set(turn.conversationId, additionalContext.slice(0, MAX_CONTEXT_CHARS));
    return FREE;
  }

  /** What the start commands have to say in every turn of the conversation. */
  sessionStartContext(conversationId: string): string {
    return this.#started.get(conversationId) ?? '';
  }

  async runPromptSubmitHook(turn: HookedTurn & { readonly prompt: string }): Promise<PromptVerdict> {
    const prompt = turn.prompt.slice(0, MAX_HOOK_PROMPT_CHARS);
    const answer = await this.#ask((adapter) => adapter.promptSubmit({ ...turn, prompt }));
    const { blocked, reason = '', additionalContext = '' } = answer ?? {};
    return blocked
      ? { blocked, reason: reason.slice(0, MAX_REASON_CHARS), additionalContext: '' }
      : { ...FREE, additionalContext: additionalContext.slice(0, MAX_CONTEXT_CHARS) };
  }

  /** The text with which the conversation goes on by itself, if any. */
  async runTurnEndHook(turn: EndedTurn): Promise<string | undefined> {
    const { conversationId, completed } = turn;
    const stopHookActive = this.#continuing.delete(conversationId);
    const lastReply = turn.lastReply.slice(-MAX_LAST_REPLY_CHARS);
    const answer = await this.#ask((adapter) => adapter.turnEnd({ ...turn, lastReply, stopHookActive }));
    const continuation = answer?.continueWith?.trim().slice(0, MAX_CONTINUE_CHARS);
    if (!continuation || stopHookActive || !completed) return undefined;
    this.#continuing.set(conversationId, true);
    return continuation;
  }

  /** For a continuation that wasn't sent after all. */
  cancelTurnEndContinuation(conversationId: string): void {
    this.#continuing.delete(conversationId);
  }

  notifyConversationHook(event: NoticedEvent, turn: HookedTurn): void {
    void this.#ask((adapter) => adapter.notify(event, turn));
  }

  /** For a conversation that is gone. */
  endConversationSession(turn: HookedTurn): void {
    this.cancelTurnEndContinuation(turn.conversationId);
    if (this.#started.delete(turn.conversationId)) this.notifyConversationHook('session-end', turn);
  }

  /** Nothing without an adapter. */
  async #ask<Answer>(
    question: (adapter: ConversationHooksAdapter) => Promise<Answer>,
    afterFailure?: Answer,
  ): Promise<Answer | undefined> {
    try {
      return this.#adapter && (await question(this.#adapter));
    } catch (error) {
      this.#log.warn('conversations', `A hook failed: ${messageOf(error)}`);
      return afterFailure;
    }
  }
}
