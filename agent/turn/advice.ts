// What the other models of a combination say to the person's message, before the chat's own model does the work and writes
// the reply. All are asked at once. Whoever doesn't answer is left out, and the person is told.

import { i18nKey } from '../../src/base/texts/translate.ts';
import { CODES, type FailureKind, type Usage } from '../contract.ts';
import { advisersOf, type ModelSlot } from '../home/combinations.ts';
import { tokensIn } from '../memory/history.ts';
import { askModel } from '../model/ask.ts';
import { type Endpoint, endpointFor } from '../model/endpoint.ts';
import { ModelError } from '../model/failure.ts';
import type { Message } from '../model/message.ts';
import type { RunningTurn } from './runningTurn.ts';

/** A person waits for all of them. */
const LONGEST_MS = 90_000;
/** Share of its window that an adviser gets to read. */
const READ_SHARE = 0.6;
const INSTRUCTIONS =
  "Another model does the work and writes the reply; you advise it. Say what you would answer to the user's latest message: the answer itself, facts and figures that matter, what is easily overlooked. You have no tools. Be brief, and write in the user's language.";

const GONE = i18nKey('这个多模型组合已不可用，这一轮由一个模型回答');
const NOT_SET_UP = i18nKey(
  '组合里的 {model} 没有参与：还没有配置它的接口，请到「设置 → AI 模型」检查。其余模型继续回答',
);
const SILENT = i18nKey('组合里的 {model} 没有参与：暂时没有回应。其余模型继续回答');
const reasons: Partial<Readonly<Record<FailureKind, string>>> = {
  unauthorized: i18nKey('组合里的 {model} 没有参与：它的 API Key 无效，请到「设置 → AI 模型」更新。其余模型继续回答'),
  quota_exhausted: i18nKey('组合里的 {model} 没有参与：它的余额或额度已用完，充值后会重新参与。其余模型继续回答'),
  model_not_found: i18nKey(
    '组合里的 {model} 没有参与：服务商没有这个模型，请到「设置 → AI 模型」改组合。其余模型继续回答',
  ),
  network: i18nKey('组合里的 {model} 没有参与：连不上它的接口，请检查网络和接口地址。其余模型继续回答'),
};

export class Advisers {
  readonly #turn: RunningTurn;
  readonly #count: (usage: Usage, model: string) => void;
  readonly #slots: readonly ModelSlot[];
  #advice: Promise<string> | undefined;
  /** Those that answered: each could lead, too. */
  readonly #present: Endpoint[] = [];

  constructor(turn: RunningTurn, count: (usage: Usage, model: string) => void) {
    const { combination, home } = turn.employee;
    this.#turn = turn;
    this.#count = count;
    this.#slots = combination ? advisersOf(home, combination) : [];
    if (combination && this.#slots.length === 0) this.#warn(GONE);
  }

  /** The messages with the advice behind the person's latest. It is asked for once in a turn. */
  async withAdvice(messages: readonly Message[]): Promise<readonly Message[]> {
    if (this.#slots.length === 0) return messages;
    this.#advice ??= this.#ask(messages);
    const advice = await this.#advice;
    const latest = messages.findLastIndex((message) => message.role === 'user' && !message.steer);
    if (!advice) return messages;
    return messages.map((message, at) =>
      at === latest ? { ...message, content: `${message.content}\n\n${advice}` } : message,
    );
  }

  /** Takes the place of a model that can't lead. */
  successor(): Endpoint | undefined {
    return this.#present.shift();
  }

  async #ask(messages: readonly Message[]): Promise<string> {
    const answers = await Promise.all(this.#slots.map((slot) => this.#adviceOf(slot, messages)));
    // The desktop takes a long silence for a dead turn, and the chat's own model may think as long again.
    this.#turn.desk.emit({ type: 'stateChange', turn_id: this.#turn.id, state: 'thinking' });
    const given = answers.filter((answer) => answer !== '');
    if (given.length === 0) return '';
    return `[Other models advise on this message. The user doesn't see it. Judge it for yourself: any of it may be wrong.]\n\n${given.join('\n\n')}`;
  }

  /** Empty when it has none to give. */
  async #adviceOf(slot: ModelSlot, messages: readonly Message[]): Promise<string> {
    const { employee, home, desk } = this.#turn;
    const { model } = slot;
    const isAtHome = ['', 'auto', employee.model.provider].includes(slot.provider);
    const endpoint = endpointFor(isAtHome ? { ...employee.model, model } : slot, home);
    if (!endpoint) {
      this.#warn(NOT_SET_UP, model);
      return '';
    }
    const system = ['[task:model-advice]', employee.role, INSTRUCTIONS].filter(Boolean).join('\n\n');
    const request = { system, messages: readable(messages, endpoint.contextTokens * READ_SHARE - tokensIn(system)) };
    const timeUp = AbortSignal.timeout(LONGEST_MS);
    try {
      const signal = AbortSignal.any([desk.signal, timeUp]);
      const onSpent = (usage: Usage) => this.#count(usage, model);
      const { content, usage } = await askModel(endpoint, request, { onText() {}, onSpent }, signal);
      onSpent(usage);
      if (!content.trim()) return '';
      this.#present.push(endpoint);
      return `[${model}]\n${content.trim()}`;
    } catch (error) {
      desk.signal.throwIfAborted();
      this.tellLost(model, error);
      return '';
    }
  }

  /** What people can do so that the model takes part again. */
  tellLost(model: string, error: unknown): void {
    const kind = error instanceof ModelError ? error.failure.kind : 'other';
    this.#warn(reasons[kind] ?? SILENT, model);
  }

  #warn(message: string, model?: string): void {
    const { desk, id: turn_id } = this.#turn;
    const values = model ? { values: { model } } : {};
    desk.emit({ type: 'warning', turn_id, code: CODES.combinationReduced, message, ...values });
  }
}

/** What was said, without the work between: the newest that fits. */
function readable(messages: readonly Message[], tokens: number): readonly Message[] {
  const kept: Message[] = [];
  let room = tokens;
  for (const { role, content } of messages.toReversed()) {
    if (role === 'tool' || !content.trim()) continue;
    room -= tokensIn(content);
    if (room < 0 && kept.length > 0) break;
    kept.unshift({ role, content });
  }
  return kept;
}
