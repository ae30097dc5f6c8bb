/*
 * Checks how connector definitions are validated, written to the agent's settings and read back,
 * and how their tools are classified and named. Most definitions are built by `define`, so they
 * have passed `normalizeConnectorDef` and carry its defaults before a test uses them. The write
 * tests then hand them to `toAgentEntry`, and the round trip returns through `fromAgentEntry`.
 * Tables of cases produce one named test per row, so a failure tells which case broke. The
 * fixtures are shared and must not be changed by a test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorDef } from '../../../bridge/requests/connectors.ts';
import { fromAgentEntry, toAgentEntry } from './agentEntry.ts';
import { detectToolCollisions } from './collisions.ts';
import { connectorSecretRefs, normalizeConnectorDef } from './connectorDef.ts';
import { secretEnvName, secretRefFromEnvName } from './secretNames.ts';
import { classifyToolAccess, effectiveToolApproval } from './toolAccess.ts';

const stdio = { kind: 'stdio', command: 'npx', args: ['-y', 'server'] };
const http = { kind: 'http', url: 'https://crm.example/mcp' };
/**
 * Fields in `given` replace the defaults whole: a test that passes `transport` has to spread
 * `stdio` or `http` itself. Variables of the computer are allowed here, unlike in the test for
 * packages.
 */
const define = (given: object): ConnectorDef =>
  normalizeConnectorDef({ id: 'crm', transport: stdio, ...given }, { allowEnvRefs: true });
/**
 * No cap and no exclusions, so `toAgentEntry` adds no `tools` to a fresh entry.
 */
const written = { excludes: [], previousManagedExcludes: [] };

// Each row holds something that could get lost on the way: plain `$HOME` beside secret references,
// a lower-case `authorization` beside the token's own header, a sign-in, and a forbidden connector
// whose entry says off while its record says on.
for (const [what, def] of [
  [
    'a program with secrets',
    define({
      transport: {
        ...stdio,
        args: ['--key=${secret:connector:crm.key}', '$HOME', '${HOME}'],
        env: { REGION: 'eu', KEY: '${secret:connector:crm.key}' },
      },
      auth: { kind: 'bearer', secretRef: 'connector:crm.token' },
    }),
  ],
  [
    "a service with a token, beside the user's own header",
    define({
      transport: { ...http, headers: { authorization: 'Basic eHg6eQ==', 'X-Team': '${secret:team}' } },
      auth: { kind: 'bearer', secretRef: 'token' },
    }),
  ],
  ['a service where people sign in', define({ transport: http, auth: { kind: 'oauth', issuer: 'crm.example' } })],
  ['a forbidden one that is on', define({ approval: 'deny', enabled: true, toolTimeoutMs: 90_500 })],
] as const) {
  // The settings passed as the record lack the transport, so that part can only come from the
  // entry. Writing over the entry a second time must change nothing.
  test(`is read as it was written: ${what}`, () => {
    const entry = toAgentEntry(def, undefined, written);
    assert.doesNotMatch(JSON.stringify(entry), /secret:/);
    const { id, transport: _, ...settings } = def;
    assert.deepEqual(fromAgentEntry(id, entry, settings), def);
    assert.deepEqual(toAgentEntry(def, entry, written), entry);
  });
}

// The new definition has no `env`, so the old one must vanish with the old command, while
// `sampling` and the foreign `auth` stay.
test('what people and the agent added to an entry stays', () => {
  const entry = {
    command: 'old',
    env: { OLD: '1' },
    sampling: { enabled: false },
    auth: 'header',
    tools: { include: ['a'], exclude: ['mine', 'taken_before'] },
  };
  // `mine` is both the user's and excluded now, and must appear once; `taken_before` was managed
  // last time and goes.
  const options = { excludes: ['taken', 'mine'], previousManagedExcludes: ['taken_before'] };
  const next = toAgentEntry(define({}), entry, options);
  assert.deepEqual(
    [next.command, next.env, next.sampling, next.auth, next.tools],
    ['npx', undefined, { enabled: false }, 'header', { include: ['a'], exclude: ['mine', 'taken'] }],
  );
  // A lone string is accepted as a list of one.
  const single = { ...entry, tools: { exclude: 'mine' } };
  assert.deepEqual(toAgentEntry(define({}), single, written).tools, { exclude: ['mine'] });
});

test('entries written by hand are read with usual limits', () => {
  // With both keys present the address wins. A timeout of 0 falls back to 120,000 ms, 2.5 s
  // becomes 2500 ms, and the missing name becomes the id.
  const def = fromAgentEntry('own', { url: 'https://a.example', command: 'npx', timeout: 0, connect_timeout: 2.5 });
  assert.deepEqual(
    [def?.transport.kind, def?.toolTimeoutMs, def?.startupTimeoutMs, def?.name],
    ['http', 120_000, 2500, 'own'],
  );
  assert.equal(fromAgentEntry('own', { enabled: true }), undefined);
  assert.equal(fromAgentEntry('own', 'npx'), undefined);
});

// Both `..` and `__proto__` consist of characters that `CONNECTOR_ID_RE` allows; the rule for the
// first character refuses them, and it is skipped for known entries. In the last row the message
// must start with `A`, the variable's name, since that is the place reported.
for (const [what, given, message] of [
  ['an id that leads elsewhere', { id: '..' }, /连接器 ID/],
  ['an id that JavaScript takes for something else', { id: '__proto__' }, /连接器 ID/],
  ["the application's own id", { id: 'app-bridge' }, /应用自己/],
  ['an unknown level', { approval: 'always' }, /审批档/],
  ['another address than of the web', { transport: { kind: 'http', url: 'file:///etc/passwd' } }, /http/],
  ['a line break in an argument', { transport: { ...stdio, args: ['a\nb'] } }, /控制字符/],
  [
    'a secret without a valid name',
    { transport: { ...stdio, args: ['${secret:a b}'] } },
    /凭据引用无效：\$\{secret:a b\}/,
  ],
  ['a variable without a valid name', { transport: { ...stdio, env: { A: '${1}' } } }, /^A 里的环境变量引用无效/],
] as const) {
  test(`refuses ${what}`, () => assert.throws(() => define(given), { code: 'INVALID_CONNECTOR', message }));
}

test('packages may not read variables of this computer', () => {
  const given = { id: 'crm', transport: { ...stdio, env: { A: '${HOME}' } } };
  const message = 'A 不允许引用环境变量 ${HOME}（请改用凭据引用 ${secret:名称}）';
  assert.throws(() => normalizeConnectorDef(given, { allowEnvRefs: false }), { message });
  assert.equal(define({}).approval, 'ask_write');
});

// Only the exact spelling that `secretEnvName` gives may be turned back; near misses and ordinary
// variables yield nothing.
test('secrets have names that only we give', () => {
  const name = secretEnvName('connector:crm.key');
  assert.match(name, /^QUORVANE_SECRET_[0-9A-F]+$/);
  assert.equal(secretRefFromEnvName(name), 'connector:crm.key');
  for (const other of [name.toLowerCase(), `${name}0`, 'QUORVANE_SECRET_', 'QUORVANE_SECRET_HEADER_1', 'HOME']) {
    assert.equal(secretRefFromEnvName(other), undefined);
  }
  // Two references in one argument are both found, and the repeated `b` is dropped, in order of
  // first appearance.
  const def = define({ transport: { ...stdio, args: ['${secret:b}${secret:a}', '${secret:b}'] } });
  assert.deepEqual(connectorSecretRefs(def), ['b', 'a']);
});

// Pairs show what tips the balance: `merge` counts as an action in `merge_merge_request` but not
// in `get_merge_request`. The names `weather` and `orders` say nothing, so the description
// decides. In the Chinese rows about asking customers, sending counts within the first sentence
// but not after its full stop.
for (const [name, description, access] of [
  ['get_comment', '', 'read'],
  ['post_comment', '', 'write'],
  ['close_issue', '', 'write'],
  ['list_and_delete', '', 'write'],
  ['find_and_notify', '', 'write'],
  ['get_order', '', 'read'],
  ['ask_user', '', 'read'],
  ['listOpenIssues', '', 'read'],
  ['HTTPGet', '', 'read'],
  ['get_merge_request', '', 'read'],
  ['merge_merge_request', '', 'write'],
  ['resolve_merge_request_thread', '', 'write'],
  ['resolve-library-id', 'Resolves a package name to an id', 'read'],
  ['change_status', '', 'write'],
  ['select_rows', 'Selects rows of a table', 'read'],
  ['browser_select_option', 'Select an option in a dropdown', 'write'],
  ['puppeteer_select', 'Select an element on the page with Select tag', 'write'],
  ['weather', 'Returns nothing of note', 'write'],
  ['weather', 'Fetch the weather', 'read'],
  ['weather', 'Will send a mail', 'write'],
  ['orders', '查询订单', 'read'],
  ['orders', '询问客户并发送邮件。', 'write'],
  ['orders', '询问客户的地址。然后发送', 'read'],
  ['orders', '把订单写入系统', 'write'],
] as const) {
  test(`${name} ${description} is of the kind "${access}"`, () =>
    assert.equal(classifyToolAccess(name, description), access));
}

test("a tool's own level goes first, and a person's mark before what its name tells", () => {
  const def = { approval: 'ask_write', toolApprovals: { drop: 'deny' }, toolAccess: { sync: 'read' } } as const;
  // `constructor` exists on every plain object, so a careless lookup in `toolApprovals` would find
  // a function instead of no level.
  const levels = ['get', 'send', 'sync', 'drop', 'constructor'].map(
    (tool) => effectiveToolApproval(def, tool).approval,
  );
  assert.deepEqual(levels, ['auto', 'ask', 'auto', 'deny', 'ask']);
});

test('the connector that stands first keeps a name, unless it is off', () => {
  const tools = (...names: string[]) => names.map((name) => ({ name, description: '' }));
  // `a.b` is off and registers no owner, so `get` stays free for `a_b`. Its second `get` is a
  // repeat, and `g_et` meets the agent name already taken by `g et`.
  const found = detectToolCollisions(
    [
      { id: 'a.b', active: false, tools: tools('get') },
      { id: 'a_b', active: true, tools: tools('get', 'get', 'g et', 'g_et', '') },
      { id: 'files', active: true, tools: tools('read') },
    ],
    new Set(['mcp_files_read']),
  );
  assert.deepEqual(
    [...found.values()].flat().map(({ collidedWith }) => collidedWith),
    [undefined, undefined, 'a_b/get', undefined, 'a_b/g et', 'invalid-name', 'builtin:mcp_files_read'],
  );
});
