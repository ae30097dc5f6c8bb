// Shows a workflow while it is written: each new step at once, everything else now and then.

import type { WorkflowPreview } from '../../../bridge/requests/workflows.ts';
import { extractStreamingWorkflowPreview } from './preview.ts';

const EVERY_MS = 300;

/** `chars` counts all that the model has written, `preview` is absent while there is nothing to see. */
export type OnGenerationProgress = (chars: number, preview?: WorkflowPreview) => void;

/** Takes the whole text so far. */
export function progressReporter(
  onProgress: OnGenerationProgress = () => {},
  now: () => number = () => performance.now(),
): (written: string, chars?: number) => void {
  let mostSteps = 0;
  let toldAt = Number.NEGATIVE_INFINITY;
  let read = 0;
  return (written, chars = written.length) => {
    const isDue = now() - toldAt >= EVERY_MS;
    // Only a brace ends a step, and reading everything for each word would take long.
    const mayHaveStep = written.includes('}', Math.min(read, written.length));
    read = written.length;
    if (!isDue && !mayHaveStep) return;
    const preview = written === '' ? undefined : extractStreamingWorkflowPreview(written);
    const steps = preview?.nodes.length ?? 0;
    if (!isDue && steps <= mostSteps) return;
    mostSteps = Math.max(mostSteps, steps);
    toldAt = now();
    try {
      if (preview && (steps > 0 || preview.name)) onProgress(chars, preview);
      else onProgress(chars);
    } catch {
      // The workflow doesn't depend on who watches.
    }
  };
}
