import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { latestAutomationChoice, readAutomationChoiceFiles, saveAutomationChoice } from './automationChoice.ts';
import { buildPythonDockHideArgs } from './hiddenPython.ts';
import { resolveSpawnTarget, resolveWorkerYoloMode } from './launchTarget.ts';

const host = ['--host', '127.0.0.1'];
const port = ['--port', '4711'];
const module = ['-m', 'uvicorn', 'quorvane_yelvo_api.server:app'];

for (const [form, launch, target] of [
  ['unified-binary', { argsPrefix: ['--__serve'] }, { args: ['--__serve', ...host, ...port], quorvaneAgentExec: '/x' }],
  ['yelvo-api-binary', { argsPrefix: [] }, { args: [...port, ...host] }],
  [
    'embed-python',
    { argsPrefix: module, pythonHome: '/home' },
    { kind: 'embed', args: [...module, ...host, ...port, '--log-level', 'warning'], embedHome: '/home' },
  ],
] as const) {
  test(`the command line of the form ${form}`, () => {
    const findLaunch = () => ({ form, exe: '/x', ...launch });
    const found = resolveSpawnTarget({ vendorDir: '/v', port: 4711, packaged: true, findLaunch, log: silentLog });
    assert.deepEqual(found, { kind: 'binary', exe: '/x', ...target });
  });
}

const never = () => assert.fail('read');
for (const [what, own, choices, result] of [
  ["the user's own variable", ' YES ', never, 'true'],
  ['no choice', '0', () => ({}), 'true'],
  ['choices that cannot be read', undefined, never, 'true'],
  ['the newer level', '0', () => ({ mode: { value: 'expert', at: 100 }, level: { value: 'strict', at: 200 } }), ''],
  ['the newer mode', '0', () => ({ mode: { value: 'expert', at: 200 }, level: { value: 'strict', at: 100 } }), 'true'],
  [
    'the mode of the same time',
    '',
    () => ({ mode: { value: 'ask', at: 1 }, level: { value: 'full-auto', at: 1 } }),
    '',
  ],
] as const) {
  test(`workers follow ${what}`, () => {
    assert.equal(resolveWorkerYoloMode({ QUORVANE_YOLO_MODE: own }, choices), result);
  });
}

test('the last choice on disk counts; one that nobody can read any more is no full automation', () => {
  const folder = mkdtempSync(join(tmpdir(), 'choices-'));
  writeFileSync(join(folder, 'interaction-mode.json'), '{"mode":"craft","updatedAt":"soon"}');
  assert.equal(latestAutomationChoice(readAutomationChoiceFiles(folder)), 'craft');
  saveAutomationChoice(folder, 'level', 'full-auto');
  assert.equal(latestAutomationChoice(readAutomationChoiceFiles(folder)), 'full-auto');
  writeFileSync(join(folder, 'automation-level.json'), '{"level":');
  assert.equal(latestAutomationChoice(readAutomationChoiceFiles(folder)), 'strict');
  writeFileSync(join(folder, 'automation-level.json'), '{"level":"full-auto","updatedAt":9e14}');
  saveAutomationChoice(folder, 'mode', 'ask');
  assert.equal(latestAutomationChoice(readAutomationChoiceFiles(folder)), 'ask');
});

const python = spawnSync('python3', ['--version']).status === 0;
test('a hidden Python module gets its arguments as they are', { skip: !python }, () => {
  const folder = mkdtempSync(join(tmpdir(), 'python-'));
  writeFileSync(
    join(folder, 'shown.py'),
    'import sys, json\nif __name__ == "__main__": print(json.dumps(sys.argv[1:]))',
  );
  const moduleArgs = ['-v', 'a "b" \\ 中文\n'];
  const args = buildPythonDockHideArgs({ module: 'shown', moduleArgs, cmdlineMarker: 'quorvane gateway' });
  assert.deepEqual(JSON.parse(execFileSync('python3', args, { cwd: folder, encoding: 'utf8' })), moduleArgs);
  assert.match(args[1] ?? '', /\n# cmdline-marker: quorvane gateway$/);
  assert.throws(() => buildPythonDockHideArgs({}), /必须传 module 或 uvicornInline/);
});
