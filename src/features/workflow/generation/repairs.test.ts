/*
 * Builds small workflow graphs from one line per step, runs the repairs and the lane optimizer on
 * them, and compares the outcome with equally short lines. The functions under test change the
 * workflow they are given, so several tests look at the graph afterwards as well as at the
 * returned value. `workflowOf` turns lines into steps, and `edges` turns steps back into lines
 * without their names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeType, WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { optimizeWorkflowParallelism } from './lanes.ts';
import { connectDisconnectedNodes, stripUnrequestedPublishNodes, stripUnrequestedSummaryNodes } from './repairs.ts';

/** "write: 写初稿 > publish" is a step, its name and what follows it. "pm" sums up; other first words name the type. */
function workflowOf(...lines: readonly string[]): WorkflowDefinition {
  const types: Readonly<Record<string, NodeType>> = { start: 'start', end: 'end', branch: 'branch' };
  const nodes = lines.map((line): WorkflowNode => {
    const [, id = '', name = id, next = ''] = /^(\w+)(?:: ([^>]+?))?(?: > (.*))?$/.exec(line) ?? [];
    const config = id === 'pm' ? { isSystemPmo: true } : {};
    // Splitting an empty text gives one empty id; the filter drops it, so a step without followers
    // gets an empty list.
    return { id, type: types[id] ?? 'llm_call', name, next: next.split(' ').filter(Boolean), config };
  });
  return { id: 'w', name: 'w', version: 1, nodes };
}
const edges = ({ nodes }: WorkflowDefinition) => nodes.map(({ id, next }) => [id, ...next].join(' '));

test('a step that nothing leads to comes after the nearest one before it, and loose ends lead to the summary', () => {
  const workflow = workflowOf('start > facts', 'facts > draft', 'draft', 'check', 'pm > end', 'end');
  // `check` is listed twice because it is touched twice: `draft`, the nearest step before it, now
  // leads to it, and then its own loose end is led to `pm`.
  assert.deepEqual(connectDisconnectedNodes(workflow), ['check', 'check']);
  assert.deepEqual(edges(workflow), ['start facts', 'facts draft', 'draft check', 'check pm', 'pm end', 'end']);
});

test('lost steps that follow each other are joined where they begin', () => {
  const workflow = workflowOf('start > facts', 'facts > end', 'second > end', 'first > second', 'end');
  // `second` is lost too and listed earlier, but `first` leads to it. Joining `first` to `facts`
  // therefore makes both reachable, and one id is enough.
  assert.deepEqual(connectDisconnectedNodes(workflow), ['first']);
  assert.deepEqual(edges(workflow), ['start facts', 'facts end first', 'second end', 'first second', 'end']);
});

test('a branch keeps its two ways', () => {
  const workflow = workflowOf('start > branch', 'branch > facts end', 'lost > end', 'facts > end', 'end');
  connectDisconnectedNodes(workflow);
  // The branch is the nearest step before `lost`, yet it is passed over, and `start` gets the
  // second way instead.
  assert.deepEqual(edges(workflow), ['start branch lost', 'branch facts end', 'lost end', 'facts end', 'end']);
});

const chain = [
  'start > facts',
  'facts > write',
  'write: 写文章 > publish',
  'publish: 发布到公众号 > pm',
  'pm > end',
  'end',
];

// The last number is how many steps go. A branch that nothing leads to is enough to keep
// everything, as only plain chains are changed; the press release stays because 发布 followed by 会
// doesn't count as publishing.
for (const [what, lines, request, removed] of [
  ['nobody asked for it', chain, '写一篇文章', 1],
  ['somebody asked for it', chain, '写一篇文章并发布', 0],
  ['the workflow has branches', [...chain, 'branch > facts end'], '写一篇文章', 0],
  ['it is the only work', ['start > publish', 'publish: 发布 > end', 'end'], '写一篇文章', 0],
  [
    'the step writes a press release',
    ['start > facts', 'facts > write', 'write: 写发布会新闻稿 > end', 'end'],
    '写稿',
    0,
  ],
] as const) {
  test(`a step that publishes ${removed ? 'goes' : 'stays'} when ${what}`, () => {
    const workflow = workflowOf(...lines);
    assert.equal(stripUnrequestedPublishNodes(workflow, request), removed);
    if (removed) assert.ok(edges(workflow).includes('write pm'));
  });
}

test('a summary goes only where one step is enough', () => {
  const lines = ['start > open', 'open: 打开 > sum', 'sum: 汇总结果 > end', 'end'];
  // Each call gets a new workflow. On the chain already shortened to one working step, the second
  // call would give 0 whatever the request says.
  assert.equal(stripUnrequestedSummaryNodes(workflowOf(...lines), '打开浏览器'), 1);
  assert.equal(stripUnrequestedSummaryNodes(workflowOf(...lines), '写一篇文章'), 0);
});

test('machines take turns, this one among them, and no edge changes', () => {
  const workflow = workflowOf('start > a b c', 'a > d', 'b > d', 'c > d', 'd > e', 'e > end', 'end');
  const before = edges(workflow);
  const team = { maxParallelWidth: 2, cluster: true, onlineMachineIds: ['A', 'B'] };
  assert.deepEqual(optimizeWorkflowParallelism(workflow, team), {
    ...{ fanoutPoints: 1, maxWidth: 3, distributedNodes: 5, overWidth: true },
  });
  const places = workflow.nodes.flatMap(({ config }) => config?.targetMachine ?? []);
  // In listed order, the five working steps go round A, B and this machine, then begin again. The
  // start and the end have no machine and drop out of the list.
  assert.deepEqual(places, ['A', 'B', 'local', 'A', 'B']);
  assert.deepEqual(edges(workflow), before);
});
