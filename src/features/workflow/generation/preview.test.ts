/*
 * Feeds cut-off replies to extractStreamingWorkflowPreview and checks which steps, and which name
 * and description, can already be shown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractStreamingWorkflowPreview } from './preview.ts';

/**
 * The nodes in the thought must not count, the second a is a repeat, and d is cut off. Step b
 * can't be read and is left out, but the brackets in its strings must not end the list before c.
 */
const reply = `<think>"nodes": [{"id": "no"}]</think>
Here it is: {"name": "Offers \\"A\\"", "description": "x", "nodes": [
  {"id": "a", "candidateRoleIds": ["buyer"], "deliverable": " ${'d'.repeat(90)} ", "autoScaleOut": {"enabled": true}, "next": ["b", 3]},
  {"id": "a", "name": "again"},
  {'id': 'b', type: 1, "config": {"list": ["]", "}"]}},
  {"id": "c", "type": "end", "name": " End ", "roleId": "r", "modelTier": "writing",},
  {"id": "d", "na`;

test('shows the steps that are finished so far', () => {
  const { name, description, nodes } = extractStreamingWorkflowPreview(reply);
  assert.deepEqual([name, description], ['Offers "A"', 'x']);
  assert.deepEqual(nodes, [
    {
      id: 'a',
      type: 'llm_call',
      name: 'a',
      roleId: 'buyer',
      deliverable: 'd'.repeat(80),
      autoScaleOut: true,
      next: ['b'],
    },
    { id: 'c', type: 'end', name: 'End', roleId: 'r', modelTier: 'writing' },
  ]);
});

test('shows a name before there are steps', () => {
  assert.deepEqual(extractStreamingWorkflowPreview('{"name": "Offers", "descr'), { name: 'Offers', nodes: [] });
  // A name without its closing quote is not shown yet.
  assert.deepEqual(extractStreamingWorkflowPreview('{"name": "Off'), { nodes: [] });
});
