// A process that runs one workflow to its end, or as far as it gets: `node mortalRun.ts FOLDER`. Started again it goes on.
// All that happens is noted in `journal`, which also is the outside system that the run writes to.

import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { writeFileAtomicSync } from '../../../../base/files/atomicWrite.ts';
import { SqliteMemoryRepository } from '../../../../core/accounts/sharedMemory/sqliteMemory.ts';
import { crew } from '../../scale-out/testing/crew.ts';
import { WorkflowEngine } from '../engine.ts';
import type { SideEffectRecord, WorkflowExecutors } from '../executors.ts';
import { workflowPersister } from '../runStore.ts';
import { ended, scripted, workflowOf } from './scripted.ts';

/**
 * The escaped part stays in the text for the engine to fill in from the inputs: with customer
 * "Ann", `order('1')` has the business key "Ann-1". `toolCall` below must build the same key.
 */
const order = (id: string) => ({ toolName: 'order', sideEffect: { businessKey: `\${customer}-${id}` } });

/** Its helpers get a few lines at a time. */
const byLine = { enabled: true, maxWorkers: 1, shardBy: { source: 'lines', by: 'items' } };

/**
 * Gives placeholders, not results: `${node_right_result} ${node_repeat_result}` and so on. Through
 * them the last but one step depends on what each way produced, so a lost or changed result shows
 * at the end.
 */
const joined = ['right', 'repeat', 'rows', 'tasks'].map((id) => `\${node_${id}_result}`).join(' ');

/** Ways that join, a choice, a loop, two steps whose work helpers share, and three orders at another company. */
const steps = {
  start: [['a', 'b', 'c', 'rows', 'tasks'], 'start'],
  a: [['order1']],
  b: [['b2']],
  b2: [['choose']],
  c: [['order2', 'repeat']],
  order1: [['join'], 'tool_call', order('1')],
  order2: [['join'], 'tool_call', order('2')],
  repeat: [['join'], 'loop', { goal: 'Round', exitCondition: 'iteration >= 3' }],
  choose: [['right', 'wrong'], 'branch', { condition: 'node_b2_result.includes("b2")' }],
  rows: [['join'], 'llm_call', { scalable: byLine }],
  tasks: [['join'], 'llm_call', { autoScaleOut: { enabled: true } }],
  right: [['join']],
  wrong: [['join']],
  join: [['last'], 'llm_call', { goal: `\${node_a_result} ${joined} \${node_order1_result}` }],
  last: [['end'], 'tool_call', order('3')],
} as const;
const workflow = workflowOf(steps, { agentMode: 'auto' });
/**
 * "Ann" also stands in `toolCall` and in the orders that the test expects; change them together.
 */
const input = { customer: 'Ann', lines: ['1', '2', '3', '4', '5', '6', '7'] };
const plan = ['Count', 'Weigh', 'Pack'].map((label) => ({ label, task: `${label} all goods` }));

/**
 * One life of the process. It settles orders left open, builds the engine, then goes on with the
 * run in the folder or starts a new one. The ledger must be settled before the engine uses it, or
 * an order whose outcome is unknown would still be marked as started.
 */
async function live(folder: string): Promise<void> {
  const at = (name: string) => join(folder, name);
  const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : '');
  const note = (line: string) => appendFileSync(at('journal'), `${line}\n`);
  const persister = workflowPersister(new SqliteMemoryRepository(at('memory.db')));
  const ledger: Record<string, SideEffectRecord> = JSON.parse(read('ledger.json') || '{}');
  const put = (record: SideEffectRecord) => {
    ledger[record.effectKey] = record;
    writeFileAtomicSync(at('ledger.json'), JSON.stringify(ledger));
  };
  // What a person does after a crash: look whether the other company has the order.
  for (const record of Object.values(ledger).filter(({ status }) => status === 'started')) {
    // The line break at the end makes only a whole line count: "Ann-1" is not found in "Ann-10".
    const isWritten = read('journal').includes(`ordered ${record.businessKey}\n`);
    // The receipt has the same words as the one from `toolCall`, so that a run whose order was
    // found in the journal can end with the same variables as an undisturbed one.
    put({ ...record, status: isWritten ? 'succeeded' : 'failed', receipt: `receipt ${record.businessKey}` });
  }

  const engine = new WorkflowEngine({
    persister,
    sideEffectLedger: { get: (key) => ledger[key], put },
  });
  engine.on('node:entered', ({ node }) => note(`begun ${node.id}`));
  engine.on('node:completed', ({ node }) => note(`finished ${node.id}`));
  // Helpers are noted as step and label, like "tasks/Count", the same form in which `work` notes
  // their beginning. The test compares these ids as they stand.
  engine.on('node:scale_out', ({ phase, node, shardStates = [] }) => {
    if (phase === 'batch_done') for (const { label } of shardStates) note(`finished ${node.id}/${label}`);
  });
  // Up to four milliseconds, so that a kill can also fall inside a step and not just between two.
  const pause = () => wait(Math.random() * 4);
  const executors: WorkflowExecutors = scripted({
    llmCall: async (prompt, _roleId, { nodeId }) => {
      await pause();
      return `${nodeId}(${prompt.split('\n')[0]})`;
    },
    dynamicRun: crew({
      plan,
      work: async ({ label }, { approvalContext: { nodeId } }) => {
        note(`begun ${nodeId}/${label}`);
        await pause();
        return `${label} done`;
      },
    }),
    toolCall: async (_name, _input, { nodeId }) => {
      // "order1" becomes "Ann-1" and "last" becomes "Ann-3".
      const businessKey = `Ann-${nodeId.replace('order', '').replace('last', '3')}`;
      // The pauses on both sides of the note let a kill come before the order is placed, or after
      // it but before the engine has the receipt.
      await pause();
      note(`ordered ${businessKey}`);
      await pause();
      return `receipt ${businessKey}`;
    },
  });

  await engine.hydrate();
  const [known] = await persister.loadAll();
  // A folder holds one run, so the first in the list is the one to go on with. When the engine
  // gives none back, the run starts from the beginning.
  const run = (await engine.rehydrateRun(known?.id ?? '')) ?? engine.startRun(workflow, executors, input);
  // The test starts its clock at this output, so it must come after the run was taken up or
  // started.
  process.stdout.write('running\n');
  if (run.status === 'failed') await engine.retryFromFailed(workflow, run, executors);
  else await ended(engine, run);
  // Written last: the test takes this file as the sign that the folder needs no further life. It
  // reads the three values back in this order.
  writeFileAtomicSync(at('result.json'), JSON.stringify([run.status, run.error, run.checkpoint?.variables]));
}

if (import.meta.main) await live(process.argv[2] ?? '');
