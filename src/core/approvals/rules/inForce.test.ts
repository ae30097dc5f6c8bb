/*
 * Checks which command rules are in force when the user's file, the company's policy and a
 * project's file each have a say. Most tests write files to a temporary device, build a policy
 * over them and then change files or company requirements underneath it, to see that the same
 * policy object follows. Rules are mostly compared by id and in order, because order shows whose
 * rules stand first. A table covers which prefix may be allowed for good after a command, and the
 * last test joins the policy to the approval gate to follow such an answer through to the stored
 * file.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { AccountScope } from '../../accounts/accountScope.ts';
import { emptyDevice, writeFiles } from '../../accounts/testing/homes.ts';
import { Governance } from '../../governance/governance.ts';
import { parseRequirements } from '../../governance/requirements.ts';
import { ApprovalGate } from '../gate/gate.ts';
import { ExecPolicy } from './inForce.ts';
import { prefixFor } from './prefixRule.ts';
import type { ExecPolicyRule } from './rule.ts';

/**
 * Unless given, the id is made from the words, so "git push" becomes "git-push" and expected lists
 * stay readable.
 */
const rule = (decision: ExecPolicyRule['decision'], text: string, id = text.replaceAll(' ', '-')): ExecPolicyRule => ({
  id,
  decision,
  pattern: text.split(' '),
});
const idsOf = (rules: readonly { readonly id: string }[]) => rules.map(({ id }) => id);

/**
 * Files are written before the policy is built, so it starts from what is stored. Each company
 * value is wrapped as `{ set: value }`, the form the requirements parser takes; without `company`
 * the governance starts with no requirements.
 */
function open(stored: Readonly<Record<string, unknown>> = {}, company?: Readonly<Record<string, unknown>>) {
  const device = emptyDevice();
  writeFiles(device, stored);
  const scope = new AccountScope(device);
  const rules = Object.fromEntries(Object.entries(company ?? {}).map(([path, value]) => [path, { set: value }]));
  const requirements = company && parseRequirements({ rules }, 'test').requirements;
  const governance = new Governance({ requirements });
  return { device, governance, policy: new ExecPolicy({ scope, governance }) };
}

test("a slip in the user's file lifts no ban, and nothing is added to the file until it is mended", () => {
  // The third entry has neither pattern nor decision, which makes the file faulty as a whole.
  const rules = [rule('allow', 'make test'), rule('forbidden', 'git push'), { id: 'broken' }];
  const { device, policy } = open({ 'exec-policy.json': { rules, approvalTimeoutSeconds: 5 } });
  const file = join(device, 'exec-policy.json');
  const before = readFileSync(file, 'utf8');
  const { rules: held, errors, approvalTimeoutSeconds } = policy.getExecPolicyState();
  // Of the two sound rules just the ban holds. The allowing rule is suspended, and the timeout is
  // 30 rather than the file's 5.
  assert.deepEqual(
    [idsOf(held), errors[0], approvalTimeoutSeconds],
    [['git-push'], '命令策略文件有误，已暂停生效', 30],
  );
  const asked = { prefix: ['npm', 'test'], command: 'npm test', toolName: 'terminal', actor: 'user' };
  // Refused so that the faulty file isn't rewritten, which the comparison of its text confirms.
  assert.equal(policy.appendAllowPrefixRule(asked).code, 'damaged');
  assert.equal(readFileSync(file, 'utf8'), before);

  writeFileSync(file, '{ "rules": [');
  // This text can't be parsed at all, so the ban must come from what was read before.
  assert.deepEqual(idsOf(policy.getExecPolicyState().rules), ['git-push']);
  // Saving a whole new state is the way out of the damage: the new rules replace the remembered
  // ban, and the errors are gone.
  const saved = policy.setExecPolicyState({ localRules: [rule('prompt', 'npm publish')], autoReview: true }, 'user');
  assert.deepEqual([idsOf(saved.rules), saved.errors, saved.autoReview], [['npm-publish'], [], true]);
  // The unreadable file is set aside under another name, so the user's text isn't lost by saving.
  assert.equal(readdirSync(device).filter((name) => name.startsWith('exec-policy.json.corrupt-')).length, 1);
});

test('rules with a mistake in them are refused whole, and what people edit by hand counts at once', () => {
  const { device, policy } = open();
  // The rule claims to match "git pull", which its pattern "git push" doesn't, so its own example
  // proves it wrong.
  const wrong = { ...rule('forbidden', 'git push'), match: ['git pull'] };
  assert.equal(policy.setExecPolicyState({ localRules: [wrong], autoReview: false }, 'user').errors.length, 1);
  // Nothing was written, not even an empty file.
  assert.equal(existsSync(join(device, 'exec-policy.json')), false);
  writeFiles(device, { 'exec-policy.json': { rules: [rule('allow', 'make test')] } });
  assert.deepEqual(idsOf(policy.rulesEverywhere()), ['make-test']);
  const file = join(device, 'exec-policy.json');
  writeFiles(device, { 'exec-policy.json': { rules: [rule('allow', 'make lint')] } });
  // Both versions have the same length and may be written within one tick of the clock. Moving the
  // time on by five seconds makes sure that the file looks changed.
  utimesSync(file, new Date(), new Date(statSync(file).mtimeMs + 5000));
  assert.deepEqual(idsOf(policy.rulesEverywhere()), ['make-lint']);
});

test("the company's rules stand first, survive a mistake as far as they forbid, and may be the only ones", async () => {
  const stored = { 'exec-policy.json': { rules: [rule('allow', 'make test')], autoReview: true } };
  // "broken" spoils the first key, so the allowing "b" falls away while the forbidding "a" stays.
  // The second key is sound, but its "a" loses to the id already taken, which leaves "a" and "c".
  const company = {
    'approval.execPolicy': [rule('forbidden', 'git push', 'a'), rule('allow', 'git pull', 'b'), 'broken'],
    'approval.execPolicyAdditions': [rule('forbidden', 'npm publish', 'a'), rule('allow', 'ls', 'c')],
    'approval.autoReview': false,
  };
  const { governance, policy } = open(stored, company);
  const state = policy.getExecPolicyState();
  // The company's rules precede the user's, and its `autoReview` of false beats the stored true.
  assert.deepEqual([idsOf(state.rules), state.autoReview, state.rulesLocked], [['a', 'c', 'make-test'], false, true]);
  assert.match(state.errors[0] ?? '', /approval\.execPolicy）/);
  const [first, , own] = state.rules as [ExecPolicyRule, ExecPolicyRule, ExecPolicyRule];
  // Both have the same shape, so the policy itself has to tell whose rule it is.
  assert.deepEqual([policy.isEnterpriseExecRule(first), policy.isEnterpriseExecRule(own)], [true, false]);
  const asked = { prefix: ['npm', 'test'], command: 'npm test', toolName: 'terminal', actor: 'user' };
  assert.deepEqual([policy.mayAddRules(), policy.appendAllowPrefixRule(asked).code], [false, 'locked']);
  assert.deepEqual(policy.setExecPolicyState({ localRules: [], autoReview: true }, 'user').errors, [
    '命令规则由企业策略管理，不能在本机修改',
  ]);

  // Arrives later through the cloud and adds to the company's earlier rules: those stay in force
  // while the user's drop out.
  const alone = { rules: { 'approval.ignoreLocalExecRules': { set: true } } };
  governance.applyCloudRequirements(parseRequirements(alone, 'cloud').requirements);
  assert.deepEqual(idsOf(policy.rulesEverywhere()), ['a', 'c']);
  const synced = policy.getExecPolicySyncRules();
  // The rules passed on for syncing include built-in ones, which carry the source "enterprise" as
  // well.
  assert.ok(synced.every(({ source }) => source === 'enterprise') && synced.some(({ id }) => id === 'builtin:rm'));
  // Withdrawing the cloud's part brings the user's rules back without building a new policy.
  governance.applyCloudRequirements(undefined);
  assert.deepEqual(idsOf(policy.rulesEverywhere()), ['a', 'c', 'make-test']);
});

test("the user's own choice outlasts a company that decides the same", () => {
  const { governance, policy } = open({ 'exec-policy.json': { autoReview: true } });
  const company = { rules: { 'approval.autoReview': { set: false } } };
  governance.applyCloudRequirements(parseRequirements(company, 'cloud').requirements);
  // The saved value equals what the company imposes at that moment, so it says nothing about what
  // the user wants.
  assert.equal(
    policy.setExecPolicyState({ localRules: [rule('prompt', 'docker')], autoReview: false }, 'user').autoReview,
    false,
  );
  governance.applyCloudRequirements(undefined);
  // The stored true is back, so saving under the company's rule didn't overwrite it with false.
  assert.equal(policy.isAutoReviewEnabled(), true);
});

test("a project's rules count as long as they are what the user trusted, and the company allows any", async () => {
  const { governance, policy } = open();
  const project = emptyDevice();
  const folder = join(project, 'src');
  // The policy file begins with a byte order mark, which has to be skipped before the JSON is
  // parsed.
  writeFiles(project, {
    '.git/HEAD': '',
    'src/a.ts': '',
    '.quorvane/exec-policy.json': `\ufeff${JSON.stringify([rule('forbidden', 'npm publish')])}`,
  });
  const path = join(project, '.quorvane', 'exec-policy.json');
  // Asks from the subfolder "src", so the project's file must be found further up.
  const inForce = async () => idsOf(await policy.getExecPolicyRules(folder));
  const found = await policy.readProjectExecPolicy(folder);
  // Before trust is given, the rules can be read and shown but aren't in force.
  assert.deepEqual(
    [found.path, found.trusted, idsOf(found.rules), await inForce()],
    [path, false, ['npm-publish'], []],
  );
  // Trust is given to the content that the user saw; a hash that doesn't fit means the file may
  // have changed since.
  assert.deepEqual(await policy.trustProjectExecPolicy(path, 'other'), {
    ok: false,
    message: '文件内容已变化，请刷新后重新确认',
  });
  // Another file of the project can't be trusted as a policy file.
  assert.equal((await policy.trustProjectExecPolicy(join(project, 'src/a.ts'), '')).ok, false);
  assert.deepEqual(await policy.trustProjectExecPolicy(path, found.contentHash), { ok: true });
  assert.deepEqual(await inForce(), ['npm-publish']);
  const alone = { rules: { 'approval.ignoreLocalExecRules': { set: true } } };
  governance.applyCloudRequirements(parseRequirements(alone, 'cloud').requirements);
  assert.deepEqual(await inForce(), []);
  governance.applyCloudRequirements(undefined);
  // The path stays the same but the content differs, so the trust given before no longer applies
  // and the new allowing rule has no effect.
  writeFileSync(path, JSON.stringify([rule('allow', 'npm publish')]));
  assert.deepEqual(await inForce(), []);
  // A relative folder leads to no project file.
  assert.equal((await policy.readProjectExecPolicy('src')).path, null);
});

// The first rows show how much is kept: options go, a subcommand or script name stays, so "bash
// build.sh --fast" gives "bash build.sh". The nested lists hold commands for which no prefix is
// offered, for instance because they run other commands, as "sudo ls" and "xargs rm" do, or carry
// code inline, as "node -e 1" does.
for (const [command, prefix] of [
  ['npm test -- --watch', 'npm test'],
  ['npm run build', 'npm run build'],
  ['git commit -m "x"', 'git commit'],
  ['ls -la', 'ls'],
  ['bash build.sh --fast', 'bash build.sh'],
  ['sh /srv/build.sh', 'sh /srv/build.sh'],
  ['/usr/bin/python3 report.py a b', '/usr/bin/python3 report.py'],
  ['python -m pytest -q', 'python -m pytest'],
  ['docker compose up', 'docker compose up'],
  ['gh pr list --limit 5', 'gh pr list'],
  ['aws s3 ls', 'aws s3 ls'],
  ['az vm list', 'az vm list'],
  ...[
    ...['docker exec web sh', 'npx prettier .', 'ssh host ls', 'watch ls', 'sudo ls', 'env A=1 ls', 'xargs rm'],
    ...['npm install left-pad', 'python -c "print(1)"', 'bash -c ls', 'git -c a.b=c status', 'ls && pwd', 'git *'],
    ...['gh api /user', 'az vm start', 'git --no-pager log', 'docker container exec web sh', 'cp a b', 'tar -xf a.tar'],
    ...['psql -c x', 'sqlite3 a.db .tables', 'sed -n 1p a', 'less a', 'aws s3'],
    ...['make -f x.mk', 'node -e 1', 'kubectl exec pod -- ls', 'uv run a.py', 'cmd /c dir', 'pwsh -File a.ps1'],
  ].map((broad) => [broad, undefined] as const),
] as const) {
  test(`what people may allow from now on after "${command}" is ${prefix ?? 'nothing'}`, () => {
    assert.equal(prefixFor(command)?.join(' '), prefix);
  });
}

test('a yes for good covers the same command again, with other words behind it, until its script changes', async () => {
  const { device, policy } = open();
  const folder = emptyDevice();
  const gate = new ApprovalGate();
  // The gate asks the policy for rules and hands allowed prefixes back to it, so an answer given
  // in one call affects the next.
  gate.configureApprovalGate({
    broadcast: () => {},
    conversationMode: () => 'craft',
    getRules: (cwd) => policy.getExecPolicyRules(cwd),
    appendPrefixRule: (request) => policy.appendAllowPrefixRule(request),
  });
  // The command doubles as the request id, and the prefix decision must be among those offered for
  // the gate to accept it.
  const ask = async (command: string) => {
    const call = { conversationId: 'chat', requestId: command, toolName: 'terminal', toolInput: { command } };
    const offered = { availableDecisions: ['allow_once', 'allow_prefix'], cwd: folder };
    return gate.bridgeConversationPermission({ ...call, ...offered }, () => {});
  };
  const allowForGood = async () => {
    // Takes the first pending request, so each question has to be answered before the next one is
    // asked.
    const [request] = gate.listPendingApprovals();
    const answer = { id: request?.id, decision: 'allow_prefix', prefix: request?.suggestedPrefix };
    assert.deepEqual(await gate.respondApproval(answer), { ok: true, decision: 'allow_prefix' });
  };
  writeFiles(folder, { 'build.sh': 'echo one' });
  assert.equal(await ask('bash build.sh'), 'pending');
  await allowForGood();
  assert.equal(await ask('bash build.sh --fast'), 'auto-allowed');
  writeFiles(folder, { 'build.sh': 'echo two' });
  // The same command is asked about again, because the script it runs has other content than when
  // it was allowed.
  assert.equal(await ask('bash build.sh'), 'pending');
  await allowForGood();
  assert.equal(await ask('bash build.sh'), 'auto-allowed');
  writeFiles(folder, { 'build.sh': 'echo one' });
  // The first content is still covered after the second was allowed, so a new yes adds to the
  // earlier one.
  assert.equal(await ask('bash build.sh'), 'auto-allowed');
  const { rules } = JSON.parse(readFileSync(join(device, 'exec-policy.json'), 'utf8'));
  // Two answers led to one stored rule: the second extended it instead of adding a duplicate.
  assert.equal(rules.length, 1);
  // An agent that judges by itself doesn't look at scripts.
  assert.ok(policy.getExecPolicySyncRules().every(({ source }) => source === 'enterprise'));
});
