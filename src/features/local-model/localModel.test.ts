/*
 * Drives the local model from page requests down to the server process, with shell scripts in
 * place of the agent, Python and the package tool. What a script echoes is what `runCli` parses,
 * so a case sets the agent's answer by its script. `open` wires a `LocalModel` to a list of
 * offered models in memory and to the registered handlers, while the engine's cases call its
 * functions directly, on temporary folders and loopback ports. The scripts need `/bin/sh`.
 */
import assert from 'node:assert/strict';
import { appendFileSync, chmodSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sendJson, startLoopbackServer } from '../../base/loopbackServer.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { type AgentCommandLine, runCli } from './commandLine.ts';
import { answersAt, ensureLlamaRuntime, hostEnv, startLlamaServer } from './engine.ts';
import { LocalModel, type OfferedModel } from './localModel.ts';
import { registerLocalModelHandlers } from './register.ts';

/** An agent whose command line does this; `$4` is the model's id. */
const agentThat = (script: string): AgentCommandLine => ({
  // With `sh -c` the word after the script becomes `$0`, so `agent` fills that place and the real
  // arguments begin at `$1`.
  launch: () => ({ form: 'launcher', exe: '/bin/sh', argsPrefix: ['-c', script, 'agent'] }),
  environment: () => process.env,
  feed: () => '',
});

// `{"a":1}` gets its `ok` from exit code 0. Without a record the error output is the message, and
// the exit code is named only when that is empty too.
for (const [what, script, expected] of [
  ['progress, then an answer without "ok"', `echo '{"progress":{"done":1}}'; echo '{"a":1}'`, { a: 1, ok: true }],
  ['an answer that no line break ends', `printf '{"ok":false,"error":"no"}'`, { ok: false, error: 'no' }],
  ['nothing at all', 'exit 3', { ok: false, error: '智脑操作失败（退出码 3）' }],
  ['only errors', 'echo "no disk" >&2; exit 3', { ok: false, error: 'no disk' }],
] as const) {
  test(`the command line may print ${what}`, async () => {
    const heard: unknown[] = [];
    const answer = await runCli(agentThat(script), ['--status'], { onProgress: (progress) => heard.push(progress) });
    assert.deepEqual(answer, expected);
    assert.deepEqual(heard, script.includes('progress') ? [{ done: 1 }] : []);
  });
}

test('a command that hangs is ended', async () => {
  const { error } = await runCli(agentThat('sleep 60'), ['--status'], { timeoutMs: 100 });
  assert.equal(error, '智脑操作超时');
});

function open(script: string, mayChange = true) {
  const offered: OfferedModel[] = [];
  const localModel = new LocalModel({
    agent: agentThat(script),
    // Needed only when the application starts the server itself. `findHost` finds nothing here, so
    // a start ends before it gets that far.
    agentHome: () => assert.fail('nothing is written'),
    findHost: async () => undefined,
    offered: () => offered.at(-1),
    offer: async (model) => offered.push(model),
    withdraw: async () => offered.splice(0),
  });
  const { registry, ask } = openRegistry();
  registerLocalModelHandlers(registry, { localModel, mayChange: () => mayChange });
  return { ask, localModel, offered };
}

test('a server that the agent itself starts is offered to chats', async () => {
  const { ask, offered } = open(`echo '{"ok":true,"base_url":"http://127.0.0.1:1/v1"}'`);
  assert.equal((await ask('CEREBELLUM_SERVER_START', { id: ' small ' })).ok, true);
  assert.deepEqual(offered, [{ model: 'small', baseUrl: 'http://127.0.0.1:1/v1' }]);
});

test('two chats that need it at once start it once', async (context) => {
  const server = await startLoopbackServer({
    answer: (_, response) => sendJson(response, 200, {}),
    isAuthorized: () => true,
  });
  context.after(() => server.stop());
  const starts = join(mkdtempSync(join(tmpdir(), 'local-model-')), 'starts');
  const started = JSON.stringify({ ok: true, base_url: `http://127.0.0.1:${server.port}` });
  // Each run of the command adds a line to the file. Both turns find no server of this run and
  // queue up; the second looks again when its place comes, gets an answer from the loopback server
  // and runs nothing.
  const { localModel, offered } = open(`echo start >> '${starts}'; echo '${started}'`);
  offered.push({ model: 'small', baseUrl: 'http://127.0.0.1:1' });
  await Promise.all([localModel.readyForTurn(), localModel.readyForTurn()]);
  assert.equal(readFileSync(starts, 'utf8'), 'start\n');
});

test('whoever answers where the model was in an earlier run gets no chat', async (context) => {
  const stranger = await startLoopbackServer({
    answer: (_, response) => sendJson(response, 200, {}),
    isAuthorized: () => true,
  });
  context.after(() => stranger.stop());
  const { localModel, offered } = open(`echo '{"ok":true,"base_url":"http://127.0.0.1:1/v1"}'`);
  // This address does answer, but `LocalModel` accepts only one that it started itself in this
  // run, and there is none yet. So the script runs, and its address takes the stranger's place.
  offered.push({ model: 'small', baseUrl: `http://127.0.0.1:${stranger.port}` });
  await localModel.readyForTurn();
  assert.equal(offered.at(-1)?.baseUrl, 'http://127.0.0.1:1/v1');
});

test('chats that used it get another model when it is uninstalled', async () => {
  const { ask, offered } = open(`echo '{"ok":true}'`);
  offered.push({ model: 'small', baseUrl: 'http://127.0.0.1:1/v1' });
  assert.equal((await ask('CEREBELLUM_UNINSTALL')).ok, true);
  assert.deepEqual(offered, []);
});

test('without an engine and without Python, one sentence says what is missing', async () => {
  // The code `engine_missing` sends the start on to the application's own engine, which needs a
  // host first. The page gets `ok` and `error`, without the code.
  const { ask, offered } = open(`echo '{"ok":false,"code":"engine_missing","error":"none"}'`);
  const answer = await ask('CEREBELLUM_SERVER_START', { id: 'small' });
  assert.deepEqual(answer, { ok: false, error: '找不到可用的 Python，没法装本机推理依赖' });
  assert.deepEqual(offered, []);
});

test('members of somebody else’s account look, but change nothing', async () => {
  const { ask } = open(`echo '{"ok":true}'`, false);
  assert.deepEqual(await ask('CEREBELLUM_STATUS'), { ok: true, canWrite: false });
  assert.match(JSON.stringify(await ask('CEREBELLUM_UNINSTALL')), /只有主账号/);
  // The id is checked before the right to change, so a blank one is reported as missing even to
  // these members.
  assert.deepEqual(await ask('CEREBELLUM_MODEL_DOWNLOAD', { id: ' ' }), { ok: false, error: '缺少模型 ID' });
});

function program(path: string, script: string): string {
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

test('what runs models is installed once, and counts only when it loads', async () => {
  const home = mkdtempSync(join(tmpdir(), 'local-model-'));
  // Whatever it is asked, this `python` succeeds exactly when the file `installed` exists. So the
  // `uv` script below decides whether the import probe passes.
  const python = program(join(home, 'python'), `test -f "${home}/installed"`);
  const host = { python, pluginsDir: join(home, 'packages'), vendorRoot: home };
  program(join(home, 'uv'), 'echo "no wheel" >&2; exit 1');
  assert.equal((await ensureLlamaRuntime(host)).error, '本机推理依赖安装失败：no wheel');
  program(join(home, 'uv'), `echo "$@" > "${home}/installed"`);
  assert.deepEqual(await ensureLlamaRuntime(host), { ok: true, changed: true });
  assert.match(
    readFileSync(join(home, 'installed'), 'utf8'),
    /^pip install --reinstall --python .* --only-binary llama-cpp-python/,
  );
  // The probe passes at once now, so no installer runs and nothing counts as changed.
  assert.deepEqual(await ensureLlamaRuntime(host), { ok: true, changed: false });
});

test('a server that ends at once is told by what it wrote this time', async () => {
  const home = mkdtempSync(join(tmpdir(), 'local-model-'));
  const python = program(join(home, 'python'), 'echo "$@" > "$0.args"; echo "bad weights" >&2; exit 1');
  const path = join(home, 'small.gguf');
  writeFileSync(path, '');
  mkdirSync(join(home, 'logs'));
  // These 17 bytes are there before the start, so the log is read from offset 17 on and the
  // message holds just `bad weights`.
  appendFileSync(join(home, 'logs', 'cerebellum-server.log'), 'an older failure\n');
  const host = { python, pluginsDir: home, vendorRoot: home };
  const { error } = await startLlamaServer(home, host, { id: 'small', path, contextSize: 0 });
  assert.equal(error, '推理服务启动即退出：bad weights');
  assert.match(readFileSync(`${python}.args`, 'utf8'), /--host 127\.0\.0\.1 .*--n_ctx 8192/);
});

test('the server gets no keys', () => {
  const host = { python: '', pluginsDir: '/packages', vendorRoot: '' };
  // `my_token` shows that the case of a name doesn't matter. The caller's own `PYTHONPATH` and
  // `NO_PROXY` are kept: the packages folder goes before the one, the loopback addresses after the
  // other.
  const env = hostEnv(host, { OPENAI_API_KEY: 'sk', my_token: 'x', PYTHONPATH: '/own', NO_PROXY: 'a.example' });
  assert.deepEqual([env.OPENAI_API_KEY, env.my_token], [undefined, undefined]);
  assert.deepEqual([env.PYTHONPATH, env.NO_PROXY], ['/packages:/own', 'a.example,127.0.0.1,localhost']);
});

test('a server that is busy with a long reply isn’t taken for a dead one', async () => {
  // Takes connections but never replies, so the probe runs into its limit of 2 seconds, which
  // counts as alive.
  const busy = createServer(() => {});
  await new Promise<void>((listening) => void busy.listen(0, '127.0.0.1', listening));
  const address = `http://127.0.0.1:${(busy.address() as AddressInfo).port}/v1`;
  assert.equal(await answersAt(address), true);
  // `close` waits for open connections, so these are cut as well. After that the port refuses, and
  // a refusal counts as ended.
  await new Promise((closed) => busy.close(closed).closeAllConnections());
  assert.equal(await answersAt(address), false);
});
