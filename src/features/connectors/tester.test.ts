import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startConnectorService } from '../../../agent/testing/connectorService.ts';
import { until } from '../../../tests/until.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import type { TestOptions } from './connectorTest.ts';
import { normalizeConnectorDef } from './definition/connectorDef.ts';
import { expandRefs, redact, testConnector } from './tester.ts';

const folder = mkdtempSync(join(tmpdir(), 'tester-'));
const ticketProgram = join(import.meta.dirname, '../../../agent/testing/connectorProgram.ts');
const secrets: Readonly<Record<string, string>> = { 'connector:key': 'hunter2', 'connector:old': 'token-0' };

const run = (connector: object, options: Partial<TestOptions> = {}) =>
  testConnector(normalizeConnectorDef({ id: 'tickets', ...connector }, { allowEnvRefs: true }), {
    resolveSecret: (ref) => secrets[ref],
    agentHome: folder,
    timeoutMs: 20_000,
    envOverlay: {},
    ...options,
  });
const program = (command: string, ...args: string[]) => ({ transport: { kind: 'stdio', command, args } });
const script = (code: string) => program(process.execPath, '-e', code.replaceAll('\n', ' '));

/** Answers each request with what the code makes of its method. */
const server = (resultOf: string) =>
  script(`require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line);
    const hello = () => ({ protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'a', version: '1' } });
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: method === 'initialize' ? hello() : ${resultOf} }));
  })`);

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('a program tells its tools, and nothing of what it started goes on', {
  skip: process.platform === 'win32',
}, async () => {
  const starts = join(folder, 'starts');
  const { ok, tools } = await run({
    transport: {
      kind: 'stdio',
      command: 'sh',
      // As "npx" does, the command starts the program as a child.
      args: ['-c', '"$0" "$1"; true', process.execPath, ticketProgram],
      env: { TEST_STARTS: starts },
    },
  });
  assert.deepEqual([ok, tools[0]], [true, { name: 'add_ticket', description: 'Writes a new ticket' }]);
  assert.equal(isAlive(Number(readFileSync(starts, 'utf8'))), false);
});

test('a list of tools that never ends is cut', async () => {
  const page = (count: number) =>
    `{ tools: Array(${count}).fill({ name: 'a', inputSchema: { type: 'object' } }), nextCursor: 'x' }`;
  assert.equal((await run(server(page(3)))).tools.length, 30);
  assert.equal((await run(server(page(300)))).tools.length, 500);
});

test('a service is asked with the stored sign-in or with a secret', async () => {
  await using service = await startConnectorService();
  const transport = { kind: 'http', url: service.address };
  const oauth = { transport, auth: { kind: 'oauth', issuer: '' } };
  const bearer = { transport, auth: { kind: 'bearer', secretRef: 'connector:old' } };
  assert.equal((await run(oauth)).error, '请先登录这个连接器');
  assert.match((await run({ transport })).error ?? '', /选择登录方式/);
  assert.equal((await run(bearer)).error, '服务不接受这里的凭据，请检查密钥后重试');
  const answer = await fetch(new URL('/token', service.address), { method: 'POST', body: 'grant_type=x' });
  const token = await answer.text();
  mkdirSync(join(folder, 'mcp-tokens'));
  writeFileSync(join(folder, 'mcp-tokens', 'tickets.json'), token);
  assert.equal((await run(oauth)).ok, true);
  const resolveSecret = () => JSON.parse(token).access_token;
  assert.equal((await run(bearer, { resolveSecret })).ok, true);
});

for (const [what, connector, reason] of [
  ['a program that is missing', program('no-such-program'), /^找不到程序「no-such-program」/],
  [
    'a program that refuses',
    script('console.error("Hi\\nError: no TICKET_URL\\n  at x"); process.exit(1)'),
    /：Error: no TICKET_URL$/,
  ],
  [
    'a program that ends without a word',
    script('console.error("npm notice New version"); process.exit(1)'),
    /也没有说原因/,
  ],
  ['a program of another protocol', server(`{ tools: 'none' }`), /不符合协议/],
  [
    'a service that is not there',
    { transport: { kind: 'http', url: 'http://127.0.0.1:9/mcp' } },
    /^连不上 127.0.0.1:9/,
  ],
] as const) {
  test(`says why ${what} fails`, async () => {
    const { ok, error = '' } = await run(connector);
    assert.equal(ok, false);
    assert.match(error, reason);
  });
}

test('a program gets its secrets and none of our variables, and what it complains of shows no secret', async () => {
  process.env.QUORVANE_TEST_OWN = 'own';
  const { error } = await run(
    {
      transport: {
        kind: 'stdio',
        command: process.execPath,
        args: [
          '-e',
          'console.error("error", ...process.argv.slice(1), process.env.KEY, process.env.GONE, process.env.QUORVANE_TEST_OWN)',
          '${QUORVANE_TEST_OWN}',
        ],
        env: { KEY: 'key=${secret:connector:key}', GONE: 'x' },
      },
    },
    { envOverlay: { GONE: null } },
  );
  assert.equal(error, '程序没有连上：error ${QUORVANE_TEST_OWN} key=*** undefined undefined');
});

test('a program that says nothing is ended when time is up', async () => {
  const file = join(folder, 'silent');
  const code = `require('fs').writeFileSync(${JSON.stringify(file)}, String(process.pid)); setInterval(() => {}, 1000)`;
  let error = '';
  // On a busy computer it may take longer until it runs at all.
  for (let timeoutMs = 1500; !existsSync(file); timeoutMs *= 2) {
    ({ error = '' } = await run(script(code), { timeoutMs }));
  }
  assert.match(error, /^\d+ 秒内没有连上，请检查设置后重试$/);
  await until(() => !isPidAlive(Number(readFileSync(file, 'utf8'))));
});

test('references without a value stay, and a value is not read for references', () => {
  const resolve = (ref: string) => ({ a: '${HOME}' })[ref];
  assert.equal(
    expandRefs('${secret:a} ${HOME} ${secret:b} ${NONE}', resolve, { HOME: '/h' }),
    '${HOME} /h ${secret:b} ${NONE}',
  );
});

test('short secrets stay, long messages are cut', () => {
  assert.equal(redact('abc abcd abcdef', ['abc', 'abcd', 'abcdef']), 'abc *** ***');
  assert.equal(redact('x'.repeat(600), []).length, 500);
});
