// How the steps of runs stand right now: the engine keeps what is finished, this what is being done.

import { BoundedMap } from '../../../base/boundedMap.ts';
import type { OwnStep } from '../../../bridge/requests/ownWorkflows.ts';
import type { WorkflowEngine } from '../engine/engine.ts';
import type { WorkflowRun } from '../engine/run.ts';
import { sharingIn } from '../scale-out/report.ts';
import type { TurnProgress } from '../turns/turn.ts';
import { resultText } from './results.ts';

const MAX_RUNS = 200;
/**
 * One object shared by many steps, so it is copied or replaced but not written to.
 */
const NOTHING: OwnStep = { state: 'pending', text: '' };

type Steps = Readonly<Record<string, OwnStep>>;

/**
 * Lives in memory alone. Engine events and the progress of turns write to it through change, and
 * what is lost at a restart is filled in from the checkpoint when a run is looked at.
 */
export class LiveSteps {
  /** By run. */
  readonly #runs = new BoundedMap<string, Steps>(MAX_RUNS);

  follow(engine: WorkflowEngine): void {
    // Clears the error of an earlier attempt, which the merge in change would otherwise carry
    // along.
    engine.on('node:entered', ({ node, run }) => this.change(run.id, node.id, { state: 'running', error: undefined }));
    engine.on('node:completed', ({ node, run }) => this.change(run.id, node.id, { state: 'done' }));
    engine.on('node:failed', ({ error, node, run }) => this.change(run.id, node.id, { state: 'failed', error }));
    engine.on('node:scale_out', ({ node, run, ...report }) => {
      this.change(run.id, node.id, { sharing: sharingIn(report) });
    });
    engine.on('node:rerun', ({ node, run }) => this.change(run.id, node.id, NOTHING));
  }

  change(runId: string, nodeId: string, changes: Partial<OwnStep>): void {
    const steps = this.#runs.get(runId) ?? {};
    // Fields that are not among the changes keep their value, and a step seen for the first time
    // starts from NOTHING. New objects are made each time, so steps given out before do not change
    // under their reader.
    this.#runs.set(runId, { ...steps, [nodeId]: { ...NOTHING, ...steps[nodeId], ...changes } });
  }

  /** Gives what was written since the last time; nothing when the employee began anew. */
  progress(runId: string, nodeId: string, { text, toolCalls }: TurnProgress): string | undefined {
    // Has to be read before change puts the new text in its place.
    const before = this.#runs.get(runId)?.[nodeId]?.text ?? '';
    this.change(runId, nodeId, { ...(text !== undefined && { text }), ...(toolCalls && { toolCalls }) });
    // After "Hel", the text "Hello" gives "lo", while "Hi" gives undefined because it does not
    // continue what was there. A turn without text also gives undefined and leaves the stored text
    // alone.
    return text?.startsWith(before) ? text.slice(before.length) : undefined;
  }

  /** With what the run's record says of steps that nobody here has seen at work. */
  of({ checkpoint, currentNodeId, error, id, status }: WorkflowRun): Steps {
    const { completedNodes = [], variables = {} } = checkpoint ?? {};
    const isOver = status === 'failed' || status === 'cancelled' || status === 'success';
    const steps: Record<string, OwnStep> = {};
    // A guess from the record, put in first so that a live state of the same step overrides it.
    if (currentNodeId) steps[currentNodeId] = { state: 'running', text: '' };
    Object.assign(steps, this.#runs.get(id));
    for (const [nodeId, step] of Object.entries(steps)) {
      // A person sent it back.
      if (step.state === 'done') steps[nodeId] = NOTHING;
      if (step.state !== 'running' || !isOver) continue;
      // Only the step where the run stood takes the failure and its message; others that still
      // seem to run when the run is over become cancelled.
      const hasFailed = status === 'failed' && nodeId === currentNodeId;
      steps[nodeId] = { ...step, ...(hasFailed ? { state: 'failed', error } : { state: 'cancelled' }) };
    }
    // Comes last, so steps that the record counts as completed are done again after the reset
    // above, and only those missing from it stay pending. Their text is taken from the variables
    // of the run and not from what was streamed.
    for (const nodeId of completedNodes) {
      steps[nodeId] = {
        ...NOTHING,
        ...this.#runs.get(id)?.[nodeId],
        state: 'done',
        text: resultText(variables, nodeId),
      };
    }
    return steps;
  }
}
