// What a page knows of a run. It begins with what stands in the transcript and follows what the main process tells.

import type { Loose } from '../../src/base/loose.ts';
import { applyTextDelta } from '../../src/base/textDelta.ts';
import type {
  DependencyRequest,
  NodeMeter,
  NodeStates,
  NodeVerdict,
  StepSharing,
  TaskRunEvent,
  UtteranceDelta,
} from '../../src/bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest, RunSpend, RunSummary, RunVerdict } from '../../src/bridge/requests/tasks.ts';
import type { Utterance } from '../bridge.ts';
import { withCall } from '../chat/replyParts.ts';

export interface RunView {
  /** In the order in which they began; those that are still being written, too. */
  readonly utterances: readonly Utterance[];
  /** How many lines of a step stand before those. */
  readonly earlier: Readonly<Record<string, number>>;
  /** Empty until something has changed. */
  readonly nodeStates: NodeStates;
  /** By step, as all maps here. */
  readonly meters: Readonly<Record<string, NodeMeter>>;
  readonly verdicts: Readonly<Record<string, NodeVerdict>>;
  /** Steps that helpers share. */
  readonly sharing: Readonly<Record<string, StepSharing>>;
  /** What holds a step up, such as the network. */
  readonly delays: Readonly<Record<string, Loose>>;
  /** They wait for a person; nothing until one has come or gone. */
  readonly cards?: readonly HumanConfirmRequest[];
  readonly dependencies: readonly DependencyRequest[];
  readonly spend?: RunSpend;
  readonly verdict?: RunVerdict;
}

export const NOTHING_YET: RunView = {
  utterances: [],
  earlier: {},
  nodeStates: {},
  meters: {},
  verdicts: {},
  sharing: {},
  delays: {},
  dependencies: [],
};

const HOLDS_UP: ReadonlySet<string> = new Set(['waiting-network', 'retry-status']);

/** Those that wait for a person now. */
export function openCards(run: RunSummary, view: RunView): readonly HumanConfirmRequest[] {
  const { finishedAt, pendingHumanConfirm, pendingHumanConfirms } = run;
  if (view.cards) return view.cards;
  if (finishedAt !== undefined) return [];
  return pendingHumanConfirms ?? (pendingHumanConfirm ? [pendingHumanConfirm] : []);
}

/** `whole`: all lines of the step. Of those that are being written the view knows more. */
export function withWholeStep(view: RunView, nodeId: string, whole: readonly Utterance[]): RunView {
  const { [nodeId]: _, ...earlier } = view.earlier;
  const known = new Set(view.utterances.map(({ id }) => id));
  return { ...view, earlier, utterances: [...whole.filter(({ id }) => !known.has(id)), ...view.utterances] };
}

/** `cards` are those that were open before the first event. */
export function withEvent(view: RunView, event: TaskRunEvent, cards: readonly HumanConfirmRequest[] = []): RunView {
  const open = view.cards ?? cards;
  const told = 'nodeStates' in event && event.nodeStates ? { ...view, nodeStates: event.nodeStates } : view;
  switch (event.kind) {
    case 'utterance':
      return { ...told, utterances: withUtterance(view.utterances, event.utterance) };
    case 'utterance-delta':
      return { ...told, utterances: withDelta(view.utterances, event.delta), delays: delaysAfter(view, event) };
    case 'node-shared':
      return { ...told, sharing: { ...view.sharing, [event.nodeId]: event.sharing } };
    case 'utterance-dropped':
      return { ...told, utterances: view.utterances.filter(({ id }) => id !== event.delta.utteranceId) };
    case 'human-confirm-requested':
      return { ...told, cards: [...without(open, event.nodeId), { ...event.humanConfirm, nodeId: event.nodeId }] };
    case 'human-confirm-held':
      return { ...told, cards: open.map((card) => (card.nodeId === event.nodeId ? held(card) : card)) };
    case 'human-confirm-resolved':
      return { ...told, cards: without(open, event.nodeId) };
    case 'dependency-requested':
      return {
        ...told,
        dependencies: [...without(view.dependencies, event.nodeId), event.dependencyRequest],
      };
    case 'dependency-resolved':
      return { ...told, dependencies: without(view.dependencies, event.nodeId) };
    case 'run-verdict':
      return { ...told, verdict: event.runVerdict };
    case 'run-spend':
      return { ...told, spend: event.spend };
    case 'node-meter':
      return { ...told, meters: { ...view.meters, [event.nodeId]: event.meter } };
    case 'node-verdict':
      return { ...told, verdicts: { ...view.verdicts, [event.nodeId]: event.nodeVerdict } };
    case 'run-completed':
    case 'run-failed':
    case 'run-cancelled':
      return { ...told, cards: [], dependencies: [], delays: {} };
    default:
      return told;
  }
}

const without = <Card extends { readonly nodeId: string }>(cards: readonly Card[], nodeId: string): readonly Card[] =>
  cards.filter((card) => card.nodeId !== nodeId);

function held({ autoReleaseAt: _, ...card }: HumanConfirmRequest): HumanConfirmRequest {
  return { ...card, autoReleaseHeld: true };
}

const withUtterance = (utterances: readonly Utterance[], utterance: Utterance): readonly Utterance[] =>
  utterances.some(({ id }) => id === utterance.id)
    ? utterances.map((known) => (known.id === utterance.id ? utterance : known))
    : [...utterances, utterance];

const withDelta = (utterances: readonly Utterance[], delta: UtteranceDelta): readonly Utterance[] =>
  utterances.map((utterance) => (utterance.id === delta.utteranceId ? grown(utterance, delta) : utterance));

function grown(utterance: Utterance, { content, text, offset, toolCalls }: UtteranceDelta): Utterance {
  const isPiece = text !== undefined && offset !== undefined;
  return {
    ...utterance,
    content: content ?? (isPiece ? applyTextDelta(utterance.content, { offset, text }) : utterance.content),
    ...(toolCalls && { toolCalls: toolCalls.reduce(withCall, utterance.toolCalls ?? []) }),
  };
}

/** Whatever else a step tells shows that it works again. */
function delaysAfter(
  { delays }: RunView,
  { nodeId = '', delta }: Extract<TaskRunEvent, { kind: 'utterance-delta' }>,
): RunView['delays'] {
  const event = delta.runtimeEvent;
  if (event && HOLDS_UP.has(event.kind)) return { ...delays, [nodeId]: event };
  if (!delays[nodeId]) return delays;
  const { [nodeId]: _, ...others } = delays;
  return others;
}
