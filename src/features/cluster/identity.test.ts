import assert from 'node:assert/strict';
import { test } from 'node:test';
import { computeClusterAnchor, resolveDeploymentRole } from './identity.ts';

for (const [preset, environment, ofUser, role] of [
  ['unified', 'orchestrator', 'employee', 'employee'],
  ['unified', 'employee', undefined, 'employee'],
  ['unified', 'captain', undefined, 'non_cluster'],
  ['cluster', undefined, undefined, 'employee'],
  ['cluster', 'non_cluster', undefined, 'employee'],
  ['cluster-single', 'orchestrator', undefined, 'orchestrator'],
  ['personal-single', 'orchestrator', undefined, 'non_cluster'],
  [null, 'orchestrator', undefined, 'non_cluster'],
] as const) {
  test(`a "${preset}" build is ${role}: environment ${environment}, user ${ofUser}`, () => {
    assert.equal(resolveDeploymentRole(preset, environment, ofUser), role);
  });
}

for (const [user, anchor] of [
  [{ id: 7, phone: '138', masterPhone: '139', masterId: 'm' }, '139'],
  [{ id: 7, phone: '138', masterPhone: ' ', masterId: 'm' }, 'm'],
  [{ id: 7, phone: '138', isSubAccount: true }, '138'],
  [{ id: 7, phone: '' }, '7'],
  [{}, undefined],
  [undefined, undefined],
] as const) {
  test(`the team of ${JSON.stringify(user)} is known by ${anchor}`, () => {
    assert.equal(computeClusterAnchor(user), anchor);
  });
}
