/*
 * Checks what `askForAgent` answers for a workflow's session in the mode "expert" when no person
 * responds: a plain test command is allowed, while calls that reach the world outside are refused.
 * The session must be registered first, as otherwise the request would go to the gate unchanged.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { registerWorkflowApprovalSession } from '../../../core/approvals/workflowScope.ts';
import { setUnattendedReleaseMs } from '../turns/unattended.ts';
import { askForAgent } from './permissions.ts';

const gate = new ApprovalGate();
gate.configureApprovalGate({ broadcast: () => {} });
let release = () => {};
before(() => {
  // The two cases that need a person each last this long, as only the timeout ends them.
  setUnattendedReleaseMs(() => 1000);
  release = registerWorkflowApprovalSession('shards-1', { runId: 'wfrun_1', permissionMode: 'expert' });
});
after(() => release());

for (const [toolName, subject, isAsked] of [
  ['terminal', 'npm test', false],
  ['terminal', 'curl -X POST https://shop.example/orders -d @order.json', true],
  ['mcp__crm__update_contact', 'Ann', true],
] as const) {
  test(`in the freest mode a helper ${isAsked ? 'needs a person' : 'needs nobody'} for ${toolName} "${subject}"`, async () => {
    const callInput = toolName === 'terminal' ? { command: subject } : { to: subject };
    const call = { toolName, subject, callInput, cwd: '/work' } as const;
    const answer = askForAgent(gate)({ ...call, level: 'normal', reason: '', sessionId: 'shards-1' });
    // Nobody comes: then it is a no.
    assert.equal(await answer, !isAsked);
  });
}
