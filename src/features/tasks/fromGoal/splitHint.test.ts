/*
 * Checks the order of steps and the places of the cuts on small made-up workflows. Each is a plain
 * row between a start and a summary step, with extra links where a test needs results that cross a
 * cut.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import { planSplitSegments, stepOrder } from './splitHint.ts';

/** Steps 1 to `count` in a row; `more` leads further ones on. */
function workflowOf(count: number, more: Readonly<Record<string, readonly string[]>> = {}) {
  const step = (number: number): WorkflowNode => {
    const id = `${number}`;
    return { id, type: 'llm_call', next: [number < count ? `${number + 1}` : 'pm', ...(more[id] ?? [])] };
  };
  const nodes: WorkflowNode[] = [
    { id: 'end', type: 'end', next: [] },
    { id: 'start', type: 'start', next: ['1'] },
    ...Array.from({ length: count }, (_, at) => step(at + 1)),
    { id: 'pm', type: 'llm_call', next: ['end'], config: { isSystemPmo: true } },
  ];
  return { nodes };
}

test('steps stand in the order of work, without the summary and what leads back', () => {
  const { nodes } = workflowOf(3);
  assert.deepEqual(
    stepOrder(nodes.toReversed()).map(({ id }) => id),
    ['1', '2', '3'],
  );
  // A step that leads to itself waits for itself, so it is never next and drops out.
  assert.deepEqual(stepOrder([{ id: 'a', type: 'llm_call', next: ['a'] }]), []);
});

test('a workflow is cut in near equal parts where the fewest results cross', () => {
  assert.equal(planSplitSegments(workflowOf(10), 10), undefined);
  // Two parts are needed, and the ideal cut is 5.5 rounded to 6. One result crosses at each place
  // nearby, so the distance decides.
  assert.deepEqual(planSplitSegments(workflowOf(11), 10), [
    { first: '1', last: '6', steps: 6 },
    { first: '7', last: '11', steps: 5 },
  ]);
  // Steps 5 and 6 also give their results to step 8.
  const crossed = workflowOf(11, { 5: ['8'], 6: ['8'] });
  // Cutting after step 6 would now cross three links, after 4 or 8 only one. Both lie two from the
  // ideal, and the smaller place wins, which gives 4 and 7.
  assert.deepEqual(
    planSplitSegments(crossed, 10)?.map(({ steps }) => steps),
    [4, 7],
  );
  // 45 steps at 20 each need three parts, since 2.25 is rounded up.
  const parts = planSplitSegments(workflowOf(45), 20)?.map(({ steps }) => steps) ?? [];
  assert.deepEqual([parts.length, Math.max(...parts) <= 20], [3, true]);
});
