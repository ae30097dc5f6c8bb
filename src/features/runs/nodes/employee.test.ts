/*
 * Builds an Attempt around a workflow with a single model step, asks employeeFor who does it, and
 * compares the connectors among the resulting toolsets. The cases vary the step's config and the
 * connectors chosen for the task.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeConfig } from '../../workflow/document/definition.ts';
import { workflowOf } from '../../workflow/engine/testing/scripted.ts';
import { Attempt } from './attempt.ts';
import { employeeFor } from './employee.ts';
import { scriptedNeeds, scriptedRun } from './testing/scriptedRun.ts';

// Columns are the title, the step's config, the chosen connectors and the expected ones. Nothing
// chosen and an empty choice differ: the first sets no limit, the second gives none.
for (const [what, config, chosen, connectors] of [
  ['all where nobody chose any', {}, undefined, undefined],
  ['those of its task', {}, ['crm'], ['mcp-crm']],
  ['none where people want none', {}, [], []],
  [
    'what it can’t do without, beside its own tools',
    { toolsets: ['file'], requires: ['connector:crm'] },
    undefined,
    ['mcp-crm'],
  ],
  ['both', { toolsets: ['file'], requires: ['connector:crm'] }, ['mail'], ['mcp-mail', 'mcp-crm']],
] as const) {
  test(`a step has the connectors that it may use: ${what}`, () => {
    const workflow = workflowOf({ start: [['a'], 'start'], a: [['end'], 'llm_call', { ...config } as NodeConfig] });
    const { options } = scriptedRun(workflow, undefined, { chosenConnectors: () => chosen });
    const attempt = new Attempt(
      scriptedNeeds(() => ''),
      options,
    );
    const { toolsets } = employeeFor(attempt, { nodeId: 'a', nodeName: 'A', roleId: 'writer' });
    // Undefined toolsets stay undefined here, which keeps "no limit" apart from an empty list. The
    // desktop bridge shares the prefix but isn't what these cases are about.
    const given = toolsets?.filter((name) => name.startsWith('mcp-') && name !== 'mcp-desktop-bridge');
    assert.deepEqual(given, connectors);
  });
}
