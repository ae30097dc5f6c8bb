// The model's side of a turn: gets one reply after the other, keeps the history within the model's window, and counts
// what it used.

import { rejectedNoticeKind } from '../../src/base/billing/channelReply.ts';
import { list, number, record, text } from '../../src/base/loose.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { CODES, type CompleteFrame, type Usage } from '../contract.ts';
import { historyFor, makeRoom, SUMMARY_INSTRUCTIONS, tokensIn } from '../memory/history.ts';
import { type Endpoint, endpointFor } from '../model/endpoint.ts';
import { ModelError } from '../model/failure.ts';
import type { ModelRequest, Reply } from '../model/message.ts';
import type { Tool } from '../tools/tool.ts';
import { toolsFor } from '../tools/toolbox.ts';
import { patientReply } from './patience.ts';
import { instructionsFor } from './prompt.ts';
import type { RunningTurn } from './runningTurn.ts';

const DEFAULT_THRESHOLD = 0.8;
/** For a model whose usual limit is shorter than its thoughts. */
const ROOM_FOR_THOUGHTS = 32_000;
const LEFT_OUT = '[Older messages were left out: they no longer fit.]';
const TOOLS_UNSUPPORTED_TEXT = i18nKey(
  '当前模型不支持工具调用，本轮已改为无工具作答：定时任务、读写文件、联网等需要工具的操作都不会真正执行。请在顶部切换到支持工具调用的模型。',
);
const toolRefusal =
  /(tools?|functions?)\b.{0,40}(not support|unsupported)|(not support|unsupported).{0,40}\b(tools?|functions?)/i;

export class Speaker {
  readonly #turn: RunningTurn;
  readonly #endpoint: Endpoint;
  readonly #threshold: number;
  readonly #counts = { input_tokens: 0, output_tokens: 0, cache_read_tokens: 0, cache_write_tokens: 0, model_calls: 0 };
  #usedTokens = 0;
  /** Answers that the person has added something to. */
  #answered = '';
  #said = '';
  #tools: readonly Tool[];
  #maxTokens: number | undefined;

  /** Throws when no model is set up. */
  constructor(turn: RunningTurn) {
    const { employee, home, frame } = turn;
    this.#turn = turn;
    const endpoint = endpointFor(employee.model, home);
    if (!endpoint) throw new ModelError({ kind: 'model_not_found', message: i18nKey('还没有设置可用的模型') });
    this.#endpoint = endpoint;
    this.#threshold = number(record(home.config.compression).threshold) || DEFAULT_THRESHOLD;
    this.#tools = toolsFor(frame, employee.toolsets, list(record(home.config.agent).disabled_toolsets));
    this.#maxTokens = frame.max_output_tokens;
  }

  get tools(): readonly Tool[] {
    return this.#tools;
  }

  /** The latest reply, as far as it has come, behind the answers to which it adds. */
  get said(): string {
    return this.#answered + this.#said;
  }

  /** The next reply adds to this one. */
  sayMore(): void {
    const { id: turn_id, desk } = this.#turn;
    const text = '\n\n';
    this.#answered = this.said + text;
    this.#said = '';
    desk.emit({ type: 'token', turn_id, text });
  }

  get usage(): CompleteFrame['usage'] {
    const { contextTokens } = this.#endpoint;
    const context = {
      used_tokens: this.#usedTokens,
      window_tokens: contextTokens,
      compact_threshold_tokens: Math.round(contextTokens * this.#threshold),
    };
    return { ...this.#counts, ...(this.#usedTokens > 0 && { context }) };
  }

  /** The reply is in the history when this returns; so is what had been said when it throws. */
  async reply(): Promise<Reply> {
    const { session } = this.#turn.employee;
    this.#said = '';
    try {
      const reply = await this.#fittingReply();
      const { content, calls, thoughts } = reply;
      if (calls.length > 0) this.#answered = '';
      // Providers refuse a history with an empty reply.
      if (calls.length > 0 || content.trim()) {
        session.add({ role: 'assistant', content, ...(calls.length > 0 && { calls }), ...(thoughts && { thoughts }) });
      }
      return reply;
    } catch (error) {
      if (this.#said) session.add({ role: 'assistant', content: this.#said, isCutOff: true });
      throw error;
    }
  }

  /** A provider may know better than we do how long a history may be, and what its model can do. */
  async #fittingReply(): Promise<Reply> {
    for (let isRefused = false; ; ) {
      await this.#makeRoom(isRefused);
      try {
        return await this.#ask();
      } catch (error) {
        if (!(error instanceof ModelError) || this.#said) throw error;
        const { kind, message } = error.failure;
        if (kind === 'context_limit' && !isRefused) {
          isRefused = true;
        } else if (!this.#maxTokens && rejectedNoticeKind(message) === 'rejected-thinking') {
          this.#maxTokens = ROOM_FOR_THOUGHTS;
        } else if (this.#tools.length > 0 && kind !== 'context_limit' && toolRefusal.test(message)) {
          this.#tools = [];
          const warning = { code: CODES.toolsUnsupported, message: TOOLS_UNSUPPORTED_TEXT };
          this.#turn.desk.emit({ type: 'warning', turn_id: this.#turn.id, ...warning });
        } else {
          throw error;
        }
      }
    }
  }

  async #ask(): Promise<Reply> {
    const { id: turn_id, desk, employee } = this.#turn;
    const { emit } = desk;
    const request = { ...this.#frameOfRequest(), messages: historyFor(employee.session) };
    const reply = await patientReply(this.#endpoint, request, desk, turn_id, {
      onText: (said) => {
        this.#said += said;
        emit({ type: 'token', turn_id, text: said });
      },
      onReasoning: (thought) => emit({ type: 'reasoning', turn_id, text: thought }),
    });
    this.#count(reply.usage);
    this.#usedTokens = reply.usage.input_tokens + (reply.usage.cache_write_tokens ?? 0) + reply.usage.output_tokens;
    return reply;
  }

  /** All of a request but the history. */
  #frameOfRequest(): Omit<ModelRequest, 'messages'> {
    return {
      system: instructionsFor(this.#turn, this.#tools),
      tools: this.#tools.map(({ name, description, parameters }) => ({ name, description, parameters })),
      effort: this.#turn.frame.reasoning_effort,
      maxTokens: this.#maxTokens,
    };
  }

  async #makeRoom(isRefused: boolean): Promise<void> {
    const { id, desk, employee } = this.#turn;
    const window = {
      tokens: this.#endpoint.contextTokens,
      overhead: tokensIn(JSON.stringify(this.#frameOfRequest())),
      threshold: this.#threshold,
    };
    const compaction = await makeRoom(employee.session, window, isRefused, (older) => this.#summarise(older));
    if (compaction) desk.emit({ type: 'contextCompacted', turn_id: id, ...compaction });
  }

  async #summarise(conversation: string): Promise<string> {
    const { id, home, desk } = this.#turn;
    const { provider, model } = record(record(home.config.auxiliary).compression);
    const wanted = { provider: provider === 'main' ? '' : text(provider), model: text(model) };
    const endpoint = (wanted.model && endpointFor(wanted, home)) || this.#endpoint;
    const request = { system: SUMMARY_INSTRUCTIONS, messages: [{ role: 'user', content: conversation } as const] };
    try {
      const reply = await patientReply(endpoint, request, desk, id, { onText() {} });
      this.#count(reply.usage);
      return reply.content;
    } catch (error) {
      if (error instanceof ModelError && error.failure.kind === 'context_limit') return LEFT_OUT;
      throw error;
    }
  }

  #count({ input_tokens, output_tokens, cache_read_tokens = 0, cache_write_tokens = 0 }: Usage): void {
    this.#counts.input_tokens += input_tokens;
    this.#counts.output_tokens += output_tokens;
    this.#counts.cache_read_tokens += cache_read_tokens;
    this.#counts.cache_write_tokens += cache_write_tokens;
    this.#counts.model_calls += 1;
  }
}
