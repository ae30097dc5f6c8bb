// The turns that employees have in running workflows, so that a person's words reach them at once.

import { createTurnControl, type TurnControl, type TurnHandle } from '../../conversations/turns/turnControl.ts';
import type { WorkflowEngine } from '../engine/engine.ts';

interface RunningStepTurn {
  readonly handle: TurnHandle;
  readonly nodeId: string | undefined;
}

/** By run. */
const running = new Map<string, Set<RunningStepTurn>>();

/** From before its first wait on, the turn can be found: words that come while its session opens aren't lost. */
export async function withWorkflowTurn<Result>(
  runId: string | undefined,
  body: (control: TurnControl) => Promise<Result>,
  nodeId?: string,
): Promise<Result> {
  const control = createTurnControl();
  const turn = { handle: control.handle, nodeId };
  if (runId) running.set(runId, (running.get(runId) ?? new Set()).add(turn));
  try {
    return await body(control);
  } finally {
    control.markSettled();
    const turns = running.get(runId ?? '');
    turns?.delete(turn);
    if (turns?.size === 0) running.delete(runId ?? '');
  }
}

export type WorkflowInterjected = { readonly ok: false } | { readonly ok: true; readonly mode: 'steer' | 'queued' };

/** Tells all who are at work in the run; later steps read it in their task. Not taken when nobody could be told. */
export async function interjectWorkflowRun(
  engine: Pick<WorkflowEngine, 'getRun' | 'interjectScaleOut' | 'noteInterjection'>,
  runId: string,
  message: string,
): Promise<WorkflowInterjected> {
  const words = message.trim();
  if (words === '' || engine.getRun(runId)?.status !== 'running') return { ok: false };
  const turns = [...(running.get(runId) ?? [])];
  const [answers, helpers] = await Promise.all([
    Promise.all(turns.map(({ handle }) => handle.steer(words).catch(() => 'unavailable' as const))),
    engine.interjectScaleOut(runId, words).catch(() => undefined),
  ]);
  const isQueued = answers.includes('queued');
  if (!isQueued && !answers.includes('steered') && !helpers?.steered) return { ok: false };
  const told = turns.flatMap(({ nodeId }, at) => (nodeId && answers[at] !== 'unavailable' ? [nodeId] : []));
  engine.noteInterjection(runId, words, [...new Set([...told, ...(helpers?.nodeIds ?? [])])]);
  return { ok: true, mode: isQueued ? 'queued' : 'steer' };
}
