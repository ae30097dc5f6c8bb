/*
 * Checks who decides the cluster role: the server first, then the user's choice if allowed, then
 * the kind of account.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AccountScope } from './accountScope.ts';
import { ClusterRoles, clusterRoleOverrideFile } from './clusterRole.ts';
import { emptyDevice } from './testing/homes.ts';

// A blank masterPhone makes nobody a member, while a numeric masterId does, and a member's own
// choice is ignored.
for (const [user, override, role, source, mayOverride] of [
  [{ clusterRole: 'employee' }, 'orchestrator', 'employee', 'server', true],
  [{ clusterRole: 'captain' }, 'employee', 'employee', 'override', true],
  [{ masterPhone: '  ' }, 'auto', 'orchestrator', 'derived', true],
  [{ masterId: 5 }, 'orchestrator', 'employee', 'derived', false],
  [undefined, 'orchestrator', undefined, 'none', false],
] as const) {
  test(`the cluster role of ${JSON.stringify(user)} who chose ${override} is ${role}`, () => {
    const scope = new AccountScope(emptyDevice());
    clusterRoleOverrideFile(scope).write({ role: override });
    const roles = new ClusterRoles(scope);
    // This call must come first, since `decided` only repeats the outcome of the last one.
    assert.equal(roles.resolveEffectiveClusterRole(user), role);
    assert.equal(roles.decided.decision.source, source);
    assert.equal(roles.decided.mayOverride, mayOverride);
  });
}
