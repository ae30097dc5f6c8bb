/*
 * Feeds successive users to the identity and records, in one shared list, the router set-up, the
 * restarts and the warnings, so that their order shows too. The same instance serves all steps:
 * each expectation depends on the role, anchor and dispatch handler that the steps before it left
 * behind.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { silentLog } from '../base/log/log.ts';
import { AccountScope } from '../core/accounts/accountScope.ts';
import { ClusterIdentity } from './clusterIdentity.ts';

test('the cluster starts anew when the role or the team changes, able to take work before it is found', async () => {
  const calls: string[] = [];
  let hasDispatchHandler = false;
  const identity = new ClusterIdentity({
    scope: new AccountScope(mkdtempSync(join(tmpdir(), 'cluster-identity-'))),
    log: { ...silentLog, warn: (_source, message) => calls.push(message) },
    preset: null,
    environmentRole: undefined,
    cluster: () => ({
      discovery: {
        hasDispatchHandler: () => hasDispatchHandler,
        restartWithIdentity: async (role, anchor) => {
          calls.push(`${role} ${anchor}`);
          if (anchor === 'refused') throw new Error('port taken');
        },
      },
      ensureDispatchRouter: async () => {
        calls.push('router');
        hasDispatchHandler = true;
      },
    }),
  });
  const follow = async (user: unknown) => {
    // Emptied in place, because the stubs push to this very array.
    calls.length = 0;
    identity.follow(user);
    // The restart runs on after follow has returned; one turn of the event loop lets its promise
    // steps finish before the list is read.
    await turn();
    return calls;
  };
  assert.deepEqual(await follow(undefined), ['non_cluster undefined']);
  assert.deepEqual(await follow({ id: 1, phone: '138' }), ['router', 'orchestrator 138']);
  // A new nickname changes neither role nor anchor, so nothing restarts.
  assert.deepEqual(await follow({ id: 1, phone: '138', nickname: 'new' }), []);
  // The handler exists since the step before, hence no second "router".
  assert.deepEqual(await follow({ id: 1, phone: '138', masterPhone: '139' }), ['employee 139']);
  assert.deepEqual(await follow({ id: 1, masterPhone: 'refused' }), [
    'employee refused',
    '按新集群身份重启 LAN 发现失败',
  ]);
});
