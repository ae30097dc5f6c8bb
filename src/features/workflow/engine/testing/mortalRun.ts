// A process that runs one workflow to its end, or as far as it gets: `node mortalRun.ts FOLDER`. Started again it goes on.
// All that happens is noted in `journal`, which also is the outside system that the run writes to.

import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { writeFileAtomicSync } from '../../../../base/files/atomicWrite.ts';
import { WorkflowEngine } from '../engine.ts';
import type { SideEffectRecord, WorkflowExecutors } from '../executors.ts';
import type { WorkflowRun } from '../run.ts';
import { ended, scripted, workflowOf } from './scripted.ts';

const order = (id: string) => ({ toolName: 'order', sideEffect: { businessKey: `\${customer}-${id}` } });

/** Two ways that join, a choice, a loop, and three orders at another company. */
const workflow = workflowOf({
  start: [['a', 'b', 'c'], 'start'],
  a: [['order1']],
  b: [['b2']],
  b2: [['choose']],
  c: [['order2', 'repeat']],
  order1: [['join'], 'tool_call', order('1')],
  order2: [['join'], 'tool_call', order('2')],
  repeat: [['join'], 'loop', { goal: 'Round', exitCondition: 'iteration >= 3' }],
  choose: [['right', 'wrong'], 'branch', { condition: 'node_b2_result.includes("b2")' }],
  right: [['join']],
  wrong: [['join']],
  join: [
    ['last'],
    'llm_call',
    { goal: '${node_a_result} ${node_right_result} ${node_repeat_result} ${node_order1_result}' },
  ],
  last: [['end'], 'tool_call', order('3')],
});

async function live(folder: string): Promise<void> {
  const at = (name: string) => join(folder, name);
  const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : '');
  const note = (line: string) => appendFileSync(at('journal'), `${line}\n`);
  const stored = (): WorkflowRun[] => (read('run.json') ? [JSON.parse(read('run.json'))] : []);
  const ledger: Record<string, SideEffectRecord> = JSON.parse(read('ledger.json') || '{}');
  const put = (record: SideEffectRecord) => {
    ledger[record.effectKey] = record;
    writeFileAtomicSync(at('ledger.json'), JSON.stringify(ledger));
  };
  // What a person does after a crash: look whether the other company has the order.
  for (const record of Object.values(ledger).filter(({ status }) => status === 'started')) {
    const isWritten = read('journal').includes(`ordered ${record.businessKey}\n`);
    put({ ...record, status: isWritten ? 'succeeded' : 'failed', receipt: `receipt ${record.businessKey}` });
  }

  const engine = new WorkflowEngine({
    persister: { save: (run) => writeFileAtomicSync(at('run.json'), JSON.stringify(run)), loadAll: stored },
    sideEffectLedger: { get: (key) => ledger[key], put },
  });
  engine.on('node:entered', ({ node }) => note(`begun ${node.id}`));
  engine.on('node:completed', ({ node }) => note(`finished ${node.id}`));
  const pause = () => wait(Math.random() * 4);
  const executors: WorkflowExecutors = scripted({
    llmCall: async (prompt, _roleId, { nodeId }) => {
      await pause();
      return `${nodeId}(${prompt.split('\n')[0]})`;
    },
    toolCall: async (_name, _input, { nodeId }) => {
      const businessKey = `Ann-${nodeId.replace('order', '').replace('last', '3')}`;
      await pause();
      note(`ordered ${businessKey}`);
      await pause();
      return `receipt ${businessKey}`;
    },
  });

  await engine.hydrate();
  const [known] = stored();
  const run = engine.getRun(known?.id ?? '') ?? engine.startRun(workflow, executors, { customer: 'Ann' });
  process.stdout.write('running\n');
  if (run.status === 'failed') await engine.retryFromFailed(workflow, run, executors);
  else await ended(engine, run);
  writeFileAtomicSync(at('result.json'), JSON.stringify([run.status, run.error, run.checkpoint?.variables]));
}

if (import.meta.main) await live(process.argv[2] ?? '');
