import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../../base/log/auditTrail.ts';
import { silentLog } from '../../../base/log/log.ts';
import { AgentReport } from '../../../core/engines/agentReport.ts';
import { ExperimentalFeatures, type ExperimentalFeaturesNeeds } from './experimental.ts';

const newHome = () => mkdtempSync(join(tmpdir(), 'experimental-'));
const featuresIn = (home: string, needs: Partial<ExperimentalFeaturesNeeds> = {}) =>
  new ExperimentalFeatures({
    scope: { accountPath: (...segments) => join(home, ...segments) },
    agentReport: new AgentReport({ log: silentLog }),
    environment: {},
    ...needs,
  });

for (const [what, { company, variable, user }, expected] of [
  ['nobody', {}, false],
  ['the user', { user: true }, true],
  ['the environment before the user', { variable: '0', user: true }, false],
  ['the company before all', { company: true, variable: '0', user: false }, true],
] as const satisfies readonly (readonly [string, Record<string, unknown>, boolean])[]) {
  test(`${what} decides about the sandbox`, () => {
    const home = newHome();
    if (user !== undefined) featuresIn(home).setExperimentalFeature('exec_sandbox', user);
    const features = featuresIn(home, {
      environment: { QUORVANE_EXEC_SANDBOX: variable },
      getGovernanceOverride: () => ({ locked: false, value: company }),
    });
    const { sandboxMode } = features.sandboxModeForConversationMode('craft');
    assert.equal(sandboxMode, expected ? 'workspace_write' : 'off');
    assert.equal(features.sandboxModeForConversationMode('expert').sandboxMode, 'off');
    assert.equal(features.sandboxModeForConversationMode('plan').sandboxMode, undefined);
  });
}

test('ignores what is no switch in the file', () => {
  const home = newHome();
  const stored = { version: 1, enabled: { exec_sandbox: 'yes', unknown_feature: true } };
  writeFileSync(join(home, 'experimental-features.json'), JSON.stringify(stored));
  assert.deepEqual(
    featuresIn(home)
      .listExperimentalFeatures()
      .map(({ enabled }) => enabled),
    [false, false],
  );
});

test('refuses what the company decides and what isn’t a switch, and records each attempt and change', () => {
  const home = newHome();
  const close = openAuditTrail(join(home, 'audit'));
  const managed = featuresIn(home, {
    getGovernanceOverride: (key) => ({ locked: key === 'experimental.exec_sandbox' }),
  });
  assert.throws(() => managed.setExperimentalFeature('exec_sandbox', false), { code: 'MANAGED_BY_POLICY' });
  assert.throws(() => managed.setExperimentalFeature('time_travel', true), { code: 'UNKNOWN_FEATURE' });
  assert.throws(() => managed.setExperimentalFeature('lifecycle_hooks', 'on'), { code: 'INVALID_SWITCH' });
  assert.equal(managed.setExperimentalFeature('lifecycle_hooks', true)[0]?.enabled, true);
  const entries = listAudit().map(({ result, subject }) => `${result} ${subject}`);
  assert.deepEqual(entries.sort(), ['deny exec_sandbox=false', 'ok lifecycle_hooks=true']);
  close();
});
