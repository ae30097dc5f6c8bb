/*
 * Checks how refusals by company policy are thrown and recorded, and who may let agents use
 * databases on this computer. The audit trail and the stored decision each live on an empty device
 * made for the test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../base/log/auditTrail.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { emptyDevice } from '../accounts/testing/homes.ts';
import { assertAdminGateOpen, checkAdminGate } from './adminGates.ts';
import { Governance } from './governance.ts';
import { LocalDatabases } from './localDatabases.ts';
import { assertNotLocked, forcedValue } from './locks.ts';
import { parseRequirements } from './requirements.ts';

test('what the company locks or closes is refused, and each refusal recorded', () => {
  const close = openAuditTrail(emptyDevice());
  const policy = {
    locked: ['hooks'],
    adminGates: { localAutomation: false },
    rules: { 'browser.policy': { set: [] } },
  };
  const governance = new Governance({ requirements: parseRequirements(policy, 'policy.json').requirements });
  const subject = 'x'.repeat(800);
  // An undefined key is passed over, and a gate the policy doesn't mention counts as open. Neither
  // leaves an entry, since only refusals are recorded.
  assertNotLocked(governance, ['pluginBundles', undefined], { action: 'plugin-bundle.install' });
  assert.equal(checkAdminGate(governance, 'computerUse', { action: 'open' }), undefined);
  assert.deepEqual(listAudit(), []);

  assert.throws(() => assertNotLocked(governance, [undefined, 'hooks'], { action: 'hook.save', subject }), {
    name: 'GovernanceLockedError',
    code: 'GOVERNANCE_LOCKED',
    key: 'hooks',
  });
  assert.throws(() => assertAdminGateOpen(governance, 'localAutomation', { action: 'cron-task.save', actor: 'user' }), {
    code: 'ADMIN_GATE_CLOSED',
    gate: 'localAutomation',
  });
  const entries = listAudit().map(({ actor, action, reason, result, source }) => [
    actor,
    action,
    reason,
    result,
    source,
  ]);
  // The trail lists the newest entry first, hence the reversal. For a closed gate the attempted
  // action becomes the reason.
  assert.deepEqual(entries.reverse(), [
    ['user', 'hook.save', '企业策略锁定：hooks', 'deny', 'requirements'],
    ['user', 'admin-gate.localAutomation', 'cron-task.save', 'deny', 'requirements'],
  ]);
  // The last entry is the oldest, the refused hook, whose subject of 800 characters was cut to
  // 500.
  assert.equal(listAudit().at(-1)?.subject?.length, 500);
  // The first key has no forced value, so the second answers; an empty list still counts as
  // forced.
  assert.deepEqual(forcedValue(governance, ['browserPolicy', 'browser.policy']), { key: 'browser.policy', value: [] });
  close();
});

test('only the main account lets agents use databases on this computer', () => {
  const scope = new AccountScope(emptyDevice());
  let user = { id: '7', phone: ' 13800000000 ', masterPhone: '139' };
  // The user is asked for at each call, so assigning "user" changes who is signed in. Every new
  // instance shares the scope, which lets later reads show what was stored.
  const open = () => new LocalDatabases({ scope, currentUser: () => user, now: () => 5 });
  assert.throws(() => open().setDbLoopbackAllowed(true), { code: 'OWNER_REQUIRED' });
  user = { ...user, masterPhone: '' };
  const databases = open();
  // Only true itself allows. "yes" becomes false, which equals what already holds, so nothing is
  // written.
  assert.deepEqual(databases.setDbLoopbackAllowed('yes'), { allowLoopback: false, changed: false });
  assert.deepEqual(databases.variables(), {});
  assert.deepEqual(databases.setDbLoopbackAllowed(true), { allowLoopback: true, changed: true });
  assert.deepEqual(open().readDbLoopbackPolicy(), { allowLoopback: true, updatedAt: 5, updatedBy: '13800000000' });
  assert.deepEqual(open().variables(), { QUORVANE_DB_ALLOW_LOOPBACK: '1' });
});
