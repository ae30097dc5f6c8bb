/*
 * Checks the gate alone first, then the way of a step from the lookup of its tool through the gate
 * up to its run. The rules come from a real engine shared by the tests, while fakes answer at once
 * in place of a person. Whether a fake says yes or no is chosen so that the outcome shows who
 * decided.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalAsk } from '../../../core/approvals/gate/ask.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import { ApprovalEngine } from '../../../core/approvals/ruleEngine.ts';
import { RunMasking } from '../../../core/company-data/masking.ts';
import { gateWorkflowToolCall, type WorkflowToolCall } from './gate.ts';
import { runToolStep, type WorkflowTool, WorkflowTools } from './register.ts';

const approvalRules = new ApprovalEngine();
// `reboot now` falls under the first rule and is refused unasked; `make all` falls under the
// second and is asked about even in expert mode.
approvalRules.setExecPolicyProvider(() => [
  { id: 'no', pattern: ['reboot'], decision: 'forbidden', source: 'user' },
  { id: 'ask', pattern: ['make'], decision: 'prompt', source: 'user' },
]);

/** Says what became of the call, and how a person was asked. */
async function judged(mode: ConversationMode, toolName: string, input = {}, more: Partial<WorkflowToolCall> = {}) {
  const asked: ApprovalAsk[] = [];
  const approvalGate = {
    requestApproval: async (ask: ApprovalAsk) => {
      // The answer is yes each time, so a `false` from `judged` is the gate's own refusal.
      asked.push(ask);
      return true;
    },
  };
  const { allowed } = await gateWorkflowToolCall({ approvalRules, approvalGate }, { mode, toolName, input, ...more });
  // `[true]` means let through unasked, `[true, 'elevated']` asked once at that level and
  // approved.
  return [allowed, ...asked.map(({ level }) => level)];
}

for (const [what, mode, toolName, input, outcome] of [
  ['writing, in a read-only run', 'plan', 'write_file', { path: 'a' }, [false]],
  ['reading a secret, in a read-only run', 'plan', 'read_file', { path: '~/.ssh/id_rsa' }, [true, 'elevated']],
  ['writing, in the usual mode', 'craft', 'write_file', { path: 'a' }, [true]],
  ['publishing, even in the freest mode', 'expert', 'social_ops_publish', { text: 'x' }, [true, 'elevated']],
  ['a dangerous command, even in the freest mode', 'expert', 'terminal', { command: 'rm -rf /' }, [true, 'elevated']],
  ['a command that the company is asked about', 'expert', 'terminal', { command: 'make all' }, [true, 'normal']],
  ['what the company forbids', 'expert', 'terminal', { command: 'reboot now' }, [false]],
] as const) {
  test(`${what}: ${outcome.join(', ')}`, async () => assert.deepEqual(await judged(mode, toolName, input), outcome));
}

test("a read-only run reads the company's data unasked", async () => {
  // The tool's own `access` reaches the gate here, as it would from `runToolStep`.
  assert.deepEqual(await judged('plan', 'data.db_query', { sql: 'select 1' }, { access: 'read' }), [true]);
});

test("what the rules can't judge, a person does", async () => {
  const broken = {
    evaluate: () => {
      throw new Error('no rules');
    },
  };
  const call = { mode: 'expert', toolName: 'write_file', input: {} } as const;
  // Expert mode isn't read-only, so this no is what makes the outcome false; had the failing rules
  // counted as leave, it would be true.
  const approvalGate = { requestApproval: async () => false };
  const { allowed } = await gateWorkflowToolCall({ approvalRules: broken, approvalGate }, call);
  assert.equal(allowed, false);
});

test('a step runs registered tools only, and none that was refused', async () => {
  const ran: string[] = [];
  const tool: WorkflowTool = { access: 'write', run: async () => ran.push('sent'), describe: () => 'sent' };
  const workflowTools = new WorkflowTools();
  workflowTools.register('sms_send', tool);
  const approvalGate = { requestApproval: async () => false };
  const needs = { approvalRules, approvalGate, workflowTools, masking: new RunMasking(() => null) };
  const step = { runId: 'run', nodeId: 'step', signal: new AbortController().signal };
  const run = (toolName: string) => runToolStep(needs, { toolName, input: {}, mode: 'expert', step });
  // Registered, so it passes the lookup and fails at the gate; the next two fail in `get`, before
  // anyone is asked.
  await assert.rejects(run('sms_send'), { code: 'TOOL_REFUSED' });
  await assert.rejects(run('write_file'), { code: 'TOOL_NEEDS_EMPLOYEE' });
  // Plain objects inherit a property of this name, so a lookup in one would wrongly find
  // something.
  await assert.rejects(run('constructor'), { code: 'TOOL_NOT_REGISTERED' });
  // The refusal has to come before `run`, not after it.
  assert.deepEqual(ran, []);
});
