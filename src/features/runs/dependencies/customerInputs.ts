// What only the customer has, such as a contract's number. It is asked for once in a run, while the run goes on: only the steps
// that need it wait. What was answered holds for later runs of the task, and for all tasks of its plan.

import { readFileSync } from 'node:fs';
import { sha256Hex } from '../../../base/digest.ts';
import { StateFile } from '../../../base/files/stateFile.ts';
import { isRecord } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CustomerInputAnswers, CustomerInputStore } from '../../set-up/requirements/check.ts';
import { customerItemsOf, type StepNeeds } from '../../set-up/requirements/ofStep.ts';
import { customerInputsPath } from '../../tasks/requirements/files.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { orStopped } from '../../workflow/stopped.ts';

export type { CustomerInputAnswers, CustomerInputStore };

/** The card of a run that asks for all of them. */
export const CUSTOMER_INPUT_CARD_ID = '__customer_inputs__';

const PLAN_KEY_DIGITS = 16;
const LONGEST_FACT = 500;

/** Where the answers lie. `root`: where the task works; `batch`: the chain that its plan was split into. */
export function customerInputsFile(
  root: string | undefined,
  taskId: string,
  sourcePath?: string,
  batch?: string,
): string | undefined {
  return root ? customerInputsPath(root, taskId, batch || planKeyOfFile(sourcePath)) : undefined;
}

function planKeyOfFile(path: string | undefined): string | undefined {
  try {
    return path ? sha256Hex(readFileSync(path, 'utf8')).slice(0, PLAN_KEY_DIGITS) : undefined;
  } catch {
    return undefined; // Then the answers belong to the task alone.
  }
}

/** Without a file, or while it can't be written, answers hold as long as the store does. */
export function customerInputStore(file: string | undefined): CustomerInputStore {
  let unsaved: CustomerInputAnswers = {};
  // Another task of the plan may have written meanwhile, so it is read each time.
  const stored = () => new StateFile(file ?? '', answersIn);
  const get = () => ({ ...(file && stored().read()), ...unsaved });
  return {
    get,
    set(values) {
      unsaved = { ...unsaved, ...values };
      if (!file) return;
      try {
        stored().write(get());
        unsaved = {};
      } catch {
        // The run still has them.
      }
    },
  };
}

function answersIn(stored: unknown): CustomerInputAnswers {
  if (stored === undefined) return {};
  if (!isRecord(stored)) throw new TypeError('These are no answers');
  return Object.fromEntries(
    Object.entries(stored).filter(([, answer]) => typeof answer === 'string'),
  ) as CustomerInputAnswers;
}

/** What is known of what the step needs, a line each. */
export function customerInputLines(
  config: StepNeeds | undefined,
  answers: CustomerInputAnswers,
  longest = LONGEST_FACT,
): readonly string[] {
  const items = customerItemsOf(config);
  const answerOf = (item: string) => (Object.hasOwn(answers, item) ? (answers[item]?.trim() ?? '') : '');
  const given = items.filter((item) => answerOf(item) !== '');
  const missing = items.filter((item) => answerOf(item) === '');
  return [
    ...given.map((item) => t('客户已提供：{item}：{value}', { item, value: answerOf(item).slice(0, longest) })),
    ...(missing.length > 0 ? [t('客户未提供：{items}', { items: missing.join(t('、')) })] : []),
  ];
}

export interface CustomerInputRound {
  /** Asks for what nobody has answered yet, once. */
  start(): void;
  /** Until that is settled. Gives what the step is to know then; nothing for steps that need nothing of the customer. */
  wait(nodeId: string, signal?: AbortSignal): Promise<readonly string[]>;
}

export interface CustomerInputNeeds {
  readonly store: CustomerInputStore;
  readonly nodes: readonly Pick<WorkflowNode, 'id' | 'config'>[];
  /** Puts the card before a person. */
  readonly ask: (items: readonly string[]) => Promise<unknown>;
}

export function customerInputRound({ ask, nodes, store }: CustomerInputNeeds): CustomerInputRound {
  let settled: Promise<unknown> | undefined;
  const start = () => {
    if (settled) return;
    const answers = store.get();
    const wanted = new Set(nodes.flatMap(({ config }) => customerItemsOf(config)));
    const open = [...wanted].filter((item) => !Object.hasOwn(answers, item));
    // Nobody answers a card that can't be shown: the steps go on without.
    settled =
      open.length > 0
        ? Promise.resolve()
            .then(() => ask(open))
            .catch(() => {})
        : Promise.resolve();
  };
  return {
    start,
    async wait(nodeId, signal) {
      const config = nodes.find(({ id }) => id === nodeId)?.config;
      if (customerItemsOf(config).length === 0) return [];
      start();
      await orStopped(signal, settled ?? Promise.resolve());
      return customerInputLines(config, store.get(), Number.POSITIVE_INFINITY);
    },
  };
}

/** Steps of employees wait for what they need of the customer, and are told of it. */
export const withCustomerInputWait = (executors: WorkflowExecutors, round: CustomerInputRound): WorkflowExecutors => ({
  ...executors,
  async llmCall(prompt, roleId, step, model) {
    const lines = await round.wait(step.nodeId, step.signal);
    const told = lines.length > 0 ? [prompt, '', t('【客户资料】'), ...lines].join('\n') : prompt;
    return executors.llmCall(told, roleId, step, model);
  },
});
