import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectorSecretRefs } from '../definition/connectorDef.ts';
import { convertServer, serversFrom } from './servers.ts';

function convert(settings: object, name = 'crm') {
  const [server] = serversFrom({ [name]: settings });
  assert.ok(server);
  const conversion = convertServer(server);
  assert.ok('def' in conversion, JSON.stringify(conversion));
  return conversion;
}

/** Each holds this secret, and none may hand it on. */
const SECRET = 'hunter2hunter2';
for (const [what, settings, names] of [
  ['an option', { command: 'crm', args: ['--api-key', SECRET] }, ['API_KEY']],
  ['an option with its value', { command: 'crm', args: [`--api-key=${SECRET}`] }, ['API_KEY']],
  ['a variable of a container', { command: 'docker', args: ['run', '-e', `TOKEN=${SECRET}`, 'crm'] }, ['TOKEN']],
  ['the same in one word', { command: 'docker', args: ['run', `--env=TOKEN=${SECRET}`, 'crm'] }, ['TOKEN']],
  ['a header of a bridge', { command: 'npx', args: ['-H', `Authorization: Bearer ${SECRET}`] }, ['AUTHORIZATION']],
  ['a line for a shell', { command: 'sh', args: ['-c', `API_KEY=${SECRET} npx crm`] }, ['API_KEY']],
  ['a program with its options', { command: `npx crm --db-pass ${SECRET}` }, ['DB_PASS']],
  ['a database', { command: 'npx', args: ['pg', `postgres://ann:${SECRET}@db/crm`] }, ['ARG_1']],
  ['a token by its look', { command: 'crm', args: [`sk-${SECRET}`] }, ['ARG_0']],
  ['a variable', { command: 'crm', env: { CRM_KEY: SECRET, REGION: 'eu' } }, ['CRM_KEY']],
  ['a variable by its value', { command: 'crm', env: { DB: `mysql://ann:${SECRET}@db` } }, ['DB']],
  ['a header', { url: 'https://crm.example', headers: { 'X-Api-Key': SECRET } }, ['X_API_KEY']],
  [
    'a key that a service is shown',
    { url: 'https://crm.example', headers: { authorization: `Bearer ${SECRET}` } },
    ['TOKEN'],
  ],
  [
    'a key of a variable, which counts before a header',
    { url: 'https://crm.example', bearer_token_env_var: 'CRM', headers: { Authorization: `Basic ${SECRET}` } },
    ['TOKEN'],
  ],
  ['two of one name', { command: 'crm', args: ['--key', SECRET, '--key', `${SECRET}2`] }, ['KEY', 'KEY_2']],
] as const) {
  test(`no secret comes along: ${what}`, () => {
    const { def, secrets } = convert(settings);
    assert.doesNotMatch(JSON.stringify(def), /hunter2/);
    assert.deepEqual([secrets, def.enabled], [names, false]);
    assert.equal(connectorSecretRefs(def).length, names.length);
  });
}

test('an address loses its secrets and says so', () => {
  const url = `https://ann:${SECRET}@crm.example/mcp?api_key=${SECRET}&team=a`;
  const { def, note } = convert({ url });
  assert.deepEqual(def.transport, { kind: 'http', url: 'https://crm.example/mcp?team=a' });
  assert.equal(def.enabled, false);
  assert.match(note ?? '', /地址/);
});

test('an address loses a token in the place of a name', () => {
  const { def } = convert({ url: `https://${SECRET}@crm.example/mcp` });
  assert.deepEqual([def.transport, def.enabled], [{ kind: 'http', url: 'https://crm.example/mcp' }, false]);
});

for (const [args, kept] of [
  [
    ['-c', `export API_KEY="${SECRET}"; npx  "my crm"`],
    `export API_KEY="\${secret:connector:crm.API_KEY}"; npx  "my crm"`,
  ],
  [['-H', `Authorization: Bearer ${SECRET}`], `Authorization: Bearer \${secret:connector:crm.AUTHORIZATION}`],
] as const) {
  test(`what stands around a secret stays: ${kept}`, () => {
    const { transport } = convert({ command: 'sh', args }).def;
    assert.equal(transport.kind === 'stdio' && transport.args[1], kept);
  });
}

test('what holds no secret stays as it is, and on', () => {
  const args = ['-y', '@crm/mcp', '--api-key', `\${CRM_KEY}`, 'http://localhost:3000/@crm', '--port=80'];
  const { def } = convert({ command: 'npx', args, env: { REGION: 'eu' }, bearer_token_env_var: 'CRM_TOKEN' });
  const env = { REGION: 'eu', CRM_TOKEN: `\${CRM_TOKEN}` };
  assert.deepEqual([def.transport, def.enabled], [{ kind: 'stdio', command: 'npx', args, env }, true]);
  assert.equal(convert({ command: 'npx', disabled: true }).def.enabled, false);
});

test('long names keep their secrets apart', () => {
  const long = 'A'.repeat(80);
  const { def } = convert(
    { command: 'crm', env: { [`${long}_KEY`]: 'one', [`${long}_TOKEN`]: 'two' } },
    'x'.repeat(80),
  );
  assert.equal(connectorSecretRefs(def).length, 2);
});

for (const [settings, reason] of [
  [{ command: 'crm', env: { 'MY-VAR': '1' } }, /环境变量名 MY-VAR 不受支持/],
  [{}, /既没有启动命令也没有地址/],
  [{ command: 'crm', args: [`\${input:folder}`] }, /环境变量引用无效/],
] as const) {
  test(`says why it can't be taken over: ${reason.source}`, () => {
    const conversion = convertServer(serversFrom({ crm: settings })[0] as ReturnType<typeof serversFrom>[number]);
    assert.match('reason' in conversion ? conversion.reason : '', reason);
  });
}
