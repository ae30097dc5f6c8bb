// What the other models of a combination say to the person's message, before the chat's own model does the work and writes
// the reply. How they work together, the combination says. Whoever doesn't answer is left out, and the person is told.

import { i18nKey } from '../../src/base/texts/translate.ts';
import { CODES, type FailureKind, type Usage } from '../contract.ts';
import { advisersOf, type Advisers as Combination, type ModelSlot } from '../home/combinations.ts';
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
const ADVISE =
  "Another model does the work and writes the reply; you advise it. Say what you would answer to the user's latest message: the answer itself, facts and figures that matter, what is easily overlooked. You have no tools. Be brief, and write in the user's language.";
/** For those who read what others said: it follows the user's message. */
const tasks = {
  improve: 'Another model would answer this. Say it better: correct what is wrong, add what is missing.',
  join: 'These models would answer this. Make one answer of theirs: keep what is right, leave out what repeats.',
  pick: 'These models would answer this, by number. Reply with the number of the best answer, and nothing else.',
  criticise: 'This is a draft of the answer. Say what is wrong in it, missing or unclear. Write no answer of your own.',
} as const;

/** The chat's own model. */
const OWN: ModelSlot = { provider: 'auto', model: '' };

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
  readonly #combination: Combination | undefined;
  #advice: Promise<string> | undefined;
  /** Those that answered: each could lead, too. */
  readonly #present: Endpoint[] = [];

  constructor(turn: RunningTurn, count: (usage: Usage, model: string) => void) {
    const { combination, home } = turn.employee;
    this.#turn = turn;
    this.#count = count;
    this.#combination = combination ? advisersOf(home, combination) : undefined;
    if (combination && !this.#combination) this.#warn(GONE);
  }

  /** The messages with the advice behind the person's latest. It is asked for once in a turn. */
  async withAdvice(messages: readonly Message[]): Promise<readonly Message[]> {
    if (!this.#combination) return messages;
    this.#advice ??= this.#ask(this.#combination, messages);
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

  async #ask(combination: Combination, messages: readonly Message[]): Promise<string> {
    const given = (await this.#answers(combination, messages)).filter((answer) => answer !== '');
    if (given.length === 0) return '';
    return `[Other models advise on this message. The user doesn't see it. Judge it for yourself: any of it may be wrong.]\n\n${given.join('\n\n')}`;
  }

  async #answers({ strategy, models, judge }: Combination, messages: readonly Message[]): Promise<readonly string[]> {
    if (strategy === 'cascade') {
      let answer = '';
      for (const slot of models) {
        const task = answer && `${tasks.improve}\n\n${answer}`;
        answer = (await this.#say(slot, messages, task)) || answer;
      }
      return [answer];
    }
    if (strategy === 'critic') {
      const draft = await this.#say(OWN, messages);
      const [critic] = models;
      return [draft, critic && draft ? await this.#say(critic, messages, `${tasks.criticise}\n\n${draft}`) : ''];
    }
    const answers = (await Promise.all(models.map((slot) => this.#say(slot, messages)))).filter(Boolean);
    if (answers.length < 2) return answers;
    if (strategy === 'moa') {
      const joined = judge && (await this.#say(judge, messages, `${tasks.join}\n\n${answers.join('\n\n')}`));
      return joined ? [joined] : answers;
    }
    const numbered = answers.map((answer, at) => `${at + 1}. ${answer}`).join('\n\n');
    const choice = await this.#say(judge ?? OWN, messages, `${tasks.pick}\n\n${numbered}`);
    const picked = answers[Number(/\n\D*(\d+)/.exec(choice)?.[1]) - 1];
    return picked ? [picked] : answers;
  }

  /** Empty when it has nothing to say. `task` follows the user's message. */
  async #say(slot: ModelSlot, messages: readonly Message[], task = ''): Promise<string> {
    const { employee, home, desk, id: turn_id } = this.#turn;
    const { model } = slot;
    const isAtHome = ['', 'auto', employee.model.provider].includes(slot.provider);
    const endpoint = endpointFor(isAtHome ? { ...employee.model, ...(model && { model }) } : slot, home);
    if (!endpoint) {
      this.#warn(NOT_SET_UP, model);
      return '';
    }
    const system = ['[task:model-advice]', employee.role, ADVISE].filter(Boolean).join('\n\n');
    const room = endpoint.contextTokens * READ_SHARE - tokensIn(system) - tokensIn(task);
    const request = { system, messages: withTask(readable(messages, room), task) };
    const timeUp = AbortSignal.timeout(LONGEST_MS);
    try {
      const signal = AbortSignal.any([desk.signal, timeUp]);
      const onSpent = (usage: Usage) => this.#count(usage, endpoint.model);
      const { content, usage } = await askModel(endpoint, request, { onText() {}, onSpent }, signal);
      onSpent(usage);
      if (!content.trim()) return '';
      if (slot !== OWN) this.#present.push(endpoint);
      return `[${endpoint.model}]\n${content.trim()}`;
    } catch (error) {
      desk.signal.throwIfAborted();
      this.tellLost(endpoint.model, error);
      return '';
    } finally {
      // The desktop takes a long silence for a dead turn, and the next model may think as long again.
      desk.emit({ type: 'stateChange', turn_id, state: 'thinking' });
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

/** Behind the latest message: some providers want the two sides to take turns. */
const withTask = (messages: readonly Message[], task: string): readonly Message[] =>
  messages.map((message, at) =>
    task && at === messages.length - 1 ? { ...message, content: `${message.content}\n\n[${task}]` } : message,
  );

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
