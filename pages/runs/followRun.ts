// Follows one run for as long as a page shows it.

import { onUnmounted, type ShallowRef, shallowRef, watch } from 'vue';
import type { TaskRunEvent } from '../../src/bridge/requests/taskRuns.ts';
import type { RunSummary } from '../../src/bridge/requests/tasks.ts';
import { quorvane } from '../bridge.ts';
import { oncePerFrame } from '../chat/perFrame.ts';
import { succeeds } from '../notices.ts';
import { NOTHING_YET, type RunView, withEvent } from './runView.ts';

/** `onNews` hears each event that changes more than a text. */
export function followRun(
  run: () => RunSummary | undefined,
  onNews: (event: TaskRunEvent) => void,
): Readonly<ShallowRef<RunView>> {
  const shown = shallowRef(NOTHING_YET);
  let view = NOTHING_YET;
  const show = oncePerFrame(() => {
    shown.value = view;
  });

  const end = quorvane.onWorkspaceTaskRunEvent((event) => {
    if (event.kind !== 'utterance-delta' && event.kind !== 'node-meter') onNews(event);
    const followed = run();
    if (event.runId !== followed?.runId) return;
    const { pendingHumanConfirm, pendingHumanConfirms } = followed;
    const cards = pendingHumanConfirms ?? (pendingHumanConfirm ? [pendingHumanConfirm] : []);
    view = withEvent(view, event, cards);
    show();
  });
  onUnmounted(end);

  async function read(runId: string) {
    const [transcript, judged] = await Promise.all([
      quorvane.workspaceTaskRunTranscript(runId),
      quorvane.workspaceTaskRunVerdictGet(runId),
    ]);
    if (run()?.runId !== runId) return;
    const { utterances, dependencies } = transcript;
    const known = new Set(utterances.map(({ id }) => id));
    const { verdict = view.verdict, nodeVerdicts } = judged;
    view = {
      ...view,
      // What began while they were read comes behind them.
      utterances: [...utterances, ...view.utterances.filter(({ id }) => !known.has(id))],
      dependencies,
      verdicts: { ...nodeVerdicts, ...view.verdicts },
      ...(verdict && { verdict }),
    };
    show();
  }
  watch(
    () => run()?.runId,
    (runId) => {
      view = NOTHING_YET;
      shown.value = view;
      if (runId) void succeeds(read(runId));
    },
    { immediate: true },
  );
  return shown;
}
