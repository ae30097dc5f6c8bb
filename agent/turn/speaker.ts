// The model's side of a turn: gets one reply after the other, keeps the history within the model's window, and counts
// what it used.

import { list, number, record } from '../../src/base/loose.ts';
import { HOLDS_COMPANY_DATA } from '../../src/base/onPremises.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { CODES, type CompleteFrame, QUEUED_DETAIL, type Usage } from '../contract.ts';
import { knownDatabases } from '../data/access.ts';
import { mayReadConversation } from '../data/heldData.ts';
import { historyFor, makeRoom, tokensIn, totalOf, type Window } from '../memory/history.ts';
import { type Endpoint, endpointFor } from '../model/endpoint.ts';
import { ModelError } from '../model/failure.ts';
import { type Message, type ModelRequest, offeredName, type Reply } from '../model/message.ts';
import { quirksOf } from '../model/quirks.ts';
import { hasSkills } from '../skills/library.ts';
import type { AnyTool, Tool } from '../tools/tool.ts';
import { isOffered, mayOnlyRead, toolsFor } from '../tools/toolbox.ts';
import { Advisers } from './advice.ts';
import { patientReply } from './patience.ts';
import { instructionsFor } from './prompt.ts';
import { mayBeOlder, onlyLatest, withholdOlder, withholdTurn, withholdWork } from './refusedContent.ts';
import type { RunningTurn } from './runningTurn.ts';
import { Summariser } from './summariser.ts';

const DEFAULT_THRESHOLD = 0.8;
/** After each refusal the history shrinks by a third at least. */
const MAX_WINDOW_REFUSALS = 6;
const SHRINKING = 1.5;
/** Some servers count next to nothing. */
const LOWEST_DENSITY = 0.6;
const HELD_BACK = i18nKey('模型服务按它的内容规则拒绝了这条消息，之后的对话不会再带上它。可以换个说法，或者直接继续');
const PARTLY_HELD_BACK = i18nKey('模型服务按它的内容规则拒绝了对话里的一部分内容，AI 看不到这一部分，会接着往下做');
const TOOLS_UNSUPPORTED = i18nKey(
  '当前模型不支持工具调用，本轮已改为无工具作答：定时任务、读写文件、联网等需要工具的操作都不会真正执行。请到「设置 → AI 模型」换一个支持工具调用的模型。',
);
const toolRefusal =
  /(tools?|functions?)\b.{0,40}(not support|unsupported)|(not support|unsupported).{0,40}\b(tools?|functions?)/i;
const COUNTED = ['input_tokens', 'output_tokens', 'cache_read_tokens', 'cache_write_tokens'] as const;
const NOTHING = { input_tokens: 0, output_tokens: 0, cache_read_tokens: 0, cache_write_tokens: 0, model_calls: 0 };
type Counts = typeof NOTHING;

export class Speaker {
  readonly #turn: RunningTurn;
  #endpoint: Endpoint;
  readonly #threshold: number;
  readonly #counts: Counts = { ...NOTHING };
  readonly #own: string;
  #usedTokens = 0;
  /** Answers that the person has added something to. */
  #answered = '';
  #said = '';
  /** The next reply has begun with this already. */
  #begun = '';
  /** Those of the agent's own; none once the model turns out not to know what tools are. */
  #tools: readonly Tool[];
  /** The model gets the latest message without those before it, as one of them may be what it refuses. */
  #isAlone = false;
  readonly #summariser: Summariser;
  readonly #advisers: Advisers;
  /** What other models than the chat's own took. */
  readonly #others = new Map<string, Counts>();

  /** Throws when no model is set up, or when it may not read the conversation. */
  constructor(turn: RunningTurn) {
    const { employee, home, frame } = turn;
    this.#turn = turn;
    const endpoint = endpointFor(employee.model, home);
    if (!endpoint) throw new ModelError({ kind: 'model_not_found', message: i18nKey('还没有设置可用的模型') });
    const reader = { home: employee.home, variables: home.variables };
    // What a combination reads goes to several models.
    if (!mayReadConversation(employee.session, reader, employee.combination ? undefined : endpoint)) {
      throw new ModelError({ kind: 'policy_blocked', message: HOLDS_COMPANY_DATA });
    }
    this.#endpoint = endpoint;
    this.#own = endpoint.model;
    this.#threshold = number(record(home.config.compression).threshold) || DEFAULT_THRESHOLD;
    const disabled = list(record(home.config.agent).disabled_toolsets);
    employee.connectors.begin({
      home,
      session: employee.session,
      isOffered: (toolset) => isOffered(toolset, employee.toolsets, disabled),
      mayOnlyRead: mayOnlyRead(frame),
      disabledTools: frame.disabled_tools ?? [],
    });
    this.#tools = toolsFor(frame, employee.toolsets, disabled, {
      databases: knownDatabases(reader).size > 0,
      skills: hasSkills(home),
      connectors: employee.connectors.ids.length > 0,
      board: employee.board !== undefined,
    });
    this.#summariser = new Summariser(turn, endpoint, (usage, model) => this.#count(usage, model));
    this.#advisers = new Advisers(turn, (usage, model) => this.#count(usage, model));
    employee.session.reader = endpoint.model;
  }

  get tools(): readonly AnyTool[] {
    return this.#tools.length > 0 ? [...this.#tools, ...this.#turn.employee.connectors.tools] : [];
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

  /** Another process has said this much: `answered` as whole answers, then the beginning of the next reply. */
  goOnFrom(answered: string, begun: string): void {
    this.#answered = answered;
    this.#begun = begun;
    this.#said = begun;
  }

  /** Another process got these replies, and can't tell any more what they took: about as much as was sent each time. */
  countEarlier(done: readonly Message[]): void {
    const window = this.#window;
    let sent = window.overhead + totalOf(historyFor(this.#turn.employee.session, window));
    for (const message of done.toReversed()) {
      const size = totalOf([message]);
      sent -= size;
      if (message.role === 'assistant') this.#count({ input_tokens: Math.max(0, sent), output_tokens: size });
    }
  }

  get usage(): CompleteFrame['usage'] {
    const { contextTokens } = this.#endpoint;
    const context = {
      used_tokens: this.#usedTokens,
      window_tokens: contextTokens,
      compact_threshold_tokens: Math.round(contextTokens * this.#threshold),
    };
    return {
      ...this.#counts,
      ...(this.#usedTokens > 0 && { context }),
      ...(this.#others.size > 0 && { others: [...this.#others].map(([model, counts]) => ({ model, ...counts })) }),
    };
  }

  /** The limit without which the model refuses requests. */
  get neededOutputTokens(): number | undefined {
    return quirksOf(this.#endpoint).outputLimit;
  }

  /** The reply is in the history when this returns; so is what had been said when it throws. */
  async reply(): Promise<Reply> {
    const { session } = this.#turn.employee;
    this.#said = this.#begun;
    this.#begun = '';
    try {
      const reply = await this.#fittingReply();
      const { content, calls, thoughts, original } = reply;
      if (calls.length > 0) this.#answered = '';
      // Providers refuse a history with an empty reply.
      if (calls.length > 0 || content.trim()) {
        session.add({
          role: 'assistant',
          content,
          model: session.reader,
          ...(calls.length > 0 && { calls }),
          ...(thoughts && { thoughts }),
          ...(original && { original }),
        });
      }
      return reply;
    } catch (error) {
      if (this.#said) session.add({ role: 'assistant', content: this.#said, isCutOff: true });
      if (!(error instanceof ModelError) || error.failure.kind !== 'policy_blocked') throw error;
      withholdTurn(session);
      throw new ModelError({ ...error.failure, message: HELD_BACK });
    }
  }

  /** A provider may know better than we do how long a history may be, what may stand in it, and what its model can do. */
  async #fittingReply(): Promise<Reply> {
    let windowRefusals = 0;
    for (let isTooLong = false; ; ) {
      await this.#makeRoom(isTooLong);
      isTooLong = false;
      try {
        return await this.#ask();
      } catch (error) {
        if (!(error instanceof ModelError)) throw error;
        const { kind, message } = error.failure;
        if (kind === 'context_limit' && windowRefusals++ < MAX_WINDOW_REFUSALS) {
          this.#noteFullWindow();
          isTooLong = true;
        } else if (this.#said) {
          throw error;
        } else if (kind === 'policy_blocked') {
          if (!this.#leaveOutRefused()) throw error;
        } else if (this.#tools.length > 0 && kind !== 'context_limit' && toolRefusal.test(message)) {
          this.#tools = [];
          this.#warn(CODES.toolsUnsupported, TOOLS_UNSUPPORTED);
        } else if (!this.#giveUpLead(error)) {
          throw error;
        }
      }
    }
  }

  async #ask(): Promise<Reply> {
    const { id: turn_id, desk, employee } = this.#turn;
    const { session } = employee;
    const { emit } = desk;
    const history = historyFor(session, this.#window).map((message) => ofModel(message, this.#endpoint.model));
    const messages = await this.#advisers.withAdvice(this.#isAlone ? onlyLatest(history) : history);
    const listener = {
      onText: (said: string) => {
        this.#said += said;
        emit({ type: 'token', turn_id, text: said });
      },
      onReasoning: (thought: string) => emit({ type: 'reasoning', turn_id, text: thought }),
      onQueued: () => emit({ type: 'stateChange', turn_id, state: 'thinking', detail: QUEUED_DETAIL }),
      onSpent: (usage: Usage) => this.#count(usage, this.#endpoint.model),
    };
    const request = { ...this.#frameOfRequest(), messages };
    const reply = await patientReply(this.#endpoint, request, desk, turn_id, listener, this.#said);
    this.#count(reply.usage, this.#endpoint.model);
    if (reply.ending === 'filtered') throw new ModelError({ kind: 'policy_blocked', message: HELD_BACK });
    if (this.#isAlone) {
      this.#isAlone = false;
      withholdOlder(session);
      this.#warn(CODES.contentWithheld, PARTLY_HELD_BACK);
    }
    const sent = reply.usage.input_tokens + (reply.usage.cache_write_tokens ?? 0);
    this.#usedTokens = sent + reply.usage.output_tokens;
    if (sent > 0 && !reply.isUsageGuessed)
      session.density = Math.max(LOWEST_DENSITY, sent / (this.#window.overhead + totalOf(messages)));
    return reply;
  }

  /** Of a combination, another model that has answered can do the work. */
  #giveUpLead(reason: ModelError): boolean {
    const successor = this.#advisers.successor();
    if (!successor) return false;
    this.#advisers.tellLost(this.#endpoint.model, reason);
    this.#endpoint = successor;
    this.#turn.employee.session.reader = successor.model;
    return true;
  }

  /** What the model refused for its content doesn't stand in the next request. False: the person's message is to blame. */
  #leaveOutRefused(): boolean {
    const { session } = this.#turn.employee;
    if (this.#isAlone) {
      this.#isAlone = false;
      return false;
    }
    if (withholdWork(session)) {
      this.#warn(CODES.contentWithheld, PARTLY_HELD_BACK);
      return true;
    }
    this.#isAlone = mayBeOlder(session);
    return this.#isAlone;
  }

  /** The provider's word counts, whatever we guessed: what was sent fills more than its window. */
  #noteFullWindow(): void {
    const { session } = this.#turn.employee;
    const { tokens, overhead } = this.#window;
    const guessed = overhead + totalOf(historyFor(session, this.#window));
    session.density = Math.max(session.density ?? 1, tokens / guessed) * SHRINKING;
  }

  #warn(code: string, message: string): void {
    this.#turn.desk.emit({ type: 'warning', turn_id: this.#turn.id, code, message });
  }

  /** All of a request but the history. */
  #frameOfRequest(): Omit<ModelRequest, 'messages'> {
    const { tools } = this;
    return {
      system: instructionsFor(this.#turn, tools),
      tools: tools.map(({ name, description, parameters }) => ({
        name: offeredName(name),
        description,
        parameters,
      })),
      effort: this.#turn.frame.reasoning_effort,
      maxTokens: this.#turn.frame.max_output_tokens,
    };
  }

  get #window(): Window {
    return {
      tokens: this.#endpoint.contextTokens,
      overhead: tokensIn(JSON.stringify(this.#frameOfRequest())),
      threshold: this.#threshold,
      summaryTokens: this.#summariser.tokens,
    };
  }

  async #makeRoom(isRefused: boolean): Promise<void> {
    const { id, desk, employee } = this.#turn;
    let isTold = false;
    // A long part is summarised piece by piece.
    const summarise: Summariser['summarise'] = (conversation) => {
      if (!isTold) desk.emit({ type: 'contextCompacting', turn_id: id });
      isTold = true;
      return this.#summariser.summarise(conversation);
    };
    const compaction = await makeRoom(employee.session, this.#window, isRefused, summarise);
    if (compaction) desk.emit({ type: 'contextCompacted', turn_id: id, ...compaction });
  }

  #count(usage: Usage, model = this.#own): void {
    this.#turn.desk.onSpent?.(usage);
    const sums = [this.#counts];
    if (model !== this.#own) {
      const others = this.#others.get(model) ?? { ...NOTHING };
      this.#others.set(model, others);
      sums.push(others);
    }
    for (const sum of sums) {
      for (const name of COUNTED) sum[name] += usage[name] ?? 0;
      sum.model_calls += 1;
    }
  }
}

/** Only the model that said something understands its own form of that. */
function ofModel(message: Message, model: string): Message {
  if (message.role !== 'assistant' || !message.original || message.model === model) return message;
  const { original: _, ...others } = message;
  return others;
}
