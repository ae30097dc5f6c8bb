// Follows one run for as long as a page shows it.

import { onUnmounted, type ShallowRef, shallowRef, watch } from 'vue';
import type { TaskRunEvent } from '../../src/bridge/requests/taskRuns.ts';
import type { RunSummary } from '../../src/bridge/requests/tasks.ts';
import { quorvane } from '../bridge.ts';
import { oncePerFrame } from '../chat/perFrame.ts';
import { language } from '../language.ts';
import { succeeds } from '../notices.ts';
import { NOTHING_YET, openCards, type RunView, withEvent, withWholeStep } from './runView.ts';

export interface FollowedRun {
  readonly view: Readonly<ShallowRef<RunView>>;
  /** Brings the earlier lines of a step, too. */
  readonly readWholeStep: (nodeId: string) => Promise<void>;
}

/** After these the run's record says more than its events do. */
export const CHANGES_RECORD = /^(?:run-(?!spend)|human-confirm|node-failed)/;

/** `onNews` hears that the record of a run has changed, also of another one. */
export function followRun(run: () => RunSummary | undefined, onNews: (event: TaskRunEvent) => void): FollowedRun {
  const shown = shallowRef(NOTHING_YET);
  let view = NOTHING_YET;
  /** What has happened since the transcript was asked for. Its answer may hold some of it. */
  let heard: TaskRunEvent[] | undefined;
  const show = oncePerFrame(() => {
    shown.value = view;
  });

  const end = quorvane.onWorkspaceTaskRunEvent((event) => {
    if (CHANGES_RECORD.test(event.kind)) onNews(event);
    const followed = run();
    if (event.runId !== followed?.runId) return;
    view = withEvent(view, event, openCards(followed, view));
    heard?.push(event);
    show();
  });
  onUnmounted(end);

  async function read(runId: string) {
    const since: TaskRunEvent[] = [];
    heard = since;
    const [transcript, judged] = await Promise.all([
      quorvane.workspaceTaskRunTranscript(runId),
      quorvane.workspaceTaskRunVerdictGet(runId),
    ]).catch((error) => {
      if (heard === since) heard = undefined;
      throw error;
    });
    if (heard !== since) return;
    heard = undefined;
    const { verdict = view.verdict, nodeVerdicts } = judged;
    const begun = { ...view, ...transcript, verdicts: nodeVerdicts, ...(verdict && { verdict }) };
    view = since.reduce((known, event) => withEvent(known, event), begun);
    show();
  }
  watch(
    () => run()?.runId,
    (runId) => {
      view = NOTHING_YET;
      shown.value = view;
      heard = undefined;
      if (runId) void succeeds(read(runId));
    },
    { immediate: true },
  );

  // What was noted and judged comes in the language of the moment.
  watch(language, () => {
    const runId = run()?.runId;
    if (runId) void succeeds(read(runId));
  });

  async function readWholeStep(nodeId: string) {
    const runId = run()?.runId ?? '';
    const { utterances } = await quorvane.workspaceTaskRunTranscript(runId, nodeId);
    if (run()?.runId !== runId) return;
    view = withWholeStep(view, nodeId, utterances);
    show();
  }
  return { view: shown, readWholeStep: async (nodeId) => void (await succeeds(readWholeStep(nodeId))) };
}
