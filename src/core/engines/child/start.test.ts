/*
 * Calls prepareStart with small sets of options and reads back the argument list, the environment
 * and the prompt file it wrote. The calls share one session id and, unless a test passes another
 * home, one temporary folder. A start that writes a prompt there therefore replaces the file of
 * the start before.
 */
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
/**
 * A flag that is missing gives index -1 and so the first argument, "chat", not undefined.
 */
const value = (args: readonly string[], name: string) => args[args.indexOf(name) + 1];
const base = ['chat', '--stream-json', '--session-id', 'wf/../1', '--protocol-version', '1'];

const promptOf = ({ args }: ReturnType<typeof start>) =>
  readFileSync(value(args, '--role-system-prompt-file') ?? '', 'utf8');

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
  // HOME is dropped because the test process has one of its own; the other default stays because
  // nothing has set it.
  assert.deepEqual([env.TOKEN, env.HOME, env.QUORVANE_TEST_DEFAULT], ['sk-3', undefined, '1']);
  assert.equal(env.QUORVANE_KEY_VARIABLES, 'TOKEN');
  assert.ok(Object.values(env).includes('sk-2'));
  assert.equal(value(start({ brain: { provider: 'openai' } }).args, '--brain-api-key-env'), 'OPENAI_API_KEY');
});

test('the role carries the end of the instructions only for an agent without sections', () => {
  const role = { id: 'r', systemPrompt: 'You sell.' };
  const prompt = (takesSections: boolean) =>
    promptOf(start({ role, systemPromptSuffix: () => ' Be brief. ' }, takesSections));
  assert.match(prompt(true), /You sell\.$/);
  assert.match(prompt(false), /You sell\.\n\nBe brief\.$/);
});

test('instructions go into a private file for the time of the start, and only without one onto the command line', () => {
  // A plain completion gets no identity paragraph, so the file must hold exactly the given text.
  const role = (systemPrompt: string) => ({ plainCompletion: true, role: { id: '', systemPrompt } });
  const { args, cleanUp } = start(role('Our limit is 4711'));
  assert.doesNotMatch(args.join(' '), /4711/);
  const file = value(args, '--role-system-prompt-file') ?? '';
  assert.equal(file, join(agentHome, 'tmp', 'role-prompt-wf_.._1.txt'));
  assert.equal(readFileSync(file, 'utf8'), 'Our limit is 4711');
  // The mask leaves the permission bits and drops those for the type of the file.
  assert.equal(statSync(file).mode & 0o777, 0o600);
  cleanUp();
  assert.equal(existsSync(file), false);
  // The path of the node program is a file, so no folder can be made below it and the prompt falls
  // back to the command line. The zero character goes first; of the 30 001 left, 30 000 are kept.
  const inline = value(start(role(`\0${'x'.repeat(30_001)}`), true, process.execPath).args, '--role-system-prompt');
  assert.equal(inline, `${'x'.repeat(30_000)}\n[角色定义过长已截断]`);
});
