/*
 * Calls the approval commands as a page does and checks them against a real gate, rule engine,
 * chosen mode and unattended policy. Each test builds its own set over a new temporary folder, so
 * nothing that one saves reaches another.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../../accounts/accountScope.ts';
import { ChosenMode } from '../chosenMode.ts';
import { ApprovalEngine } from '../ruleEngine.ts';
import { UnattendedPolicy } from '../unattended.ts';
import { registerApprovalCommands } from './commands.ts';
import { ApprovalGate } from './gate.ts';
import type { ApprovalRequest } from './request.ts';

function openCommands() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'account-')));
  const [gate, engine] = [new ApprovalGate(), new ApprovalEngine()];
  const { registry, ask } = openRegistry();
  const needs = { gate, engine, chosenMode: new ChosenMode(scope, engine), unattended: new UnattendedPolicy(scope) };
  registerApprovalCommands(registry, needs);
  return { gate, engine, ask };
}

test('a page that missed the push finds the request and answers it', async () => {
  const { gate, ask } = openCommands();
  const answer = gate.requestApproval({ toolName: 'Bash', subject: 'ls', level: 'normal', reason: '' });
  let request: ApprovalRequest | undefined;
  // The gate judges a request before it lists it, so the list may be empty at first. Waiting on
  // setImmediate between tries lets that work go on; a loop without it would starve the judging.
  while (!request) {
    await new Promise(setImmediate);
    [request] = await ask('APPROVAL_LIST_PENDING');
  }
  await ask('APPROVAL_RESPOND', { id: request?.id, decision: 'allow_once' });
  assert.equal(await answer, true);
});

test('modes and lists that make no sense change nothing', async () => {
  const { engine, ask } = openCommands();
  await ask('APPROVAL_SET_MODE', { mode: 'craft' });
  await ask('APPROVAL_UNATTENDED_SET', { preauthorized: ['Bash(ls)'] });
  // The refused calls come after the accepted ones, so the reads below show that the earlier
  // choices outlived them. With the refused calls first, a command that cleared its setting would
  // go unnoticed.
  await assert.rejects(ask('APPROVAL_SET_MODE', { mode: 'autopilot' }), { code: 'UNKNOWN_CHOICE' });
  await assert.rejects(ask('APPROVAL_UNATTENDED_SET', {}), { code: 'INVALID_PAYLOAD' });
  assert.deepEqual([await ask('APPROVAL_GET_MODE'), engine.getAutomationLevel()], ['craft', 'rule-based']);
  assert.deepEqual(await ask('APPROVAL_UNATTENDED_GET'), ['Bash(ls)']);
});
