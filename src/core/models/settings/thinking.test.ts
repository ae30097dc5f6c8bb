/*
 * Checks from tables of cases how a task gets its thinking level, how a requested level is fitted
 * to a model, and how a workflow node is sorted into a kind of task. The test titles are built
 * from the rows, so a failure names its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clampThinkingLevel, classifyWorkflowNodeTask, resolveTaskThinkingLevel } from './thinking.ts';

/**
 * Without arguments the model reasons but lists no level, which ends in "off".
 */
const taking = (...reasoningLevels: string[]) => ({ reasoning: true, reasoningLevels });

// plan_mode wants "medium"; between "low" and "high" it gets the highest. group_reply wants "off"
// and, where that is missing, gets the lowest.
for (const [task, capabilities, level] of [
  ['plan_mode', taking('low', 'high'), 'high'],
  ['workflow_implement', taking('off', 'high'), 'high'],
  ['group_reply', taking('low', 'medium'), 'low'],
  ['group_reply', taking('off', 'low'), 'off'],
  ['unheard of', taking('low', 'medium', 'high'), 'high'],
  ['single_chat', taking('off'), 'off'],
  ['single_chat', { reasoning: false, reasoningLevels: ['high'] }, 'off'],
] as const) {
  test(`"${task}" on a model that takes ${capabilities.reasoningLevels.join(', ')} thinks "${level}"`, () => {
    assert.equal(resolveTaskThinkingLevel(task, capabilities), level);
  });
}

// "extreme" is no known level and counts as "medium".
for (const [requested, capabilities, level] of [
  ['high', taking('low', 'medium'), 'medium'],
  ['low', taking('high'), 'high'],
  ['extreme', taking('low', 'medium', 'high'), 'medium'],
  ['high', taking(), 'off'],
] as const) {
  test(`"${requested}" becomes "${level}" where there is ${capabilities.reasoningLevels.join(', ') || 'no level'}`, () => {
    assert.equal(clampThinkingLevel(requested, capabilities), level);
  });
}

// "airplane planner" holds no whole word "plan", so its goal decides. "部署方案" fits two word lists,
// and the earlier one wins.
for (const [node, kind] of [
  [{ name: 'Review and plan', goal: 'deploy' }, 'workflow_design'],
  [{ name: '部署方案' }, 'workflow_implement'],
  [{ name: ' ', goal: 'Run it' }, 'workflow_implement'],
  [{ name: 'airplane planner', goal: '需求分析' }, 'workflow_design'],
  [{ name: 'Prefix', goal: '' }, 'workflow_implement'],
  [{ name: '设计', isProjectManager: true }, 'pm_summary'],
] as const) {
  test(`a node ${JSON.stringify(node)} counts as "${kind}"`, () => {
    assert.equal(classifyWorkflowNodeTask(node), kind);
  });
}
