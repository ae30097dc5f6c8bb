/*
 * Runs a contract step through the real engine with scripted model answers. It shows how the parts
 * meet: the directive follows the goal in the prompt, a rejected answer leads to a second prompt
 * that names the problem, and data declared unavailable end the run without another attempt.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WorkflowEngine } from '../engine/engine.ts';
import { ended, scripted, workflowOf } from '../engine/testing/scripted.ts';

/**
 * The step has no output schema; its `sum_equals` rule alone makes it a contract step.
 */
const workflow = workflowOf({
  start: [['sum'], 'start'],
  sum: [
    ['end'],
    'llm_call',
    {
      goal: 'Sum up the offers.',
      dataSource: { kind: 'upload' },
      inputs: [{ from: 'param', key: 'offers' }],
      acceptance: [{ kind: 'sum_equals', parts: 'rows[].price', total: 'total' }],
    },
  ],
});

/** Runs the step with these answers, one for each attempt. */
async function sumOffers(...answers: readonly object[]) {
  const engine = new WorkflowEngine();
  const prompts: string[] = [];
  // The prompt is stored before the answer is chosen, so the first call reads index 0.
  const llmCall = async (prompt: string) => {
    prompts.push(prompt);
    return `Here you are.\n===DATA===\n${JSON.stringify(answers[prompts.length - 1])}\n===END_DATA===`;
  };
  const run = engine.startRun(workflow, scripted({ llmCall }), { offers: 'A;12.5\nB;7.5' });
  return { run: await ended(engine, run), prompts };
}

/**
 * 12.5 + 7.5 = 20, so a total of 21 fails and 20 passes.
 */
const rows = [{ price: 12.5 }, { price: 7.5 }];

test('a wrong total is sent back once, with what is wrong', async () => {
  const { run, prompts } = await sumOffers({ rows, total: 21 }, { rows, total: 20 });
  assert.equal(run.status, 'success', run.error);
  // The variable must hold the data of the accepted second attempt.
  assert.deepEqual(run.checkpoint?.variables.node_sum_data, { rows, total: 20 });
  assert.match(
    prompts[0] ?? '',
    /^Sum up the offers\.\n\n【数据要求.*\n[\s\S]*【输入数据】\noffers:\nA;12\.5\nB;7\.5$/,
  );
  assert.match(prompts[1] ?? '', /rows\[\]\.price 各项之和必须等于 total，实际是 20 ≠ 21\n/);
});

test('without the data the run ends at once and says what is missing', async () => {
  const { run, prompts } = await sumOffers({ data_unavailable: true, reason: 'no offers' });
  assert.equal(prompts.length, 1);
  assert.match(run.error ?? '', /「sum」拿不到真实数据：no offers。/);
});
