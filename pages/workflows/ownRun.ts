// A run of one of the account's own workflows, in the form in which pages show runs of tasks.

import { onUnmounted, type ShallowRef, shallowRef, watch } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { OwnRun, OwnRunSummary, OwnWorkflow, WorkflowRunEvent } from '../../src/bridge/requests/ownWorkflows.ts';
import type { RunSummary, StepSummary } from '../../src/bridge/requests/tasks.ts';
import { quorvane, type Utterance } from '../bridge.ts';
import { succeeds } from '../notices.ts';
import { NOTHING_YET, type RunView } from '../runs/runView.ts';
import { type RunState, runState } from '../tasks/runState.ts';

/** Several things happen at once when a step ends. */
const READ_AGAIN_MS = 150;

export interface FollowedRun {
  readonly run: Readonly<ShallowRef<OwnRun | undefined>>;
  readonly read: () => Promise<void>;
}

/** What steps write is shown as it comes; all else is read anew. `onNews` hears that something else than a text has changed. */
export function followOwnRun(runId: () => string, onNews: () => void): FollowedRun {
  const run = shallowRef<OwnRun>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function read() {
    const asked = runId();
    const found = asked ? await quorvane.workflowRunGet(asked) : null;
    if (asked === runId()) run.value = found ?? undefined;
  }
  function readSoon() {
    timer ??= setTimeout(() => {
      timer = undefined;
      onNews();
      read().catch(() => {}); // the next event reads again
    }, READ_AGAIN_MS);
  }

  const end = quorvane.onWorkflowEvent((event) => {
    const { delta, kind, runId: from } = event;
    if (kind !== 'node:token') readSoon();
    else if (from === run.value?.id && delta !== undefined) run.value = withWords(run.value, event);
  });
  watch(runId, () => void succeeds(read()), { immediate: true });
  onUnmounted(() => {
    clearTimeout(timer);
    end();
  });
  return { run, read };
}

function withWords(run: OwnRun, { delta = '', nodeId = '' }: WorkflowRunEvent): OwnRun {
  const step = run.steps[nodeId] ?? { state: 'running', text: '' };
  return { ...run, steps: { ...run.steps, [nodeId]: { ...step, text: step.text + delta } } };
}

const isOver = ({ status }: OwnRunSummary) => status === 'success' || status === 'failed' || status === 'cancelled';

/** At the step that failed, or that the end of the application broke off. */
export const canGoOn = ({ interrupted, status }: OwnRunSummary): boolean =>
  status === 'failed' || (status === 'cancelled' && interrupted === true);

export function asTaskRun(run: OwnRun): RunSummary {
  const { cards, completedAt, error, id: runId, interrupted, startedAt, status, steps } = run;
  const all = Object.entries(steps);
  return {
    ...{ runId, startedAt, status: status === 'waiting_human' ? 'running' : status },
    ...(isOver(run) && { finishedAt: completedAt ?? startedAt }),
    ...(interrupted && { interrupted }),
    ...(error && { error }),
    ...(cards.length > 0 && { pendingHumanConfirms: cards }),
    nodeStates: Object.fromEntries(all.map(([id, { state }]) => [id, state])),
    nodeErrors: Object.fromEntries(all.flatMap(([id, step]) => (step.error ? [[id, step.error]] : []))),
  };
}

/** `doerOf` names whoever does a step. What people said to the run is no result of it. */
export function asRunView(
  { startedAt, steps }: OwnRun,
  all: readonly StepSummary[],
  doerOf: (step: StepSummary) => string,
): RunView {
  const utterances = all.flatMap((step): Utterance[] => {
    const { text = '', toolCalls } = steps[step.id] ?? {};
    if (text === '' && !toolCalls?.length) return [];
    const said = { id: step.id, nodeId: step.id, content: text, timestamp: startedAt, ...(toolCalls && { toolCalls }) };
    return step.type === 'human_confirm'
      ? [{ ...said, kind: 'interjection', speakerId: 'user', speakerName: t('你') }]
      : [{ ...said, kind: 'node', speakerId: '', speakerName: doerOf(step) }];
  });
  const shared = Object.entries(steps).flatMap(([nodeId, { sharing }]) =>
    sharing ? [[nodeId, sharing] as const] : [],
  );
  return { ...NOTHING_YET, utterances, sharing: Object.fromEntries(shared) };
}

/** In the words that are used for all runs. */
export const ownRunState = (run: OwnRunSummary | undefined): RunState =>
  runState(
    run && {
      ...{ runId: run.id, startedAt: run.startedAt, nodeStates: {} },
      status: run.status === 'waiting_human' ? 'running' : run.status,
      ...(run.interrupted && { interrupted: true }),
      ...(run.status === 'waiting_human' && { pendingHumanConfirms: [{ nodeId: '', question: '' }] }),
    },
  );

/** What all steps have made, for whoever sums it up. */
export const resultsOf = ({ nodes }: OwnWorkflow, { steps }: OwnRun): string =>
  nodes.flatMap(({ id, name = id }) => (steps[id]?.text ? [`## ${name}\n\n${steps[id].text}`] : [])).join('\n\n');
