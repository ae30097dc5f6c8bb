/*
 * Asks the company data commands through a registry, as a page would, with real stores in a
 * temporary folder and a fake service that reports a crash and notes its restarts. What varies is
 * the signed-in user: a main account may change grants and the loopback switch, a sub-account is
 * refused. The payload check for residency is called directly, without a registry.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { LocalDatabases } from '../governance/localDatabases.ts';
import { DataAccessLog } from './accessLog.ts';
import { assertResidencySetPayload, registerDataAccessAuditHandlers } from './commands.ts';
import { DataSourceGrants } from './grants.ts';
import { ResidencyPolicies } from './residency.ts';

/**
 * Each call starts from empty stores that share one scope and one user.
 */
function commandsFor(user: unknown) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'company-data-')));
  const currentUser = () => user;
  const restarts: string[] = [];
  const { registry, ask } = openRegistry();
  registerDataAccessAuditHandlers(registry, {
    accessLog: new DataAccessLog(scope),
    grants: new DataSourceGrants({ scope, currentUser }),
    residency: new ResidencyPolicies(scope),
    localDatabases: new LocalDatabases({ scope, currentUser }),
    currentUser,
    yelvoApiProc: {
      // The residency command at the end of the first test fails on this status; a restart still
      // succeeds, as it only notes its reason.
      getStatus: () => 'crashed',
      getBaseUrl: () => '',
      getBearerToken: () => '',
      restart: async (reason = '') => void restarts.push(reason),
    },
    masking: { agentHome: () => '', appConfig: {}, writeUserConfigOverrides: () => {} },
    log: silentLog,
  });
  return { ask, restarts };
}

test('a main account decides; the agent’s service starts anew only when something changed', async () => {
  const { ask, restarts } = commandsFor({ phone: '138', id: 'u1' });
  assert.deepEqual(await ask('DATA_DB_LOOPBACK_SET', { allow: true }), {
    allowLoopback: true,
    changed: true,
    restarted: true,
  });
  // The switch is already on, so the list below still holds a single restart.
  assert.equal((await ask('DATA_DB_LOOPBACK_SET', { allow: true })).restarted, false);
  assert.deepEqual(restarts, ['config']);
  await ask('DATA_SOURCE_GRANTS_SET', { subPhone: ' 139 ', sources: ['db:a'] });
  assert.deepEqual(await ask('DATA_SOURCE_GRANTS_GET'), { grants: { '139': ['db:a'] }, canEdit: true });
  // Each of the two calls sends one list, and the other must be kept.
  await ask('DATA_RESIDENCY_POLICY_SET', { noEgressSources: ['db:a'] });
  const policy = await ask('DATA_RESIDENCY_POLICY_SET', { privateModelHosts: ['a.b'] });
  assert.deepEqual(policy, { noEgressSources: ['db:a'], privateModelHosts: ['a.b'] });
  await assert.rejects(ask('YELVO_API_DB_RESIDENCY_SET', { residency: 'auto' }), /\[YELVO_API_CRASHED\]/);
});

test('a sub-account decides nothing', async () => {
  const { ask } = commandsFor({ phone: '139', masterPhone: '138' });
  assert.deepEqual(await ask('DATA_SOURCE_GRANTS_GET'), { grants: {}, canEdit: false });
  // The account is checked before the phone, so the empty phone doesn't show up as PHONE_MISSING.
  await assert.rejects(ask('DATA_SOURCE_GRANTS_SET', { subPhone: '', sources: null }), { code: 'OWNER_REQUIRED' });
  // The handler has no check of its own; this refusal comes from LocalDatabases.
  await assert.rejects(ask('DATA_DB_LOOPBACK_SET', { allow: true }), { code: 'OWNER_REQUIRED' });
});

// Either field is enough, but one of the wrong type spoils the payload even beside a right one, as
// in the last row.
for (const [payload, isRight] of [
  [{ privateVisionEndpoints: ['a'] }, true],
  [{ residency: 'anything' }, true],
  [{}, false],
  [[], false],
  [{ residency: 1 }, false],
  [{ residency: 'auto', privateVisionEndpoints: [1] }, false],
] as const) {
  test(`${JSON.stringify(payload)} is ${isRight ? 'passed on' : 'refused'}`, () => {
    if (isRight) assert.equal(assertResidencySetPayload(payload), payload);
    else assert.throws(() => assertResidencySetPayload(payload), { code: 'INVALID_PAYLOAD' });
  });
}
