// How a run and its steps stand, in the words that are used everywhere.

import { i18nKey } from '../../src/base/texts/translate.ts';
import type { RunSummary, StepSummary, TaskNodeState } from '../../src/bridge/requests/tasks.ts';

export interface RunState {
  /** Source text. */
  readonly name: string;
  /** As styles call it. */
  readonly kind: 'works' | 'waits' | 'done' | 'failed' | 'quiet';
}

const working: RunState = { name: i18nKey('执行中'), kind: 'works' };
const done: RunState = { name: i18nKey('已完成'), kind: 'done' };
const failed: RunState = { name: i18nKey('出错'), kind: 'failed' };
const stopped: RunState = { name: i18nKey('已停止'), kind: 'quiet' };
const interrupted: RunState = { name: i18nKey('已中断'), kind: 'waits' };
const goesOn: RunState = { name: i18nKey('会自动继续'), kind: 'works' };
const waiting: RunState = { name: i18nKey('等你确认'), kind: 'waits' };
const notBegun: RunState = { name: i18nKey('未开始'), kind: 'quiet' };

export function runState(run: RunSummary | undefined): RunState {
  if (!run) return notBegun;
  if (run.status === 'success') return done;
  if (run.status === 'failed') return failed;
  if (run.status === 'cancelled' && run.interrupted) return run.autoResumePending ? goesOn : interrupted;
  if (run.status === 'cancelled') return stopped;
  const waits = run.pendingHumanConfirm || run.pendingHumanConfirms?.length;
  return waits ? waiting : working;
}

export const ofStep: Readonly<Record<TaskNodeState, RunState>> = {
  pending: notBegun,
  running: working,
  done,
  failed,
  cancelled: stopped,
};

/** A step's further cards have numbers. */
export const stepOfCard = (cardId: string): string => cardId.replace(/#\d+$/, '');

/** Nothing is at work in a run that is over. */
export function stepState(run: RunSummary | undefined, { id }: StepSummary): RunState {
  const state = ofStep[run?.nodeStates[id] ?? 'pending'];
  if (state !== working || !run) return state;
  if (run.finishedAt) return stopped;
  const cards = run.pendingHumanConfirms ?? [run.pendingHumanConfirm];
  return cards.some((card) => card && stepOfCard(card.nodeId) === id) ? waiting : working;
}

/** Without the marks at both ends. */
export const stepsOf = (nodes: readonly StepSummary[] = []): readonly StepSummary[] =>
  nodes.filter(({ type }) => type !== 'start' && type !== 'end');
