// What the engine itself costs: a step that does nothing beside the write that makes it last, and how long a large run keeps
// the process from everything else.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { writeFileAtomic, writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import type { RunPersister } from './configuration.ts';
import { WorkflowEngine } from './engine.ts';
import { ended, scripted, workflowOf } from './testing/scripted.ts';

const ids = (count: number, letter: string) => Array.from({ length: count }, (_, at) => `${letter}${at}`);
const chain = (names: readonly string[], after: string) =>
  Object.fromEntries(names.map((id, at) => [id, [[names[at + 1] ?? after], 'tool_call'] as const]));

async function run(save: RunPersister['save'], workflow: ReturnType<typeof workflowOf>): Promise<void> {
  const engine = new WorkflowEngine({ persister: { save, loadAll: () => [] } });
  const { status, error } = await ended(engine, engine.startRun(workflow, scripted({ toolCall: async () => 'done' })));
  if (status !== 'success') throw new Error(error);
}

export async function benchEmptyStep() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const path = join(folder, 'run.json');
  const written: string[] = [];
  const steps = ids(200, 's');
  const workflow = workflowOf({ start: [['s0'], 'start'], ...chain(steps, 'end') });
  const began = performance.now();
  await run((one) => {
    const content = JSON.stringify(one);
    written.push(content);
    writeFileAtomicSync(path, content);
  }, workflow);
  const ours = performance.now() - began;
  const begunAgain = performance.now();
  for (const content of written) writeFileAtomicSync(path, content);
  const bare = performance.now() - begunAgain;
  rmSync(folder, { recursive: true });
  const [value, baseline] = [ours / written.length, bare / written.length];
  return {
    name: 'workflow step that does nothing / durable write of its checkpoint',
    value,
    baseline,
    unit: 'ms',
    atMost: 2,
  };
}

/** 500 steps one after the other, then 500 side by side. */
export async function benchLargeRun() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const wide = ids(500, 'w');
  const workflow = workflowOf({
    start: [['s0'], 'start'],
    ...chain(ids(499, 's'), 'fan'),
    fan: [wide, 'tool_call'],
    ...Object.fromEntries(wide.map((id) => [id, [['end'], 'tool_call'] as const])),
  });
  const save = (one: unknown) => writeFileAtomic(join(folder, 'run.json'), JSON.stringify(one));
  // The first time the code itself is still being prepared.
  await run(save, workflow);
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await run(save, workflow);
  delay.disable();
  rmSync(folder, { recursive: true });
  return {
    name: 'longest stop of the process in a run of 1,000 steps',
    value: delay.max / 1e6,
    unit: 'ms',
    atMost: 20,
  };
}
