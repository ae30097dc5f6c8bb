/*
 * Runs the policy sync and the masking settings against real temporary folders and compares what
 * is on disk afterwards. The policy tests start from sources that say nothing, override some of
 * them, and may swap a source between two syncs to see a file appear, change or go. The masking
 * tests start from a given config.yaml and a save function that may throw, and compare the agent's
 * settings with the application's. Each test makes its own home, so no files are shared between
 * them.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { readQuorvaneConfigDocument } from './configFile.ts';
import { saveDataMaskingPreference, saveDataMaskingTerms } from './dataMasking.ts';
import { installDesktopPolicySync, type PolicySources, syncDesktopPolicy } from './policyDocuments.ts';

/**
 * Stands for a company and a user without any policy, so each test names just the policies it is
 * about.
 */
const noPolicy: PolicySources = {
  execRules: () => [],
  ignoreLocalRules: () => false,
  approvalTimeoutSeconds: () => undefined,
  adminGates: () => ({}),
  allowedModes: () => undefined,
  requirements: () => undefined,
  hooksManagedOnly: () => false,
  readOnlySubpaths: () => undefined,
  preauthorized: () => [],
  dataSourceGrants: () => undefined,
};
const rule = { id: 'r', pattern: ['rm'], decision: 'forbidden', source: 'local' } as const;

function openHome(changes: Partial<PolicySources> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'policies-'));
  // The copy keeps a test that assigns to `sources` from changing `noPolicy` for the others.
  // `needs` holds this same object, so such an assignment reaches the next sync.
  const sources = { ...noPolicy, ...changes };
  const needs = { agentHome: () => home, sources, log: silentLog };
  const path = (name: string) => join(home, 'desktop-policy', `${name}.json`);
  const documentOf = (name: string) => JSON.parse(readFileSync(path(name), 'utf8'));
  return { home, needs, sources, path, documentOf };
}

test('without any policy the agent gets no folder', () => {
  const { home, needs } = openHome();
  assert.deepEqual(syncDesktopPolicy(needs, 'test'), { agentHome: home, files: {} });
  assert.equal(existsSync(join(home, 'desktop-policy')), false);
});

test('a policy has a file that only its owner reads, is put right when somebody changed it, and goes with the policy', () => {
  const { needs, sources, path, documentOf } = openHome({ execRules: () => [rule] });
  const outcome = () => syncDesktopPolicy(needs, 'test').files['exec-policy.json'];
  assert.equal(outcome(), 'written');
  assert.deepEqual(documentOf('exec-policy'), { version: 1, rules: [rule], ignore_local_rules: false });
  // Windows doesn't keep these permission bits. The mask cuts off the bits for the file type,
  // which `mode` holds too.
  if (process.platform !== 'win32') assert.equal(statSync(path('exec-policy')).mode & 0o777, 0o600);
  assert.equal(outcome(), 'unchanged');
  // Valid JSON with other content: the sync has to compare with the file itself, not with what it
  // wrote last.
  writeFileSync(path('exec-policy'), '{"version":1,"rules":[]}');
  assert.equal(outcome(), 'written');
  rmSync(path('exec-policy'));
  assert.equal(outcome(), 'written');
  sources.execRules = () => [];
  assert.equal(outcome(), 'removed');
  // No policy and no file is a settled state, so a second removal isn't reported.
  assert.equal(outcome(), 'unchanged');
});

test('what the company closes is closed for the agent too', () => {
  const { needs, documentOf } = openHome({
    // The gate without a known name has to drop out, while an open gate stays: true is a
    // statement, unlike undefined.
    adminGates: () => ({ computerUse: false, embeddedBrowser: true, unknown: false }),
    allowedModes: () => ['read_only'],
    readOnlySubpaths: () => ({ patterns: ['contracts/**'], onMatch: 'deny' }),
    dataSourceGrants: () => [],
  });
  syncDesktopPolicy(needs, 'test');
  assert.deepEqual(documentOf('requirements'), {
    version: 1,
    admin_gates: { computer_use: false, embedded_browser: true },
    allowed_modes: ['read_only'],
    read_only_subpaths: { patterns: ['contracts/**'], on_match: 'deny' },
  });
  // Nothing granted isn't the same as nothing said.
  assert.deepEqual(documentOf('data-source-grants'), { version: 1, allowed: [] });
});

test('one file that can not be written keeps none of the others back', () => {
  const { needs, path } = openHome({ execRules: () => [rule], preauthorized: () => ['Bash(npm test*)'] });
  // A folder in the place of the file makes reading it throw. The policy written after it must
  // still get its file.
  mkdirSync(path('exec-policy'), { recursive: true });
  const { files } = syncDesktopPolicy(needs, 'test');
  assert.deepEqual([files['exec-policy.json'], files['preauthorized.json']], ['failed', 'written']);
});

test('a burst of changes is one sync, and none follows the end', (context) => {
  // Time moves only through `tick`, so the test can look at the state before the delay is over.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  // The sync at startup finds no policy and writes nothing; a file that appears later therefore
  // comes from the timer.
  const { needs, sources, path } = openHome();
  const hearers: ((reason: string) => void)[] = [];
  const stop = installDesktopPolicySync(needs, [
    (changed) => {
      // Keeps the callback so that the test can play the source of changes. The function returned
      // takes it out again, which shows at the end that the subscription was ended.
      hearers.push(changed);
      return () => hearers.pop();
    },
  ]);
  sources.execRules = () => [rule];
  hearers[0]?.('a');
  hearers[0]?.('b');
  // The second change restarted the wait, and no time has passed yet.
  assert.equal(existsSync(path('exec-policy')), false);
  context.mock.timers.tick(1000);
  assert.equal(existsSync(path('exec-policy')), true);
  sources.execRules = () => [];
  hearers[0]?.('c');
  stop();
  context.mock.timers.tick(1000);
  // The rules were empty by then, so a sync after `stop` would have removed the file. That it
  // still exists proves that the pending timer was cancelled.
  assert.deepEqual([existsSync(path('exec-policy')), hearers.length], [true, 0]);
});

/**
 * `appConfig` starts empty and is filled by the code under test; `block` reads the agent's file
 * anew at each call.
 */
function openMasking(yaml: string, save = () => {}) {
  const home = mkdtempSync(join(tmpdir(), 'masking-'));
  writeFileSync(join(home, 'config.yaml'), yaml);
  const appConfig: AppConfig = {};
  const needs = { agentHome: () => home, appConfig, writeUserConfigOverrides: save };
  return { needs, appConfig, block: () => readQuorvaneConfigDocument(home)?.data_masking };
}

test('masking stands in the settings of the agent and of the application; the terms stay when only the switch changes', () => {
  // A list stands where a block belongs, and it has to give way to a proper block without an
  // error.
  const { needs, appConfig, block } = openMasking('data_masking: [odd]\nmodel: {}\n');
  saveDataMaskingTerms(needs, true, ['b', 'a']);
  saveDataMaskingPreference(needs, false);
  assert.deepEqual(block(), { enabled: false, llm_egress: false, extra_terms: ['b', 'a'] });
  assert.deepEqual(appConfig, { dataMaskingTerms: ['b', 'a'], dataMaskingEnabled: false });
});

// With undefined there must be no block at all afterwards, not an empty one; in the second case
// the old values must stand there without additions.
for (const [what, yaml, before] of [
  ['no block', 'model: {}\n', undefined],
  ['a block', 'data_masking:\n  enabled: true\n', { enabled: true }],
] as const) {
  test(`when the application's settings can't be saved, the agent has ${what} as before`, () => {
    const { needs, appConfig, block } = openMasking(yaml, () => {
      throw new Error('disk full');
    });
    assert.throws(() => saveDataMaskingPreference(needs, false), /disk full/);
    assert.deepEqual([block(), appConfig], [before, {}]);
  });
}

test('a damaged file of the agent stops the change', () => {
  // The list is never closed, so the file isn't valid YAML. The application's settings must stay
  // empty too, or the two would disagree about masking.
  const { needs, appConfig } = openMasking('a: [1\n');
  assert.throws(() => saveDataMaskingPreference(needs, true), /运行时配置无法读取/);
  assert.deepEqual(appConfig, {});
});
