import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { EngineProcessOptions } from '../session.ts';
import { prepareStart } from './start.ts';

const agentHome = mkdtempSync(join(tmpdir(), 'agent-home-'));
const start = (options: EngineProcessOptions, takesSections = true, home = agentHome) =>
  prepareStart({
    sessionId: 'wf/../1',
    options,
    environment: { PATH: '/bin' },
    agentHome: home,
    takesSections,
    log: silentLog,
  });
const value = (args: readonly string[], name: string) => args[args.indexOf(name) + 1];
const base = ['chat', '--stream-json', '--session-id', 'wf/../1', '--protocol-version', '1'];

test('a session without wishes names only itself', () => {
  assert.deepEqual(start({}).args, base);
});

test('keys and headers go into the environment, their names onto the command line', () => {
  const brain = { model: 'm', provider: 'openai', baseUrl: 'https://a.example', apiKey: 'sk-1' };
  const { args, env } = start({
    brain: { ...brain, extraHeaders: { 'X-Key': 'sk-2' } },
    toolsets: [],
    worktree: true,
    dynamicEnv: () => ({ TOKEN: 'sk-3' }),
    envDefaults: () => ({ HOME: '/nowhere', QUORVANE_TEST_DEFAULT: '1' }),
  });
  assert.doesNotMatch(args.join(' '), /sk-/);
  assert.equal(env[value(args, '--brain-api-key-env') ?? ''], 'sk-1');
  assert.equal(value(args, '--toolsets'), '__plain_completion_no_tools__');
  assert.deepEqual([env.TOKEN, env.HOME, env.QUORVANE_TEST_DEFAULT], ['sk-3', undefined, '1']);
  assert.ok(Object.values(env).includes('sk-2'));
  assert.equal(value(start({ brain: { provider: 'openai' } }).args, '--brain-api-key-env'), 'OPENAI_API_KEY');
});

test('the role carries the end of the instructions only for an agent without sections', () => {
  const role = { id: 'r', systemPrompt: 'You sell.' };
  const prompt = (takesSections: boolean) =>
    value(start({ role, systemPromptSuffix: () => ' Be brief. ' }, takesSections).args, '--role-system-prompt');
  assert.match(prompt(true) ?? '', /You sell\.$/);
  assert.match(prompt(false) ?? '', /You sell\.\n\nBe brief\.$/);
});

test('a long role goes into a private file for the time of the start, or onto the command line in short', () => {
  const role = (length: number) => ({ plainCompletion: true, role: { id: '', systemPrompt: 'x'.repeat(length) } });
  assert.equal(value(start(role(6000)).args, '--role-system-prompt')?.length, 6000);
  const { args, cleanUp } = start(role(6001));
  const file = value(args, '--role-system-prompt-file') ?? '';
  assert.equal(file, join(agentHome, 'tmp', 'role-prompt-wf_.._1.txt'));
  assert.equal(readFileSync(file, 'utf8').length, 6001);
  assert.equal(statSync(file).mode & 0o777, 0o600);
  cleanUp();
  assert.equal(existsSync(file), false);
  const inline = value(start(role(30_001), true, process.execPath).args, '--role-system-prompt');
  assert.equal(inline, `${'x'.repeat(30_000)}\n[角色定义过长已截断]`);
});
