/*
 * Checks that tool names keep to the characters and the length allowed, stay distinct where
 * cleaning or cutting would merge them, and are all listed by agentToolSuffixes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agentToolName, agentToolSuffixes, MAX_AGENT_TOOL_NAME, sanitizeMcpComponent } from './connectorToolNames.ts';

for (const [given, component] of [
  ['github', 'github'],
  ['my.crm__v2', 'my_crm_v2'],
  ['__list issues!', 'list_issues'],
  ['read-file', 'read-file'],
] as const) {
  test(`"${given}" is called ${component}`, () => assert.equal(sanitizeMcpComponent(given), component));
}

test('names without Latin letters stay apart', () => {
  const names = ['查询订单', '取消订单'].map((tool) => agentToolName('erp', tool));
  assert.match(names[0] ?? '', /^mcp__erp__[0-9a-f]{8}$/);
  assert.notEqual(names[0], names[1]);
});

test('a long name is cut to what the agent takes, and all its forms are known', () => {
  const tool = 'list_'.repeat(40);
  const name = agentToolName('crm', tool);
  assert.equal(name.length, MAX_AGENT_TOOL_NAME);
  assert.notEqual(name, agentToolName('crm', `${tool}more`));
  assert.ok(agentToolSuffixes('crm', tool).some((suffix) => name === `mcp__crm__${suffix}`));
  // The whole name, the one cut with its hash, and the one with a hash of id and tool. For get the
  // first two are the same, so two remain.
  assert.equal(agentToolSuffixes('crm', tool).length, 3);
  assert.match(agentToolSuffixes('crm', 'get').join(), /^get,get_[0-9a-f]{8}$/);
});
