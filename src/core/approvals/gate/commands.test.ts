import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Handler } from '../../../bridge/handlers.ts';
import type { Window } from '../../../host/index.ts';
import { AccountScope } from '../../accounts/accountScope.ts';
import { ChosenMode } from '../chosenMode.ts';
import { ApprovalEngine } from '../ruleEngine.ts';
import { UnattendedPolicy } from '../unattended.ts';
import { registerApprovalCommands } from './commands.ts';
import { ApprovalGate } from './gate.ts';

function openCommands() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'account-')));
  const [gate, engine, handlers] = [new ApprovalGate(), new ApprovalEngine(), new Map<string, Handler>()];
  const handle = (channel: string, handler: Handler) => {
    handlers.set(channel, handler);
    return () => {};
  };
  const needs = { gate, engine, chosenMode: new ChosenMode(scope, engine), unattended: new UnattendedPolicy(scope) };
  registerApprovalCommands({ handle }, needs);
  const call = async (channel: string, payload?: unknown) => handlers.get(channel)?.({} as Window, payload);
  return { gate, engine, call };
}

test('a page that missed the push finds the request and answers it', async () => {
  const { gate, call } = openCommands();
  const answer = gate.requestApproval({ toolName: 'Bash', subject: 'ls', level: 'normal', reason: '' });
  const [request] = (await call('approval:list-pending')) as { id: string }[];
  await call('approval:respond', { id: request?.id, decision: 'allow_once' });
  assert.equal(await answer, true);
});

test('modes and lists that make no sense change nothing', async () => {
  const { engine, call } = openCommands();
  await call('approval:set-mode', { mode: 'craft' });
  await call('approval:unattended-set', { preauthorized: ['Bash(ls)'] });
  await assert.rejects(call('approval:set-mode', { mode: 'autopilot' }), { code: 'UNKNOWN_MODE' });
  await assert.rejects(call('approval:unattended-set', {}), { code: 'INVALID_PAYLOAD' });
  assert.deepEqual([await call('approval:get-mode'), engine.getAutomationLevel()], ['craft', 'rule-based']);
  assert.deepEqual(await call('approval:unattended-get'), ['Bash(ls)']);
});
