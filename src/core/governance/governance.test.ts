/*
 * Checks what Governance makes of a policy written as plain data, which is parsed, handed to a new
 * instance and then asked about. The tests cover a configuration corrected in place, a change
 * judged beforehand, single settings, conversation modes, computer use, and a cloud policy laid
 * beside the machine's and withdrawn again. Some answers are read through companyRulesOf, which
 * tells the same policy in the application's own names. Each case builds its own instance, because
 * locks, complaints and origins stay in it between calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Loose } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { companyRulesOf } from './decisions.ts';
import { Governance, type GovernanceOptions } from './governance.ts';
import { parseRequirements } from './requirements.ts';

/**
 * Issues found while parsing are dropped here, so a test that needs them hands them to Governance
 * itself.
 */
const policy = (written: Loose, source = 'policy.json') => parseRequirements(written, source).requirements;
const governed = (written: Loose, more: GovernanceOptions = {}) =>
  new Governance({ requirements: policy(written), ...more });

const profiles = (models: Loose): AppConfig => ({
  brain: { profiles: Object.fromEntries(Object.entries(models).map(([id, model]) => [id, { model }])) },
});

test('forced and allowed values are put in place, whatever people chose', () => {
  const origins = new Map([['brain.temperature', 'user' as const]]);
  const rules = {
    'brain.temperature': { set: 0.2 },
    'brain.profiles.*.model': { allow: ['small', 'large'] },
    'hooks.*': { set: 1 },
  };
  const governance = governed({ rules }, { origins });
  // "other" isn't on the list and "b.c" has no model at all, yet both end up with "small", the
  // first value allowed. The key "b.c" is a single member, so a path must be kept as segments;
  // splitting its joined name would look for "c" inside "b".
  const configuration: AppConfig = { brain: { temperature: 1, profiles: { a: { model: 'other' }, 'b.c': {} } } };
  const changes = governance.enforceRequirements(configuration);
  assert.deepEqual(configuration, {
    brain: { temperature: 0.2, profiles: { a: { model: 'small' }, 'b.c': { model: 'small' } } },
  });
  // The temperature and the two models make three. The rule for "hooks.*" isn't among them, since
  // it changes nothing in the configuration.
  assert.equal(changes.filter(({ message }) => message).length, 3);
  // Enforcing again finds nothing left to replace, so it can be repeated without reporting the
  // same changes twice.
  assert.deepEqual(governance.enforceRequirements(configuration), []);
  assert.equal(governance.origins.get('brain.temperature'), 'requirements');
  // "hooks" lies outside of the configuration, where a rule must name one exact path. The
  // constructor has already complained of the pattern and left it out.
  assert.ok(governance.getConfigGovernanceSnapshot().violations.some((violation) => violation.includes('hooks.*')));
});

test('what is locked returns to what was shipped, what was added below it goes, what was deleted stays away', () => {
  const baselineConfig = profiles({ default: 'shipped' });
  const governance = governed({ locked: ['brain.profiles.*.model'] }, { baselineConfig });
  const configuration = profiles({ default: 'mine', added: 'mine' });
  governance.enforceRequirements(configuration);
  // "default" has a shipped model to return to. "added" has none, so its model is removed while
  // the profile itself stays, empty.
  assert.deepEqual(configuration, { brain: { profiles: { default: { model: 'shipped' }, added: {} } } });
  const without: AppConfig = { brain: { profiles: {} } };
  governance.enforceRequirements(without);
  // The baseline has a "default" profile, but restoring doesn't create it anew: a lock on the
  // model says nothing about whether the profile exists.
  assert.deepEqual(without, { brain: { profiles: {} } });
});

test('a change is judged before it is made', () => {
  const governance = governed({
    rules: { locale: { set: 'ar' }, 'brain.profiles.*.model': { allow: ['small'] } },
    locked: ['engines'],
  });
  const before = { ...profiles({ a: 'old', b: 'old' }), locale: 'ar', engines: { own: {} } };
  const after = { ...profiles({ a: 'old', b: 'new', c: 'small' }), locale: 'vi', engines: {} };
  // "a" also holds a model that isn't allowed, but it didn't change, so only "b" is reported; the
  // new "c" is on the list. "locale" counts as locked because paths with a forced value are judged
  // together with the locked ones.
  assert.deepEqual(governance.findConfigWriteViolations(before, after), [
    { path: 'brain.profiles.b.model', kind: 'not-allowed' },
    { path: 'engines', kind: 'locked' },
    { path: 'locale', kind: 'locked' },
  ]);
  // A configuration that already breaks the rules can still be saved unchanged, or people could no
  // longer alter anything else in it.
  assert.deepEqual(governance.findConfigWriteViolations(before, before), []);
});

test('a setting finds the value that was forced on what it belongs to', () => {
  const governance = governed({
    rules: {
      approval: { set: { autoReview: false } },
      hooks: { allow: [1] },
      'connectors.crm': { set: { enabled: true } },
    },
    locked: ['keymap.*'],
  });
  const override = (path: string) => governance.getGovernanceOverride(path);
  // The rule stands on "approval", so the search drops the last segment, finds the rule there and
  // reads "autoReview" inside its value. False is a value like any other; only undefined counts as
  // none.
  assert.deepEqual(override('approval.autoReview'), { locked: true, hasValue: true, value: false });
  assert.deepEqual(override('approval.toolOutputMaxChars'), { locked: true, hasValue: false });
  assert.deepEqual(override('connectors.crm.enabled'), { locked: true, hasValue: true, value: true });
  // Locks reach downwards only: forcing "connectors.crm" leaves "connectors" open.
  assert.deepEqual(override('connectors'), { locked: false, hasValue: false });
  // A rule for "hooks" that only allows values can't be applied outside of the configuration, so
  // it locks the setting without giving a value. "keymap.*" covers what is below "keymap", not
  // "keymap" itself.
  assert.deepEqual(
    [override('hooks').locked, override('keymap.send').locked, override('keymap').locked],
    [true, true, false],
  );
});

// In the second case "expert" isn't allowed, so the default is sought in the order craft, plan,
// ask, and "plan" is the first one allowed; the list itself follows the application's order, not
// the policy's. An empty list still leaves "ask", and a single mode names the policy that locks
// it.
for (const [conversationModes, modes] of [
  [undefined, { allowed: ['ask', 'plan', 'craft', 'expert'] }],
  [
    { allowed: ['plan', 'ask'], default: 'expert' },
    { allowed: ['ask', 'plan'], defaultMode: 'plan', policySource: 'policy.json' },
  ],
  [{ allowed: [] }, { allowed: ['ask'], defaultMode: 'ask', lockedBy: 'policy.json', policySource: 'policy.json' }],
] as const) {
  test(`the modes of ${JSON.stringify(conversationModes)}`, () => {
    assert.deepEqual(governed({ conversationModes }).getAllowedConversationModes(), modes);
  });
}

test('what is forced of computer use stands above the policy’s own section', () => {
  const governance = governed({
    computerUse: { defaultAppAccess: 'ask', macos: { bundleIds: { a: 'deny', b: 'ask' } } },
    rules: {
      'computerUse.macos.bundleIds': { set: { a: 'allow' } },
      'computerUse.allowPersistentApproval': { set: false },
    },
  });
  const { source, present, locked, ...access } = governance.getComputerUsePolicy();
  assert.deepEqual([source, present, locked], ['policy.json', true, true]);
  // The forced record is laid over the section id by id: "a" turns from "deny" to "allow", while
  // "b" keeps its "ask".
  assert.deepEqual(access, {
    defaultAppAccess: 'ask',
    allowPersistentApproval: false,
    allowLockedComputerUse: false,
    bundleIds: new Map([
      ['a', 'allow'],
      ['b', 'ask'],
    ]),
    aumids: new Map(),
    exes: [],
  });
  // Without a policy the answer is true, which shows that the false above comes from the forced
  // rule.
  assert.equal(governed({}).getComputerUsePolicy().allowPersistentApproval, true);
});

test('the cloud can’t loosen what the machine demands, and is gone when it is withdrawn', () => {
  const governance = governed({
    rules: { 'approval.autoReview': { set: true } },
    adminGates: { computerUse: false, embeddedBrowser: true },
    conversationModes: { allowed: ['ask', 'plan'] },
    readOnlySubpaths: ['a'],
    instructions: 'One',
  });
  const company = companyRulesOf(governance);
  const told: unknown[] = [];
  // The new policy is taken in before listeners are called, so reading it from inside one already
  // gives the new text.
  company.onChange(() => told.push(company.decisionOn('instructions').value));
  const cloud = {
    rules: { 'approval.autoReview': { set: false }, 'experimental.exec_sandbox': { set: true } },
    adminGates: { computer_use: true, embedded_browser: false },
    conversationModes: { allowed: ['craft'] },
    readOnlySubpaths: ['b'],
    readOnlyOnMatch: 'deny',
    instructions: 'Two',
  };
  governance.applyCloudRequirements(policy(cloud, 'cloud'));
  assert.equal(governance.getGovernanceOverride('approval.autoReview').value, true);
  // A gate is open only if neither side closes it: each side closes one here, so both end up
  // closed. The cloud's names with underscores mean the same gates.
  assert.deepEqual(governance.getAdminGates(), { embeddedBrowser: false, computerUse: false });
  // No mode is in both lists, and where nothing remains "ask" still does.
  assert.deepEqual(governance.getAllowedConversationModes().allowed, ['ask']);
  assert.deepEqual(governance.getReadOnlySubpaths(), { patterns: ['a', 'b'], onMatch: 'deny' });
  assert.deepEqual(company.decisionOn('experimental.exec_sandbox'), {
    locked: true,
    value: true,
    policy: 'policy.json + cloud',
  });
  // Withdrawing merges the machine's own policy with nothing, so what came from the cloud
  // disappears without having to be undone piece by piece.
  governance.applyCloudRequirements(undefined);
  assert.deepEqual(governance.getAdminGates(), { embeddedBrowser: true, computerUse: false });
  assert.deepEqual(company.decisionOn('experimental.exec_sandbox'), {});
  assert.deepEqual(told, ['One\n\nTwo', 'One']);
});

test('the rest of the application hears of it by its own names', () => {
  const company = companyRulesOf(
    governed({
      conversationModes: { allowed: ['ask', 'craft'], default: 'ask' },
      adminGates: { localAutomation: false, externalBrowser: false },
      rules: { 'modelGateways.acme.mode': { set: 'oauth' } },
      locked: ['experimental'],
    }),
  );
  // The default has to be written in the policy for this result; without it "craft" would come
  // first.
  assert.deepEqual(company.decisionOn('permissionMode'), {
    allowed: ['ask', 'craft'],
    usual: 'ask',
    policy: 'policy.json',
  });
  const closed = company.decisionOn('closedTools').value;
  assert.deepEqual(closed, ['cronjob', 'zuredozuz_schedule', 'social_ops_schedule', 'native_os_open_url']);
  assert.deepEqual(company.decisionOn('experimental.exec_sandbox'), { locked: true, policy: 'policy.json' });
  // The rule is on "mode", below the path asked for, and the answer gathers it into a record.
  // getGovernanceOverride looks only at the path and what is above it, and would find no value
  // here.
  assert.deepEqual(company.decisionOn('modelGateways.acme').value, { mode: 'oauth' });
  assert.deepEqual(company.decisionOn('keymap'), {});
  const nobody = companyRulesOf(new Governance());
  assert.deepEqual(nobody.decisionOn('permissionMode'), {});
});

test('people read in one sentence which file is damaged', () => {
  const sentence = (issues: GovernanceOptions['issues']) =>
    new Governance({ issues: issues ?? [] }).getConfigGovernanceSnapshot().policyProblem;
  const field = { kind: 'invalid-rule', source: 'a.json', path: 'rules.x' } as const;
  const list = { kind: 'unreadable', source: 'macos-managed:/b.plist' } as const;
  // The unreadable file is told of before the invalid rule, although it comes second, and its path
  // is shown without the "macos-managed:" in front.
  assert.match(sentence([field, list]) ?? '', /：\/b\.plist（.*JSON）/);
  // Several bad fields make one sentence, with the first path and the count.
  assert.match(sentence([field, field]) ?? '', /a\.json（「rules\.x」等 2 处写法不对）/);
  // This kind of issue isn't damage, so no sentence is given.
  assert.equal(sentence([{ kind: 'writable-by-user', source: 'a.json' }]), undefined);
});
