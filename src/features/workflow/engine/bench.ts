// What the engine itself costs: a step that does nothing beside the write that makes it last, and how long a large run keeps
// the process from everything else.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { writeFileAtomic, writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { median } from '../../../base/median.ts';
import type { RunPersister } from './configuration.ts';
import { WorkflowEngine } from './engine.ts';
import { ended, scripted, workflowOf } from './testing/scripted.ts';

/**
 * The median of five rounds keeps one slow round from deciding the figure.
 */
const ROUNDS = 5;

const ids = (count: number, letter: string) => Array.from({ length: count }, (_, at) => `${letter}${at}`);
/**
 * Each name leads to the next and the last one to `after`: s0 to s1, and so on until s199 to end.
 */
const chain = (names: readonly string[], after: string) =>
  Object.fromEntries(names.map((id, at) => [id, [[names[at + 1] ?? after], 'tool_call'] as const]));

/**
 * Throws unless the run succeeds, because a run that broke off early would give a figure for less
 * work than was meant.
 */
async function run(save: RunPersister['save'], workflow: ReturnType<typeof workflowOf>): Promise<void> {
  const engine = new WorkflowEngine({ persister: { save, loadAll: () => [] } });
  const { status, error } = await ended(engine, engine.startRun(workflow, scripted({ toolCall: async () => 'done' })));
  if (status !== 'success') throw new Error(error);
}

export async function benchEmptyStep() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const path = join(folder, 'run.json');
  const workflow = workflowOf({ start: [['s0'], 'start'], ...chain(ids(200, 's'), 'end') });
  const ours: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const written: string[] = [];
    const began = performance.now();
    // Saves synchronously, so that the whole write falls into the measured time, and keeps each
    // content for the bare writes below.
    await run((one) => {
      const content = JSON.stringify(one);
      written.push(content);
      writeFileAtomicSync(path, content);
    }, workflow);
    // Divided by the number of saves, not of steps, so that this figure and the bare one are both
    // per write.
    ours.push((performance.now() - began) / written.length);
    const begunAgain = performance.now();
    // The same contents go to the same path in the same order, so what remains as a difference is
    // the engine's work and the making of the JSON.
    for (const content of written) writeFileAtomicSync(path, content);
    bare.push((performance.now() - begunAgain) / written.length);
  }
  rmSync(folder, { recursive: true });
  return {
    name: 'workflow step that does nothing / durable write of its checkpoint',
    value: median(ours),
    baseline: median(bare),
    unit: 'ms',
    atMost: 2,
  };
}

/** Ten chains side by side. */
export async function benchLargeRun() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  // Ten times a hundred names, chain0_0 to chain9_99, which makes the 1,000 steps; start and end
  // come on top.
  const chains = ids(10, 'chain').map((name) => ids(100, `${name}_`));
  const workflow = workflowOf({
    start: [chains.map(([first = '']) => first), 'start'],
    ...Object.assign({}, ...chains.map((names) => chain(names, 'end'))),
  });
  // Writes asynchronously, unlike the bench above: waiting for the disk here would count as a stop
  // of the process. Making the JSON still does count.
  const save = (one: unknown) => writeFileAtomic(join(folder, 'run.json'), JSON.stringify(one));
  const stops: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // A new monitor for each round, so that the longest delay of one round doesn't carry over into
    // the next.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await run(save, workflow);
    delay.disable();
    // The monitor counts in nanoseconds: 12,000,000 becomes 12 ms.
    stops.push(delay.max / 1e6);
  }
  rmSync(folder, { recursive: true });
  return {
    name: 'longest stop of the process in a run of 1,000 steps',
    value: median(stops),
    unit: 'ms',
    atMost: 20,
  };
}
