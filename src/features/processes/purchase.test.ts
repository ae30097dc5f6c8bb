/*
 * Takes a purchase process from a wish in plain words to a finished run. Each stage feeds the
 * next: the definition found gets a selection, the selection gets employees, and together they
 * become a workflow that is repaired, checked and run. Scripted executors answer for the model and
 * the tool and note what they were asked, and the last checks read those notes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileCheckWorkflow } from '../workflow/document/compileCheck.ts';
import { autofixWorkflow } from '../workflow/document/repairs.ts';
import { WorkflowEngine } from '../workflow/engine/engine.ts';
import { ended, scripted } from '../workflow/engine/testing/scripted.ts';
import { MemorySideEffectLedger } from '../workflow/steps/sideEffects.ts';
import { bindProcessRoles } from './binding/bind.ts';
import { adaptSelection } from './definition/adapt.ts';
import { defaultSelection } from './definition/instanceSteps.ts';
import { instantiateProcess } from './definition/instantiate.ts';
import { retrieveProcesses } from './library/retrieval.ts';
import { processApplies } from './regions/applicability.ts';
import { purchase, rules } from './testing/purchase.ts';

test('from a wish to the order: found, adapted, given employees, run to its end', async () => {
  const company = { today: '2026-03-01', regions: ['SA'] };
  const offered = [purchase].filter((definition) => processApplies(definition, company));
  const [found] = retrieveProcesses(offered, '帮我走一下设备采购审批');
  assert.ok(found);
  const selection = adaptSelection(found.def, defaultSelection(found.def), [
    { op: 'set_param', key: 'item', value: "O'Neil 打印机" },
    { op: 'set_param', key: 'amount', value: 1200 },
    { op: 'toggle_optional', stepId: 'compare', on: true },
    { op: 'add_from_catalog', catalogStepId: 'legal' },
  ]);
  const roles = [
    { id: 'buyer', name: '采购比价员', department: '采购' },
    { id: 'tax', name: '财务税务', department: '财务' },
  ];
  const binding = bindProcessRoles(found.def, selection, roles, { seatCap: 3, fallbackRoleId: 'general_assistant' });
  assert.ok(binding.available);
  // A day without a time is parsed as midnight UTC, so the workflow is made for the same day by
  // which the process was offered.
  const options = { workflowId: 'wf', now: Date.parse(company.today), rules, regions: company.regions };
  const { workflow } = autofixWorkflow(instantiateProcess(found.def, selection, binding.slotRoles, options));
  assert.deepEqual(compileCheckWorkflow(workflow, { seatCap: 3 }).errors, []);

  const asked: [step: string, role: string | undefined, prompt: string][] = [];
  const orders: unknown[] = [];
  const engine = new WorkflowEngine({ getSeatCap: () => 2, sideEffectLedger: new MemorySideEffectLedger() });
  const executors = scripted({
    llmCall: async (prompt, role, { nodeId }) => {
      asked.push([nodeId, role, prompt]);
      return `${nodeId} done`;
    },
    toolCall: async (tool, input) => orders.push([tool, input]),
  });
  const run = await ended(engine, engine.startRun(workflow, executors));
  assert.deepEqual([run.status, run.error], ['success', undefined]);
  // The order of the calls is left open: the names are sorted before they are compared.
  assert.deepEqual(asked.map(([step]) => step).toSorted(), ['advice', 'compare', 'legal', 'quotes', 'tax']);
  const [, accountant, taxPrompt = ''] = asked.find(([step]) => step === 'tax') ?? [];
  assert.equal(accountant, 'tax');
  // The dot doesn't match a line break, so the rate and the amount must stand on one line, in this
  // order.
  assert.match(taxPrompt, /15 %.*1200/);
  // The scripted model answers with the step's name and "done", so these words show that both
  // results reached the advice.
  assert.match(asked.find(([step]) => step === 'advice')?.[2] ?? '', /compare done 和 tax done/);
  // One order and no more. The amount went in as the number 1200 and arrives as text; the
  // apostrophe in the item arrives unchanged.
  assert.deepEqual(orders, [['erp_order', { item: "O'Neil 打印机", amount: '1200' }]]);
});
