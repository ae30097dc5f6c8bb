/*
 * Checks which needs come out of a step's settings, written as texts, as records or implied by the
 * tools it names. Needs are compared by key and in order, so duplicates and invalid entries show
 * up as differences. What customers give is tested apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { customerItemsOf, requirementsForNode, type StepNeeds } from './ofStep.ts';
import { requirementKey } from './requirement.ts';

/**
 * In the first case "no" is dropped for its small letters and "sales" for having no kind. In the
 * second, two spellings of the same connector become one need, and the customer's item is left
 * out. The last shows that an empty declaration still outranks the toolsets.
 */
const cases: readonly (readonly [what: string, config: StepNeeds, keys: readonly string[]])[] = [
  [
    'texts',
    { requires: ['mail', 'connector:crm', 'env:KEY,no, TOKEN', 'command:jq', 'python:yaml.nodes', 'sales'] },
    [...['mail', 'connector:crm', 'env:KEY,TOKEN', 'command:jq', 'python:yaml']],
  ],
  [
    'records',
    {
      requires: [
        { kind: 'data_source', id: ' sales ' },
        { kind: 'credential', service: 'connector:crm' },
        { kind: 'connector', id: 'crm' },
        { kind: 'connector', id: '../x' },
        { kind: 'customer_input', id: 'a', items: ['合同号'] },
        7,
      ],
    },
    ['data_source:sales', 'connector:crm'],
  ],
  [
    'the tools that it names',
    {
      toolsets: ['web', 'mcp-crm', 'mcp-desktop-bridge'],
      tools: ['mcp__mail__send', { name: 'mcp_crm_list' }, 'read'],
    },
    ['connector:crm', 'connector:mail'],
  ],
  ['nothing, though it names tools', { requires: [], toolsets: ['mcp-crm'] }, []],
];
for (const [what, config, keys] of cases) {
  test(`a step needs what it declares by ${what}`, () => {
    assert.deepEqual(requirementsForNode({ config }).map(requirementKey), keys);
  });
}

test('what customers give is known apart, each once', () => {
  const asked = (id: string, items: readonly unknown[]) => ({ kind: 'customer_input', id, items });
  // The text form carries no items, so "customer_input:c" adds nothing.
  const requires = [asked('a', ['合同号', ' ', 3]), asked('b', ['报价单 ', '合同号']), 'customer_input:c'];
  assert.deepEqual(customerItemsOf({ requires }), ['合同号', '报价单']);
});
