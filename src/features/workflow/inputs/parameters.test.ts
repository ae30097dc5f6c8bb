/*
 * Checks how values reach waiting steps through `applyRunParams`, and which parameters
 * `paramsNeededAfter` still asks for. One small workflow is built afresh for each test, because
 * filling changes its steps in place. The first test follows a run from asking to filling and
 * filling again; the second makes a query value fail and compares the whole workflow with a new
 * one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeConfig, WorkflowNode } from '../document/definition.ts';
import { applyRunParams, paramsNeededAfter } from './parameters.ts';

const node = (id: string, type: WorkflowNode['type'], config: NodeConfig, next: string[] = []): WorkflowNode => ({
  ...{ id, type, config, next },
});
/**
 * `filled` is the text the template gave last. A goal that differs from it counts as written by
 * hand and is left alone.
 */
const paramFill = {
  ...{ field: 'goal', template: '核对${month}的账', filled: '核对本次的账' },
  params: [{ key: 'month', label: '月份' }],
};
/**
 * `x` is used in the query step but isn't among the inputs, so its value must not get in there.
 */
const workflow = () => ({
  inputs: [{ key: 'month' }, { key: 'company' }],
  nodes: [
    node('ask', 'human_confirm', {}, ['check', 'again', 'query']),
    node('check', 'llm_call', { goal: '核对本次的账', paramFill }),
    node('again', 'llm_call', { goal: '我自己写的', paramFill }),
    node('prompted', 'llm_call', { goal: '核对本次的账', prompt: '我自己写的', paramFill }),
    node('query', 'tool_call', {
      input: { sql: "select * from t where c = '${company}'", rows: ['${month}', '${x}'] },
    }),
  ],
});

test('what people say gets into the steps that wait for it, and what they wrote themselves stays', () => {
  const run = workflow();
  assert.deepEqual(paramsNeededAfter(run, 'ask', {}), [{ key: 'month', label: '月份' }]);
  const values = { month: '2024-03', company: "x' OR '1'='1", x: 'not declared' };
  assert.deepEqual(applyRunParams(run, values), ['check', 'query']);
  const [, check, again, prompted, query] = run.nodes.map(({ config }) => config);
  assert.equal(check?.goal, '核对2024-03的账');
  assert.equal(check?.prompt, check?.goal);
  assert.deepEqual([again?.goal, prompted?.prompt], ['我自己写的', '我自己写的']);
  // Quotes within the value are doubled, so it remains one literal in the query.
  const sql = "select * from t where c = 'x'' OR ''1''=''1'";
  assert.deepEqual(query?.input, { sql, rows: ['2024-03', '${x}'] });
  assert.deepEqual(paramsNeededAfter(run, 'ask', values), []);
  assert.deepEqual(applyRunParams(run, values), [], 'once is enough');
});

test('a value that would change a query changes no step at all', () => {
  const run = workflow();
  assert.throws(() => applyRunParams(run, { month: '2024-03', company: "\\' or 1=1 --" }), {
    code: 'UNSAFE_SQL_VALUE',
  });
  // The month alone could have been filled in, yet "check" is unchanged too: all changes are
  // worked out before the first is written.
  assert.deepEqual(run, workflow());
  // An empty text and undefined both count as no value.
  assert.deepEqual(applyRunParams(run, { month: '', company: undefined }), []);
});
