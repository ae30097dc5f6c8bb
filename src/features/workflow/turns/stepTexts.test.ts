/*
 * Checks the texts and tool lists that are prepared for a workflow step: condensing a role prompt,
 * cutting a text at a good place, the briefing, and the picked connectors and skills. The
 * functions are called directly with small literals, without a session or an engine. Expected
 * texts are matched by pattern, so the wording around the matched parts may change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildStepBriefing } from './briefing.ts';
import { nodePickedResourcesNote, resolveNodePickedResources, sessionToolsetsWithPicked } from './pickedResources.ts';
import { condenseRolePromptForWorkflowNode, cutAt } from './rolePrompt.ts';

const filler = (length: number) => 'x'.repeat(length);

test('a long role prompt keeps who the employee is and its rules, and loses examples and templates', () => {
  // The three long fillers alone make 3500 characters, more than the 3000 that are allowed, so
  // something has to go.
  const prompt = [
    'You are a lawyer.',
    `## 背景\n${filler(1700)}`,
    `## 常见问题\n${filler(900)}`,
    `## 示例\n${filler(900)}`,
    '## 合同 [客户名称]\nDear client',
    '### 附录\nof the template',
    '## 输出格式\nShort sentences.',
    '## 规则\n```\n[日期]\n```',
  ].join('\n');
  const condensed = condenseRolePromptForWorkflowNode(prompt);
  assert.ok(condensed.length <= 3000);
  assert.deepEqual(condensed.match(/^#.*/gm), ['## 背景', '## 常见问题', '## 输出格式']);
  assert.match(condensed, /^You are a lawyer\.[\s\S]*已省略 4 个/);
  // Exactly 3000 characters still fit and come back unchanged.
  assert.equal(condenseRolePromptForWorkflowNode(filler(3000)), filler(3000));
});

// All three are cut at 100. The first is cut at the blank line after 60 characters, the second
// after the full stop at 71, which is kept. In the third the only full stop is the second
// character, too early to be used, so the cut falls at 100: 2 + 98.
for (const [where, text, cut] of [
  ['behind a paragraph', `${filler(60)}\n\n${filler(60)}`, filler(60)],
  ['behind a sentence', `${filler(70)}。${filler(60)}`, `${filler(70)}。`],
  ['in the middle of a word', `x。${filler(120)}`, `x。${filler(98)}`],
] as const) {
  test(`a text is cut ${where}`, () => assert.equal(cutAt(text, 100), cut));
}

const step = {
  workflowName: 'Report',
  nodeName: 'Write',
  step: { index: 1, total: 2 },
  pipeline: [
    { idx: 1, name: 'Write', roleId: 'writer', status: 'current' },
    { idx: 2, name: 'Check', roleId: undefined, status: 'pending' },
  ],
  prev: undefined,
  next: { nodeName: 'Check', roleId: 'editor', expectedInputHint: 'Find mistakes' },
} as const;

test('an employee learns its place among the steps, and reads the request once', () => {
  const request = 'A report on what our competitors did last week';
  const brief = { goal: `Do this: ${request}`, triggerMessage: request, roleName: 'Ann', roleLabel: () => 'Bob' };
  const briefing = buildStepBriefing(step, brief);
  // The label function answers "Bob" for every role; the second step has no role and therefore no
  // brackets.
  assert.match(briefing, /▶ 1\. Write \[Bob\] {2}← 你在这\n {2}○ 2\. Check\n/);
  assert.match(briefing, /你是首棒[\s\S]*「Check」（Bob 负责）[\s\S]*Find mistakes/);
  // Two pieces mean one occurrence, although both the goal and the trigger message contain the
  // request.
  assert.equal(briefing.split(request).length, 2);
  // The goal contains the word "short" too, yet so brief a message is still quoted by itself.
  const short = { ...brief, goal: 'A short report', triggerMessage: 'short' };
  assert.match(buildStepBriefing({ ...step, next: undefined }, short), /你是末棒[\s\S]*用户原话）】\nshort\n/);
});

test('an employee hears of picked connectors that work, and gets their tools', () => {
  const config = { picked: { connectorIds: ['crm', 'erp', 'gone'], skillIds: ['letters'] } };
  const connector = (id: string) => {
    // A lookup that throws must count as an unusable connector and not fail the whole step.
    if (id === 'gone') throw new Error('No such connector');
    return { usable: id === 'crm', name: 'Customers' };
  };
  const picked = resolveNodePickedResources(config, { connector });
  assert.match(nodePickedResourcesNote(picked), /^\n\n.*`letters`.*\n.*\n\n.*Customers \(`crm`\)(?![\s\S]*erp)/);
  // The unusable "mcp-erp" is removed although the step's own list names it.
  assert.deepEqual(sessionToolsetsWithPicked(['file', 'mcp-erp'], picked, []), ['file', 'mcp-crm']);
  assert.deepEqual(sessionToolsetsWithPicked(undefined, picked, ['web']), ['web', 'mcp-crm']);
  // With neither an own list nor a usable connector the result stays undefined, and the fallback
  // isn't used.
  assert.equal(sessionToolsetsWithPicked(undefined, { ...picked, connectors: [] }, ['web']), undefined);
});
