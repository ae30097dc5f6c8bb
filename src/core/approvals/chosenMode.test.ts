/*
 * Checks that the chosen mode, the level derived from it and the rule engine stay in step, using
 * real choice files in temporary account folders. Choices come in through the setters or are
 * written straight to a file, and company limits come from a stub whose decision a test swaps. The
 * engine learns of a change only through a setter or a listener, while mode() and level() read
 * afresh, so some checks leave the engine out. The last test covers the saved rules for unattended
 * jobs.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AccountScope } from '../accounts/accountScope.ts';
import type { CompanyDecision } from '../accounts/companyRules.ts';
import { ChosenMode } from './chosenMode.ts';
import { ApprovalEngine } from './ruleEngine.ts';
import { UnattendedPolicy } from './unattended.ts';

/**
 * Each call makes a folder of its own, so no choice saved by one test is found by another.
 */
const newScope = () => new AccountScope(mkdtempSync(join(tmpdir(), 'account-')));

test('the rule engine follows the newer choice, each account its own', () => {
  const scope = newScope();
  const engine = new ApprovalEngine();
  using chosen = new ChosenMode(scope, engine);
  assert.deepEqual([chosen.mode(), engine.getAutomationLevel()], ['expert', 'full-auto']);
  chosen.setMode('plan');
  assert.deepEqual([chosen.mode(), engine.getAutomationLevel()], ['plan', 'strict']);
  // 9e15 lies far beyond the present time in milliseconds, so this file counts as newer than the
  // mode saved just before. Nothing tells the engine about it, which is why the next check asks
  // only the chosen mode.
  writeFileSync(scope.accountPath('automation-level.json'), JSON.stringify({ level: 'rule-based', updatedAt: 9e15 }));
  assert.deepEqual([chosen.mode(), chosen.level()], ['craft', 'rule-based']);
  // The other account has no saved choice, so the switch brings the engine back to the level of
  // the initial mode.
  scope.setActiveAccountKey('another');
  assert.equal(engine.getAutomationLevel(), 'full-auto');
});

test('nobody goes beyond what the company allows, and choices are back when it allows more', () => {
  // Swapping this variable changes what decisionOn gives at once, but the engine follows only
  // after tell() or a setter.
  let decision: CompanyDecision = { allowed: ['ask', 'craft'], usual: 'ask', policy: 'policy.json' };
  let tell = () => {};
  const onChange = (listener: () => void) => {
    tell = listener;
    return () => {};
  };
  const engine = new ApprovalEngine();
  using chosen = new ChosenMode(newScope(), engine, { decisionOn: () => decision, onChange });
  assert.deepEqual([chosen.mode(), engine.getAutomationLevel()], ['ask', 'strict']);
  const refusal = { code: 'MODE_NOT_ALLOWED', message: /policy\.json/ };
  assert.throws(() => chosen.setMode('expert'), refusal);
  assert.throws(() => chosen.setLevel('full-auto'), refusal);
  decision = {};
  chosen.setMode('expert');
  // The saved "expert" stays in its file under the limit and is merely reported as "craft", so it
  // is back below without being chosen again.
  decision = { allowed: ['ask', 'craft'] };
  tell();
  assert.deepEqual([chosen.mode(), engine.getAutomationLevel()], ['craft', 'rule-based']);
  decision = {};
  tell();
  assert.deepEqual([chosen.mode(), engine.getAutomationLevel()], ['expert', 'full-auto']);
});

test('a choice that nobody knows is not full automation', () => {
  const scope = newScope();
  writeFileSync(scope.accountPath('interaction-mode.json'), JSON.stringify({ mode: 'autopilot', updatedAt: 1 }));
  using chosen = new ChosenMode(scope, new ApprovalEngine());
  // The unknown mode gives the level "strict", and the mode is then derived from that level.
  assert.deepEqual([chosen.mode(), chosen.level()], ['craft', 'strict']);
});

test('the actions for unattended jobs stay as they were when one of the new ones is wrong', () => {
  const scope = newScope();
  new UnattendedPolicy(scope).save(['Bash(npm test*)']);
  const policy = new UnattendedPolicy(scope);
  // One rule is valid and one is blank: the list is refused as a whole, so "Bash(ls)" must not be
  // kept either.
  assert.throws(() => policy.save(['Bash(ls)', ' ']), { code: 'INVALID_APPROVAL_RULE' });
  assert.deepEqual(policy.preauthorized(), ['Bash(npm test*)']);
});
