/*
 * Puts requests to a real ApprovalGate and checks what comes back to the asker, what is pushed to
 * windows and what stays pending. Requests enter either through put, whose caller waits for the
 * answer, or through track, which gets a result at once and the decision later by callback. Both
 * may have to wait while the gate looks at files, so tests read the card only after awaiting one
 * of them. The tables run one scenario over many inputs, with a new gate for each row. Clock,
 * rules, mode, reviewer and rule writer are handed in as options, so a test can change or delay
 * them while a request is open.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { listAudit, openAuditTrail } from '../../../base/log/auditTrail.ts';
import { workedTime } from '../../../base/testing/workedTime.ts';
import type { PushName } from '../../../bridge/requests/index.ts';
import type { ConversationMode } from '../modes.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import { registerWorkflowApprovalSession } from '../workflowScope.ts';
import type { ApprovalAsk } from './ask.ts';
import type { ConversationPermission } from './conversationAsk.ts';
import { ApprovalGate, conversationApprovalKey, type DecisionDetail, type GateOptions } from './gate.ts';
import type { ApprovalRequest, ReviewVerdict } from './request.ts';

/**
 * Shared by the tests as the working folder, so a link or file made in it is still there for later
 * ones. Tests that depend on a file's content make a folder of their own.
 */
const folder = mkdtempSync(join(tmpdir(), 'work-'));

/**
 * Has no arguments and no folder, so it is judged by its subject. In a gate without rules or a
 * mode it ends up as a card, which makes it the plain case that other tests vary.
 */
const ask: ApprovalAsk = {
  toolName: 'terminal',
  subject: 'npm install',
  level: 'normal',
  reason: 'installs packages',
  conversationId: 'chat',
};

/**
 * The extras come last and may replace anything, even the arguments given first. The request id is
 * the same unless a test names another, and two open requests with one id share a single card.
 */
const permission = (toolInput: object, extras: Partial<ConversationPermission> = {}): ConversationPermission => ({
  conversationId: 'chat',
  requestId: 'request',
  toolName: 'terminal',
  toolInput,
  cwd: folder,
  ...extras,
});

/** A gate, what it pushed, and the requests on the windows' screens. */
function openGate(options: Partial<GateOptions> = {}) {
  // One type stands for the payloads of all pushes; approved and cancelled are there for the
  // settled ones only.
  const pushes: { push: PushName; payload: ApprovalRequest & { approved?: boolean; cancelled?: boolean } }[] = [];
  const gate = new ApprovalGate();
  const broadcast = (push: PushName, payload: unknown) =>
    void pushes.push({ push, payload: payload as ApprovalRequest });
  gate.configureApprovalGate({ broadcast, ...options });
  const settled = () => pushes.filter(({ push }) => push === 'APPROVAL_SETTLED').map(({ payload }) => payload);
  // The newest card, which matters in tests that leave earlier ones open. The cast hides that
  // nothing comes back when no request is pending.
  const shown = () => gate.listPendingApprovals().at(-1) as ApprovalRequest;
  /** Comes back when a person has the request before them, or nobody need be asked. */
  const put = async (request: ApprovalAsk, signal?: AbortSignal) => {
    // Compared with the count below, so that put also works while older cards are waiting.
    const before = gate.listPendingApprovals().length;
    let isOver = false;
    const answer = gate.requestApprovalDecision(request, signal).finally(() => {
      isOver = true;
    });
    // Stops on a new card or on a finished answer. Without the second condition, a request that is
    // allowed or refused unasked would keep the loop going for good.
    while (!isOver && gate.listPendingApprovals().length === before) await new Promise(setImmediate);
    // The promise is wrapped in an object because an async function that returned it bare would
    // wait for it: "await put(…)" would then hang until somebody answered the card.
    return { answer };
  };
  return { gate, pushes, settled, shown, put };
}

test('a ban that comes while the card is open holds, whatever the person answers', async () => {
  // The gate gets this very array, so the rule pushed further down is in force by the time the
  // person answers, though it wasn't when the card was opened.
  const rules: ExecPolicyRule[] = [];
  const { gate, put, shown } = openGate({ getRules: () => rules });
  const { answer } = await put(ask);
  rules.push({ id: 'npm', pattern: ['npm'], decision: 'forbidden', justification: 'not today' });
  const result = await gate.respondApproval({ id: shown().id, decision: 'allow_session' });
  // The answer asked for more than a single run, yet the ban wins: the person and the waiting
  // caller both get the refusal with the rule's justification.
  assert.deepEqual([result.decision, result.message], ['deny_continue', '命令策略禁止执行：not today']);
  assert.deepEqual(await answer, { approved: false, denyReason: '命令策略禁止执行：not today' });
});

/** Hands a conversation's request to the gate and keeps what comes back. */
async function track(gate: ApprovalGate, request: ConversationPermission, answer?: unknown) {
  // Stays empty while the request is pending; the gate adds to it through the callback once there
  // is a decision.
  const decisions: [boolean, DecisionDetail][] = [];
  const result = await gate.bridgeConversationPermission(request, (approved, detail) => {
    decisions.push([approved, detail]);
    // What the callback returns tells the gate whether the decision arrived. Nothing counts as
    // arrived; { ok: false } makes the person's answer fail with the message given.
    return answer;
  });
  return { result, decisions };
}

const rule = (decision: ExecPolicyRule['decision'], ...pattern: string[]): ExecPolicyRule => ({
  id: pattern.join(' '),
  pattern,
  decision,
});

test('a request waits for the person, who sees the whole command, and passes their reason on', async () => {
  const { gate, shown, settled, put } = openGate();
  const { answer } = await put(ask);
  const { id, subject } = shown();
  assert.equal(subject, 'npm install');
  // The older form of an answer: approved: false is read as "deny_continue", and the reason
  // travels on to the agent as denyReason.
  assert.deepEqual(await gate.respondApproval({ id, approved: false, reason: 'use pnpm' }), {
    ok: true,
    decision: 'deny_continue',
  });
  assert.deepEqual(await answer, { approved: false, denyReason: 'use pnpm' });
  assert.deepEqual(settled(), [{ id, approved: false }]);
  // The request is over, so a second answer finds nothing to settle, and the opposite decision
  // can't overturn the first.
  assert.equal((await gate.respondApproval({ id, approved: true })).ok, false);
});

// Each row replaces parts of a request for "npm install"; an empty object leaves it as it is. Of
// 21 changed files only 20 are kept for the card, so the last row about edits checks that the one
// left out isn't allowed unseen. The two rows with "git status" show that an allowing rule spares
// the question in mode craft but not in mode plan.
for (const [what, mode, request, expected] of [
  ['an edit in the working folder', 'craft', { toolName: 'write_file', toolInput: { path: 'a.md' } }, 'auto-allowed'],
  ['an edit outside it', 'craft', { toolName: 'write_file', toolInput: { path: '../a.md' } }, 'pending'],
  [
    'an edit in the folder that also changes a file outside',
    'craft',
    {
      toolName: 'write_file',
      toolInput: { path: 'a.md' },
      fileChanges: [{ path: '/home/me/.profile', diff: '' }],
    },
    'pending',
  ],
  [
    'an edit that starts from a folder of its own',
    'craft',
    {
      toolName: 'write_file',
      toolInput: { path: 'hosts', cwd: '/etc' },
    },
    'pending',
  ],
  [
    'a file that says where git finds its settings',
    'craft',
    { toolName: 'write_file', toolInput: { path: 'docs/.git' } },
    'pending',
  ],
  [
    'a file that makes its folder a repository, with settings that name programs',
    'craft',
    { toolName: 'write_file', toolInput: { path: 'notes/HEAD' } },
    'pending',
  ],
  [
    'an edit that also changes what the shell starts with',
    'expert',
    { toolName: 'write_file', toolInput: { path: 'a.md' }, fileChanges: [{ path: '/home/me/.bashrc', diff: '' }] },
    'pending',
  ],
  [
    'an edit of more files than a card can name',
    'craft',
    {
      toolName: 'write_file',
      toolInput: { path: 'a.md' },
      fileChanges: Array.from({ length: 21 }, (_, n) => ({ path: `${n}.md`, diff: '' })),
    },
    'pending',
  ],
  ['an edit in the working folder', 'plan', { toolName: 'write_file', toolInput: { path: 'a.md' } }, 'pending'],
  ['a command', 'craft', {}, 'pending'],
  ['a command', 'expert', {}, 'auto-allowed'],
  ['a command that the agent marks as catastrophic', 'expert', { severity: 'extreme' }, 'pending'],
  ['a dangerous command', 'expert', { toolInput: { command: 'rm -rf /' } }, 'pending'],
  ['a dangerous command without a name', 'expert', { toolInput: 'rm -rf /' }, 'pending'],
  ['a dangerous command in single words', 'expert', { toolInput: ['rm', '-rf', '/'] }, 'pending'],
  ['a command that a rule allows', 'craft', { toolInput: { command: 'git status' } }, 'auto-allowed'],
  ['a command that a rule allows', 'plan', { toolInput: { command: 'git status' } }, 'pending'],
  ['a command that a rule asks about', 'expert', { toolInput: { command: 'docker ps' } }, 'pending'],
  ['a command that a rule forbids', 'expert', { toolInput: { command: 'npm publish' } }, 'auto-denied'],
] as const satisfies readonly (readonly [string, ConversationMode, Partial<ConversationPermission>, string])[]) {
  test(`${what} in mode ${mode}: ${expected}`, async () => {
    // The same three rules hold for every row. "npm install" meets none of them, since the ban
    // needs both words, "npm" and "publish", so there the mode alone decides.
    const getRules = () => [
      rule('allow', 'git', 'status'),
      rule('prompt', 'docker'),
      rule('forbidden', 'npm', 'publish'),
    ];
    const { gate, pushes } = openGate({ getRules, conversationMode: () => mode });
    const { result, decisions } = await track(gate, permission({ command: 'npm install' }, request));
    assert.equal(result, expected);
    // Windows hear only of requests that need a person; those settled by a rule or mode push
    // nothing.
    assert.equal(pushes.length > 0, expected === 'pending');
    // A pending request has called nobody back yet. The others call back exactly once, with true
    // when allowed and false when denied.
    assert.deepEqual(
      decisions.map(([approved]) => approved),
      expected === 'pending' ? [] : [expected === 'auto-allowed'],
    );
  });
}

test('"allow for this session" covers the same command in the same conversation, until that is deleted', async () => {
  const { gate, shown, put } = openGate();
  const { answer: first } = await put(ask);
  await gate.respondApproval({ id: shown().id, decision: 'allow_session' });
  assert.equal((await first).approved, true);
  assert.equal(await gate.requestApproval(ask), true);
  // Each variant differs from the allowed request in one respect: the command, the conversation or
  // the level. A grant that ignored that respect would let it through, and the count of three
  // below would fall short.
  for (const other of [
    { subject: 'npm install left-pad' },
    { conversationId: 'other' },
    { level: 'elevated' },
  ] as const) {
    await put({ ...ask, ...other });
  }
  assert.equal(gate.listPendingApprovals().length, 3);
  // Forgets the grants of this conversation. The next request is the very one that passed unasked
  // above, and it now becomes the fourth card.
  gate.clearSessionApprovalMemory('chat');
  await put(ask);
  assert.equal(gate.listPendingApprovals().length, 4);
});

// The first arguments are allowed for the session, then the second ones are asked. A change in
// what the call does, or where, needs a new answer. A time limit, the part of a file to read, or
// another page of the same site doesn't.
for (const [what, toolName, allowed, next, expected] of [
  ['another amount', 'mcp__bank__book', { to: 'Bob', amount: 5 }, { to: 'Bob', amount: 5000 }, 'pending'],
  ['another place', 'mcp__git__save', { path: 'a', repo: 'x' }, { path: 'a', repo: 'y' }, 'pending'],
  ['other variables', 'bash', { command: 'make' }, { command: 'make', env: { CC: './x' } }, 'pending'],
  ['another folder', 'bash', { command: 'make', workdir: '/a' }, { command: 'make', workdir: '/b' }, 'pending'],
  ['no sandbox', 'terminal', { command: 'make' }, { command: 'make', outside_sandbox: true }, 'pending'],
  ['another time limit', 'bash', { command: 'make', timeout: 5 }, { command: 'make', timeout: 9 }, 'auto-allowed'],
  ['another part of a file', 'read_file', { path: '/a' }, { path: '/a', offset: 9 }, 'auto-allowed'],
  [
    'another page of a site',
    'open_page',
    { url: 'https://a.example/1' },
    { url: 'https://a.example/2' },
    'auto-allowed',
  ],
] as const) {
  test(`what was allowed for the session, with ${what}: ${expected}`, async () => {
    const { gate, shown } = openGate();
    await track(gate, permission(allowed, { toolName }));
    // A tool that the gate knows nothing about is shown with all its arguments, so the card must
    // contain both "Bob" and "5". For shells and file tools the command or path may stand alone,
    // hence the condition.
    for (const value of Object.values(allowed)) {
      if (toolName.startsWith('mcp')) assert.ok(shown().subject.includes(`${value}`), 'the person sees everything');
    }
    await gate.respondApproval({ id: shown().id, decision: 'allow_session' });
    // The first request has ended, so the same id may be used again without meeting its card.
    assert.equal((await track(gate, permission(next, { toolName }))).result, expected);
  });
}

// Whatever a request can't have falls back to the plain form of the same answer: a lasting
// permission becomes "allow_once", a lasting refusal "deny_continue". A refusal that stops the
// turn isn't remembered, so it stands even for a dangerous command.
for (const [what, changes, response, expected] of [
  ['a dangerous command', { subject: 'rm -rf /' }, { decision: 'allow_session' }, 'allow_once'],
  ['a site that asks each time', { source: 'site-ask' }, { decision: 'allow_session' }, 'allow_once'],
  ['a request without decisions of its own', {}, { decision: 'allow_always' }, 'allow_once'],
  ['two commands', { subject: 'npm install && npm test' }, { decision: 'allow_prefix', prefix: ['npm'] }, 'allow_once'],
  ['a prefix that is too broad', {}, { decision: 'allow_prefix', prefix: ['sudo'] }, 'allow_once'],
  ['one command', {}, { decision: 'allow_prefix', prefix: ['npm'] }, 'allow_prefix'],
  ['a request that offers no lasting refusal', {}, { decision: 'deny_always' }, 'deny_continue'],
  ['any request', { subject: 'rm -rf /' }, { decision: 'deny_abort' }, 'deny_abort'],
] as const satisfies readonly (readonly [
  string,
  Partial<ApprovalAsk>,
  { decision: string; prefix?: string[] },
  string,
])[]) {
  test(`${what}: "${response.decision}" takes effect as "${expected}", and the person is told why`, async () => {
    const { gate, shown, put } = openGate({
      // Stands in for whoever writes rules. It refuses any prefix with "sudo" in it, so that row
      // checks that a rule that wasn't written still leaves a single permission.
      appendPrefixRule: ({ prefix }) => ({ ok: !`${prefix}`.includes('sudo'), message: 'too broad' }),
    });
    await put({ ...ask, ...changes });
    const result = await gate.respondApproval({ id: shown().id, ...response });
    const isReduced = response.decision !== expected;
    // degraded is left out, not false, when the decision took effect as asked; "|| undefined"
    // turns the comparison into that form.
    assert.deepEqual([result.ok, result.decision, result.degraded], [true, expected, isReduced || undefined]);
    assert.equal(Boolean(result.message), isReduced);
  });
}

test('a card says why the call is dangerous, besides what the asker says', async () => {
  const { gate, shown } = openGate();
  const reasons = [];
  // The first command is dangerous and has a description: the gate's own reason comes first and
  // the agent's words on the next line. The second has neither, so the card falls back to a
  // general sentence.
  for (const [requestId, command, description] of [
    ['1', 'rm -r notes', 'tidies up'],
    ['2', 'npm install', undefined],
  ] as const) {
    // Two ids are needed because both requests stay open: with one id the second would get no
    // card, and shown() would return the first again.
    await track(gate, permission({ command }, { requestId, ...(description && { description }) }));
    reasons.push(shown().reason);
  }
  assert.deepEqual(reasons, [
    '高危动作（删除文件）任何模式下都需要人工确认\ntidies up',
    '智能体请求执行需要授权的操作',
  ]);
});

test('a card offers only what the request can have', async () => {
  const { shown, put } = openGate();
  // "ALLOW_ONCE" is recognised in capitals and "other" is dropped. The rest appear in the order of
  // the vocabulary, not in the asker's.
  const asked = {
    subject: 'npm test',
    suggestedPrefix: ['npm', 'test'],
    availableDecisions: ['ALLOW_ONCE', 'allow_prefix', 'deny_always', 'other'],
  };
  await put({ ...ask, ...asked });
  assert.deepEqual(shown().availableDecisions, ['allow_once', 'allow_prefix', 'deny_always']);
  // A dangerous command can't be allowed by prefix, so both that choice and the suggested words
  // go. "deny_always" stays, because it permits nothing.
  await put({ ...ask, ...asked, subject: 'rm -rf /' });
  assert.deepEqual(shown().availableDecisions, ['allow_once', 'deny_always']);
  assert.equal(shown().suggestedPrefix, undefined);
  // Where no rules may be added, even a harmless command loses the choice that would write one.
  const locked = openGate({ mayAddRules: () => false });
  await locked.put({ ...ask, ...asked });
  assert.deepEqual(locked.shown().availableDecisions, ['allow_once', 'deny_always']);
});

test('unknown words in a request count as their strictest or plainest', async () => {
  // With autoReview "off" the reviewer must not be called at all; if it were, the assertion would
  // fail.
  const { shown, put } = openGate({ review: () => assert.fail('nobody may review it') });
  // 22 entries, of which the first has a blank path. Blank ones are dropped before the list is cut
  // to 20, so "0" comes first and 20 remain; cutting first would leave 19.
  const fileChanges = [{ path: ' ', diff: '' }, ...Array.from({ length: 21 }, (_, n) => ({ path: `${n}`, diff: 'x' }))];
  // The cast to object lets values through that the type forbids, as a caller outside the type
  // checker could send them.
  const odd = { level: 'low', autoReview: 'off', subagentId: 'a b', networkHost: 'x/y', fileChanges } as object;
  await put({ ...ask, subject: 'x'.repeat(20_000), ...odd });
  const { level, subject, subagentId, networkHost, fileChanges: changes } = shown();
  // "low" is no known level and becomes "normal". The space and the slash don't fit the forms for
  // ids and hosts, so both fields are dropped. The subject of 20,000 characters is cut to 16,000
  // for the card.
  assert.deepEqual([level, subject.length, subagentId, networkHost], ['normal', 16_000, undefined, undefined]);
  assert.deepEqual([changes?.length, changes?.[0]?.path], [20, '0']);
});

test('a call whose arguments are nested a thousand levels deep still gets its card', async () => {
  const { gate, shown } = openGate();
  const settings = JSON.parse(`${'['.repeat(1000)}"end"${']'.repeat(1000)}`);
  await track(gate, permission({ settings }, { toolName: 'mcp_calendar_create' }));
  // Arguments are laid out as YAML, or as JSON where that fails. The check looks only for the name
  // "settings", so either layout will do.
  assert.match(shown().subject, /settings/);
});

test('a call allowed at one gate passes the other once, within 15 seconds', async () => {
  let now = 0;
  const { gate, shown, put } = openGate({ now: () => now });
  // Tells whether the other gate opened a new card. Such cards are never answered here and pile
  // up, which is why allow has to answer the newest.
  const asksAgain = async (callInput: Record<string, unknown>) => {
    const before = gate.listPendingApprovals().length;
    await put({ ...ask, callInput, cwd: folder });
    return gate.listPendingApprovals().length > before;
  };
  const allow = async (requestId: string, input: object = { command: 'npm install', timeout: 5 }) => {
    await track(gate, permission(input, { requestId }));
    await gate.respondApproval({ id: shown().id, approved: true });
  };
  await allow('first');
  // One argument differs, so the permission doesn't fit. It isn't used up either: the next line
  // still passes on it.
  assert.equal(await asksAgain({ command: 'npm install', timeout: 6 }), true);
  // The same arguments in another order count as the same call.
  assert.equal(await asksAgain({ timeout: 5, command: 'npm install' }), false);
  // The line above spent the permission, so an identical call is asked about again.
  assert.equal(await asksAgain({ timeout: 5, command: 'npm install' }), true);
  // The two values differ only beneath 30 nested lists. A comparison that gave up at some lesser
  // depth would take them for the same call.
  const nested = (path: string) => ({
    command: 'npm install',
    options: JSON.parse(`${'['.repeat(30)}"${path}"${']'.repeat(30)}`),
  });
  await allow('nested', nested('a'));
  assert.equal(await asksAgain(nested('b')), true);
  await allow('second');
  // The permission was given at 0, so at 15,001 it is one millisecond past its 15 seconds.
  now = 15_001;
  assert.equal(await asksAgain({ timeout: 5, command: 'npm install' }), true);
});

test('what was just allowed in one folder, or before the clock was set back, is asked about elsewhere and later', async () => {
  let now = 100_000;
  const { gate, shown, put } = openGate({ now: () => now });
  const allow = async (requestId: string) => {
    await track(gate, permission({ command: 'rm -rf build' }, { requestId }));
    await gate.respondApproval({ id: shown().id, approved: true });
  };
  const again = { ...ask, callInput: { command: 'rm -rf build' } };
  await allow('1');
  // Same command within the time limit, but another folder: "rm -rf build" would delete something
  // else there.
  await put({ ...again, cwd: tmpdir() });
  assert.equal(gate.listPendingApprovals().length, 1);
  // The clock now reads earlier than the moment of the permission. The time passed is then
  // -100,000, which is below 15,000 and would count as recent if only the upper limit were
  // checked.
  now = 0;
  await put({ ...again, cwd: folder });
  assert.equal(gate.listPendingApprovals().length, 2);
});

// The command stays the same while the file it runs changes. The second row has a large file with
// a zero character at its start, so the comparison can't be limited to short texts. In the last
// row only the version in package.json changes and the test script doesn't, so the permission
// still holds.
for (const [command, file, before, after, expected] of [
  ['bash build.sh', 'build.sh', 'echo built', 'echo built >result.txt', 'pending'],
  ['./build', 'build', `\0${'x'.repeat(300_000)}`, `\0${'y'.repeat(300_001)}`, 'pending'],
  ['make build', 'Makefile', 'build:\n\techo built', 'build:\n\techo other', 'pending'],
  ['npm test', 'package.json', '{"scripts":{"test":"node --test"}}', '{"scripts":{"test":"node a.js"}}', 'pending'],
  ['npm test', 'package.json', '{"version":"1"}', '{"version":"2"}', 'auto-allowed'],
] as const) {
  // The title shows 40 characters of the new content, since one row has 300,001 more after the
  // first.
  test(`"${command}", allowed for the session, is ${expected} once ${file} is ${after.slice(0, 40)}`, async () => {
    const { gate, shown } = openGate({ conversationMode: () => 'craft' });
    const cwd = mkdtempSync(join(tmpdir(), 'scripts-'));
    const run = () => track(gate, permission({ command }, { cwd }));
    writeFileSync(join(cwd, file), before);
    await run();
    await gate.respondApproval({ id: shown().id, decision: 'allow_session' });
    // Shows that the permission works while the file is untouched. Without this step, "pending"
    // after the change could also mean that nothing was ever remembered.
    assert.equal((await run()).result, 'auto-allowed');
    writeFileSync(join(cwd, file), after);
    assert.equal((await run()).result, expected);
  });
}

// Mode expert would let these calls run, so only the application's folder can hold them back. It
// is reached by name, link, variable, pattern and change of folder. Workspaces inside it are open
// to agents, but "super-tasks/../.." climbs from there back to the account's folder. "database"
// merely begins with the same letters.
for (const [toolName, toolInput, expected] of [
  ['read_file', { path: 'data/conversations.json' }, 'pending'],
  ['terminal', { command: 'ls ./data/accounts' }, 'pending'],
  ['terminal', { command: 'ls', cwd: 'linked' }, 'pending'],
  ['write_file', { path: 'data/new.json', content: '' }, 'pending'],
  ['terminal', { command: 'cat $QUORVANE_HOME/../conversations.json' }, 'pending'],
  ['terminal', { command: 'cat d*/conversations.json' }, 'pending'],
  ['terminal', { command: 'cd .. && cat */data/conversations.json' }, 'pending'],
  ['write_file', { path: 'data/workspace/a.md', content: '' }, 'auto-allowed'],
  ['write_file', { path: 'data/accounts/a1/workspaces/super-tasks/run/a.md', content: '' }, 'auto-allowed'],
  ['write_file', { path: 'data/accounts/a1/workspaces/super-tasks/../../a.json', content: '' }, 'pending'],
  ['terminal', { command: 'ls database' }, 'auto-allowed'],
] as const) {
  test(`with the application's own data, ${toolName} of ${JSON.stringify(toolInput)} is ${expected} in mode expert`, async () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    mkdirSync(join(home, 'data'));
    // The target is relative to the folder of the link, so "linked" leads to the data folder
    // beside it.
    symlinkSync('data', join(home, 'linked'));
    const { gate, shown } = openGate({ conversationMode: () => 'expert', ownFolder: join(home, 'data') });
    // The row's folder is also made the conversation's working folder; rows without one start in
    // the home folder.
    const cwd = join(home, 'cwd' in toolInput ? toolInput.cwd : '');
    assert.equal((await track(gate, permission(toolInput, { toolName, cwd }))).result, expected);
    // Checks the ground as well as the result, because a card opened for some other reason would
    // pass the first assertion too.
    if (expected === 'pending') assert.match(shown().reason, /使用本应用自己的数据/);
  });
}

// A given file may be read without a question, by exactly that path and only with a reading tool.
// Writing it, or naming it in a command, still asks. Being given doesn't open what lies in .ssh.
for (const [toolName, toolInput, expected] of [
  ['read_file', { path: '/desk/report.txt', offset: 2 }, 'auto-allowed'],
  ['read_file', { path: '/data/saved/picture.png' }, 'auto-allowed'],
  ['read_file', { path: '/desk/other.txt' }, 'pending'],
  ['read_file', { path: '/desk/.ssh/id_rsa' }, 'pending'],
  ['write_file', { path: '/desk/report.txt', content: '' }, 'pending'],
  ['terminal', { command: 'cat /desk/report.txt' }, 'pending'],
] as const) {
  test(`of the files that a person gave, ${toolName} of ${JSON.stringify(toolInput)} is ${expected}`, async () => {
    const givenFiles = () => ['/desk/report.txt', '/data/saved/picture.png', '/desk/.ssh/id_rsa'];
    // The saved picture lies inside the application's own folder, so its row also shows that a
    // given file may be read there.
    const { gate } = openGate({ conversationMode: () => 'ask', ownFolder: '/data', givenFiles });
    assert.equal((await track(gate, permission(toolInput, { toolName, cwd: '/work' }))).result, expected);
  });
}

test('a disk that never answers stops nobody else, and a person decides', async () => {
  // The real function is taken out before it is replaced. Other paths are passed on to it; calling
  // fs.lstat inside the mock would call the mock again.
  const { lstat } = fs;
  const isSilent = (path: unknown) => String(path).startsWith('/mnt/nas');
  const silent = mock.method(fs, 'lstat', (path: string) => (isSilent(path) ? new Promise(() => {}) : lstat(path)));
  // Modules that imported lstat by name keep their own binding, which changes only when the
  // built-in exports are synchronised. The same call is needed after the restore below.
  syncBuiltinESMExports();
  const { gate, shown } = openGate({ conversationMode: () => 'expert' });
  // Not awaited: the second request has to be judged while this one is stuck on the disk.
  const asked = track(gate, permission({ command: 'ls /mnt/nas' }));
  const other = permission({ command: 'ls' }, { requestId: 'other' });
  assert.equal((await track(gate, other)).result, 'auto-allowed');
  // The lookup never ends, so this resolves only because the gate stops waiting by itself. What it
  // couldn't see goes to a person, even in mode expert.
  assert.equal((await asked).result, 'pending');
  assert.match(shown().reason, /磁盘没有回应/);
  silent.mock.restore();
  syncBuiltinESMExports();
});

test('a picture written out in a command takes no time to judge', async () => {
  const { gate } = openGate({ conversationMode: () => 'expert' });
  const start = workedTime();
  // 80,000 times five characters make one word of 400,000. A pattern that goes back over it again
  // and again would go far beyond the limit below.
  await track(gate, permission({ command: `echo ${'QUJD/'.repeat(80_000)}` }));
  assert.ok(workedTime() - start < 3000);
});

test('a request that ends before its files were seen gets no card', async () => {
  const { gate, pushes } = openGate();
  // Neither request is awaited before it is withdrawn, so both are still being judged and have no
  // card yet.
  const tracked = track(gate, permission({ command: 'ls' }));
  const waiting = gate.requestApproval(ask);
  assert.equal(gate.cancelExternalApproval(conversationApprovalKey('chat', 'request')), true);
  // One, not two: the request cancelled by its key just before no longer counts.
  assert.equal(gate.revokeConversationApprovals({ conversationId: 'chat' }), 1);
  assert.deepEqual([(await tracked).result, await waiting], ['pending', false]);
  // No card was shown, so windows aren't told of an end either.
  assert.equal(pushes.length, 0);
});

test('what was allowed for the session is asked about again once a link leads elsewhere', async () => {
  const { gate, shown } = openGate();
  const [cwd, link] = [folder, join(folder, 'link')];
  const read = () => track(gate, permission({ path: 'link' }, { toolName: 'read_file', cwd }));
  symlinkSync('/etc/hosts', link);
  await read();
  await gate.respondApproval({ id: shown().id, decision: 'allow_session' });
  assert.equal((await read()).result, 'auto-allowed');
  // Removes the link and not the file it leads to. The path in the request stays "link"
  // throughout, so only the changed target can bring the question back.
  rmSync(link);
  symlinkSync('/etc/passwd', link);
  assert.equal((await read()).result, 'pending');
});

// The commands name nothing sensitive by themselves; the folder they run in makes the difference.
// Mode expert would otherwise run them unasked.
for (const [place, file] of [
  ['.ssh', 'work'],
  ['.aws', 'credentials'],
] as const) {
  test(`whoever works in ${place} is asked about each file there, in every mode`, async () => {
    const { gate } = openGate({ conversationMode: () => 'expert' });
    const cwd = join(folder, place);
    assert.equal((await track(gate, permission({ command: `cat ${file}` }, { cwd }))).result, 'pending');
  });
}

test('what was allowed once is asked about again where it was asked before', async () => {
  const { gate, shown } = openGate();
  await track(gate, permission({ command: 'npm install' }));
  await gate.respondApproval({ id: shown().id, decision: 'allow_once' });
  // A new id makes this a request of its own. The short permission that carries over to the other
  // gate must not serve the gate where it was given.
  assert.equal((await track(gate, permission({ command: 'npm install' }, { requestId: 'again' }))).result, 'pending');
});

test('against a review nothing is allowed for longer than once', async () => {
  const { gate, shown, put } = openGate({ review: async () => ({ verdict: 'deny', rationale: 'odd' }) });
  await put(ask);
  // The card may appear while the review is still under way. This turn of the event loop lets the
  // verdict be noted first; an earlier answer would be judged without it.
  await new Promise(setImmediate);
  assert.equal((await gate.respondApproval({ id: shown().id, decision: 'allow_session' })).decision, 'allow_once');
});

test('the person hears when a decision reached nobody', async () => {
  const { gate, shown, settled } = openGate();
  // The callback reports that the agent couldn't be reached.
  await track(gate, permission({ command: 'ls' }), { ok: false, message: 'the turn is over' });
  const result = await gate.respondApproval({ id: shown().id, approved: true });
  assert.deepEqual(result, { ok: false, message: 'the turn is over' });
  // The person's answer failed, yet the request is over and its card is taken down.
  assert.equal(settled().length, 1);
});

test('"deny and stop" stops the turn after the refusal has arrived', async () => {
  // The promise resolves with the conversation whose turn is stopped, so the test can wait for the
  // stop whenever it comes.
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  const { gate, shown } = openGate({ abortTurn: ({ conversationId }) => resolve(conversationId) });
  const { decisions } = await track(gate, permission({ command: 'ls' }));
  await gate.respondExternalApproval(conversationApprovalKey('chat', 'request'), { decision: 'deny_abort' });
  // The refusal has reached the agent by the time the answer returns. The stop is awaited
  // separately, as it may follow later.
  assert.equal(decisions[0]?.[1].decision, 'deny_abort');
  assert.equal(await promise, 'chat');
  assert.equal(shown(), undefined);
});

// Only a consent with "decide" settles the request. "at once" is an unknown word and is read as
// "advisory", so that a misspelt mode can't let a model decide.
for (const [what, verdict, autoReview, expected] of [
  ['consent settles it', { verdict: 'allow', rationale: 'safe' }, 'decide', 'settled'],
  ['consent only advises when asked so', { verdict: 'allow', rationale: 'safe' }, 'advisory', 'shown'],
  ['with a word that nobody knows it only advises', { verdict: 'allow', rationale: 'safe' }, 'at once', 'shown'],
  ['a refusal only advises', { verdict: 'deny', rationale: 'odd' }, 'decide', 'shown'],
] as const) {
  test(`a model reviews a request: ${what}`, async () => {
    // The verdict is held back until the card has been seen with reviewing set. A review that
    // answered at once might settle the request before there was anything to look at.
    const review = Promise.withResolvers<ReviewVerdict>();
    const { shown, settled, put } = openGate({ review: () => review.promise });
    const { answer } = await put({ ...ask, autoReview: autoReview as 'decide' });
    assert.equal(shown().reviewing, true);
    review.resolve(verdict);
    await new Promise(setImmediate);
    if (expected === 'settled') {
      assert.equal((await answer).approved, true);
      assert.equal(settled().length, 1);
    } else {
      // The person still decides, now with the verdict on the card and the mark of a running
      // review gone.
      assert.deepEqual([shown().reviewing, shown().review], [false, verdict]);
    }
  });
}

test('whoever comes first ends a request, and everybody else finds it ended', async () => {
  const review = Promise.withResolvers<ReviewVerdict>();
  const written = Promise.withResolvers<{ ok: boolean }>();
  // Both promises stay open, so the test chooses the order in which the review and the writing of
  // the rule come to an end.
  const { gate, shown, settled } = openGate({ review: () => review.promise, appendPrefixRule: () => written.promise });
  const { decisions } = await track(gate, permission({ command: 'npm install' }));
  const { id } = shown();
  const key = conversationApprovalKey('chat', 'request');
  // Not awaited, because it can't finish before the rule is written. From here on the request
  // belongs to this answer, though it hasn't been settled.
  const response = gate.respondApproval({ id, decision: 'allow_prefix', prefix: ['npm'] });

  // The consent comes too late. So do the cancelling, the revoking, the second answer and the
  // settling from outside: each must find the request taken and change nothing.
  review.resolve({ verdict: 'allow', rationale: 'safe' });
  await new Promise(setImmediate);
  assert.equal(gate.cancelExternalApproval(key), false);
  assert.equal(gate.revokeConversationApprovals({ conversationId: 'chat' }), 0);
  assert.equal((await gate.respondApproval({ id, approved: false })).ok, false);
  gate.settleExternalApproval(key, false, 'user');
  written.resolve({ ok: true });

  assert.equal((await response).decision, 'allow_prefix');
  // One settled push and one decision, both from the first answer, although five others tried in
  // between.
  assert.deepEqual(settled(), [{ id, approved: true }]);
  assert.equal(decisions.length, 1);
});

test('an abort withdraws a waiting request and says why', async () => {
  const { gate, settled, shown, put } = openGate();
  const controller = new AbortController();
  const { answer } = await put(ask, controller.signal);
  const { id } = shown();
  // The reason of the abort goes to the windows as the message; the waiting caller only learns
  // that nothing was approved.
  controller.abort('the run was stopped');
  assert.deepEqual(await answer, { approved: false });
  assert.deepEqual(settled(), [{ id, approved: false, cancelled: true, message: 'the run was stopped' }]);
  // The signal has fired already, so the request is refused without a card. The number of settled
  // pushes stays at one.
  assert.deepEqual(await gate.requestApprovalDecision(ask, controller.signal), { approved: false });
  assert.equal(settled().length, 1);
});

test('stopping a conversation revokes its own requests and leaves those of a workflow run', async () => {
  const { gate, put } = openGate();
  // Ties the session "worker" to the run "run". A request from that session gets this run id,
  // whatever run id the asker gives, here "ignored".
  const endScope = registerWorkflowApprovalSession('worker', { runId: 'run' });
  const { answer: revoked } = await put(ask);
  for (const other of [
    { sessionId: 'worker', runId: 'ignored' },
    { conversationId: 'other', sessionId: 'session' },
  ]) {
    await put({ ...ask, ...other });
  }
  // The run id was noted when the request came in, so ending the tie now doesn't turn it back into
  // a request of the conversation.
  endScope();
  assert.equal(gate.revokePendingApprovals({ conversationId: 'chat' }), 0);
  // Only the plain request goes. The one from "worker" belongs to a run although its session is
  // listed, and the one from "session" names another conversation.
  assert.equal(gate.revokeConversationApprovals({ conversationId: 'chat', sessionIds: ['session', 'worker'] }), 1);
  assert.equal((await revoked).approved, false);
  assert.deepEqual(
    gate.listPendingApprovals().map(({ runId, conversationId }) => [runId, conversationId]),
    [
      ['run', 'chat'],
      [undefined, 'other'],
    ],
  );
});

test('a held request no longer releases itself', async () => {
  const { gate, shown } = openGate();
  let holds = 0;
  await gate.trackExternalApproval({ ...ask, autoReleaseAt: 5 }, { externalKey: 'node', onDecision: () => {} });
  const { id } = shown();
  // Nobody has said yet how to stop the release, so the hold is refused and the request keeps its
  // time.
  assert.equal(gate.holdApprovalAutoRelease(id), false);
  gate.registerApprovalAutoReleaseHold('node', () => holds++);
  assert.equal(gate.holdApprovalAutoRelease(id), true);
  assert.equal(gate.holdApprovalAutoRelease(id), true);
  // The second hold also reports success, but the callback ran only the first time.
  assert.equal(holds, 1);
  assert.deepEqual([shown().autoReleaseAt, shown().autoReleaseHeld], [undefined, true]);
});

test('one key never gets two cards, and a full table refuses whoever waits for it', async () => {
  const { gate, put } = openGate();
  // Both rounds use the same conversation and request id, so the second finds the card that is
  // already open.
  for (let count = 0; count < 2; count++) await track(gate, permission({ command: 'ls' }));
  assert.equal(gate.listPendingApprovals().length, 1);
  // One card is there already, so 999 more make 1,000. These requests have no key of their own, so
  // each gets a card.
  for (let count = 1; count < 1000; count++) await put(ask);
  // Answered with false at once; a caller without a card would otherwise wait for a decision that
  // nobody can make.
  assert.equal(await gate.requestApproval(ask), false);
  // This caller waits for nothing and is told "pending", but the count below shows that no card
  // was added.
  assert.equal((await track(gate, permission({ command: 'ls' }, { requestId: 'late' }))).result, 'pending');
  assert.equal(gate.listPendingApprovals().length, 1000);
});

test('a waiting request reminds until it ends', async () => {
  // Only the interval and the date are mocked. setImmediate must stay real, because put relies on
  // it to let the gate get on.
  mock.timers.enable({ apis: ['setInterval', 'Date'] });
  const { gate, pushes, shown, put } = openGate({ now: () => Date.now() });
  await put(ask);
  mock.timers.tick(30_000);
  mock.timers.tick(30_000);
  await gate.respondApproval({ id: shown().id, approved: true });
  // Long enough for two more reminders; the list below has only those from before the answer.
  mock.timers.tick(60_000);
  mock.timers.reset();
  const reminders = pushes.filter(({ push }) => push === 'APPROVAL_STILL_WAITING');
  assert.deepEqual(
    reminders.map(({ payload }) => (payload as { waitedMs?: number }).waitedMs),
    [30_000, 60_000],
  );
});

test('a connector tool can be allowed for good, other tools cannot', async () => {
  const allowed: string[] = [];
  const { gate, shown, put } = openGate({ allowConnectorToolAlways: ({ tool }) => allowed.push(tool) });
  const connector = { id: 'crm', tool: 'find_lead' };
  // Both requests are approved. For the one without a connector there is no tool to remember, so
  // it still runs this time, but with degraded set.
  for (const [changes, degraded] of [
    [{ toolName: 'find_lead', connector }, undefined],
    [{}, true],
  ] as const) {
    await put({ ...ask, ...changes });
    const result = await gate.respondApproval({ id: shown().id, approved: true, alwaysAllowTool: true });
    assert.deepEqual([result.ok, result.degraded], [true, degraded]);
  }
  assert.deepEqual(allowed, ['find_lead']);
});

// A person's choice outranks the mode in either direction. In the last row isChosen is false, so
// "ask" carries no weight and mode expert lets the call run.
for (const [what, decision, isChosen, mode, expected] of [
  ['what a person allowed runs unasked in a careful chat', 'auto', true, 'plan', 'auto-allowed'],
  ['what a person wants to see is asked in every mode', 'ask', true, 'expert', 'pending'],
  ['what a person forbade is refused in every mode', 'deny', true, 'expert', 'auto-denied'],
  ['without a choice the mode decides', 'ask', false, 'expert', 'auto-allowed'],
] as const) {
  test(`tools of connectors: ${what}`, async () => {
    const tool = { connectorId: 'crm', connectorName: 'CRM', tool: 'update_lead', decision, isChosen };
    // The lookup goes by the agent's long name of the tool, while the card shows the connector's
    // own short one.
    const toolPolicy = (name: string) => (name === 'mcp__crm__update_lead' ? tool : undefined);
    const { gate, shown } = openGate({ toolPolicy, conversationMode: () => mode });
    const { result } = await track(gate, permission({ id: 7 }, { toolName: 'mcp__crm__update_lead' }));
    assert.equal(result, expected);
    if (result === 'pending') assert.deepEqual(shown().connector, { id: 'crm', name: 'CRM', tool: 'update_lead' });
  });
}

// The tool passes for one that only reads, so its statement decides. The second row has a quoted
// name with a space and an alias, the third hides its INSERT behind EXPLAIN ANALYZE.
for (const [sql, expected] of [
  ['SELECT * FROM leads', 'auto-allowed'],
  ['UPDATE `all leads` AS l SET l.open = 0', 'pending'],
  ['EXPLAIN ANALYZE INSERT IGNORE INTO leads VALUES (1)', 'pending'],
] as const) {
  test(`where people want to be asked before changes, ${sql} is ${expected}`, async () => {
    const tool = { connectorId: 'db', connectorName: 'DB', tool: 'query', decision: 'auto', isChosen: true } as const;
    const toolPolicy = () => ({ ...tool, isAutoToRead: true });
    const { gate } = openGate({ toolPolicy, conversationMode: () => 'expert' });
    assert.equal((await track(gate, permission({ sql }, { toolName: 'mcp__db__query' }))).result, expected);
  });
}

test('a dangerous call of a connector is confirmed, whatever somebody allowed', async () => {
  const tool = { connectorId: 'crm', connectorName: 'CRM', tool: 'bash', decision: 'auto', isChosen: true } as const;
  const { gate } = openGate({ toolPolicy: () => tool });
  // The person's "auto" would let this tool run unasked, but the command is dangerous, and that
  // check isn't overruled by a choice.
  const call = permission({ command: 'rm -rf /' }, { toolName: 'mcp__crm__bash' });
  assert.equal((await track(gate, call)).result, 'pending');
});

test('where agents may only read, nobody is past the company’s word, whatever the mode', async () => {
  // A variable, because the option reads it anew for each request: the test moves from asking to
  // refusing on the same gate.
  let onMatch: 'ask' | 'deny' = 'ask';
  const readOnlyPaths = () => ({ patterns: ['contracts'], onMatch });
  const { gate, shown, put } = openGate({ readOnlyPaths, conversationMode: () => 'expert' });
  const write = { ...ask, toolName: 'write_file', subject: 'contracts/a.md', callInput: { path: 'contracts/a.md' } };
  await put(write);
  assert.equal(shown().level, 'elevated');
  onMatch = 'deny';
  // Mode expert doesn't help: the refusal comes without a card and names the path pattern that was
  // met.
  const refused = await gate.requestApprovalDecision(write);
  assert.deepEqual([refused.approved, refused.denyReason?.includes('contracts')], [false, true]);
  // The subject still names "contracts/a.md"; only the argument has changed. That this passes
  // shows that the path in the arguments is what counts.
  const elsewhere = { ...write, callInput: { path: 'notes/a.md' } };
  assert.equal(await gate.requestApproval(elsewhere), true);
});

test('the audit trail tells who decided what', async () => {
  const endTrail = openAuditTrail(mkdtempSync(join(tmpdir(), 'audit-')));
  const company = rule('forbidden', 'curl');
  // The rule is recognised by being the same object, so getRules has to hand out this one and not
  // a copy.
  const { gate, shown, put } = openGate({ getRules: () => [company], isEnterpriseRule: (found) => found === company });
  await put(ask);
  await gate.respondApproval({ id: shown().id, approved: true });
  await gate.requestApproval({ ...ask, subject: 'curl x.example' });
  const lines = listAudit({ action: 'approval.decision' });
  // Closed before the comparison, so that a failing assertion doesn't leave the trail open for
  // other tests.
  endTrail();
  // The newest line comes first. The refusal has the system as its actor and "requirements" as its
  // source, because a company rule made it; the person's own answer has no source.
  assert.deepEqual(
    lines.map(({ actor, result, subject, source }) => [actor, result, subject, source]),
    [
      ['system', 'deny', 'curl x.example', 'requirements'],
      ['user', 'allow', 'npm install', undefined],
    ],
  );
});

// The links hide a shell start file, a private key and the whole .ssh folder behind harmless
// names. The calls reach them by tool argument, by redirection, in quotes and through the working
// folder.
for (const [toolName, toolInput] of [
  ['write_file', { path: 'docs/notes.txt', content: 'x' }],
  ['read_file', { path: './docs/key' }],
  ['write_file', { path: 'docs/all/authorized_keys' }],
  ['terminal', { command: 'echo x >>docs/notes.txt' }],
  ['terminal', { command: 'head "docs/key"' }],
  ['terminal', { command: 'cp /tmp/x authorized_keys', cwd: 'docs/all' }],
] as const) {
  test(`${toolName} on ${JSON.stringify(toolInput)} is judged by the file behind the link, which the card shows`, async () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    const cwd = join(home, 'project');
    for (const made of ['.ssh', 'project/docs']) mkdirSync(join(home, made), { recursive: true });
    for (const file of ['.bashrc', '.ssh/id_rsa', 'project/docs/plain.txt']) writeFileSync(join(home, file), '');
    // Link targets are relative to project/docs, so two steps up lead to the home folder made
    // above, not to that of whoever runs the test.
    symlinkSync('../../.bashrc', join(cwd, 'docs/notes.txt'));
    symlinkSync('../../.ssh/id_rsa', join(cwd, 'docs/key'));
    symlinkSync('../../.ssh', join(cwd, 'docs/all'));
    const { gate, shown } = openGate({ conversationMode: () => 'expert' });
    const harmless = permission({ path: 'docs/plain.txt' }, { toolName: 'write_file', requestId: 'plain', cwd });
    // An ordinary file in the same folder is written unasked, so it must be the links that cause
    // the questions below.
    assert.equal((await track(gate, harmless)).result, 'auto-allowed');
    const start = join(cwd, 'cwd' in toolInput ? toolInput.cwd : '');
    assert.equal((await track(gate, permission(toolInput, { toolName, cwd: start }))).result, 'pending');
    // The real path follows the subject on a line of its own after an arrow. The end of the
    // pattern allows .bashrc, .ssh itself or one file in it.
    assert.match(shown().subject, /\n→ .*\/home-[^/]+\/\.(?:bashrc|ssh(?:\/\w+)?)$/);
  });
}
