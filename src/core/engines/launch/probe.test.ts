/*
 * Probes real processes: the agent laid out in a temporary folder, then small shell scripts that
 * fail, get killed or hang. The results are compared as plain objects, because a probe reports a
 * failure instead of throwing it. The last test sets a fault injector that is shared by the whole
 * module, so it is cleared after each test.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { layOutAgent } from '../../../../agent/layout.ts';
import { createProcTreeSys } from '../../../base/processes/tree.ts';
import { resolveAgentLaunch } from './forms.ts';
import { probeAgentLaunch } from './probe.ts';
import { setEngineLaunchFaultInjector } from './startHooks.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'launch-'));
const skip = process.platform === 'win32';

/**
 * The script needs its executable bit, since it is started by its path and not handed to a shell.
 */
function launcherThat(script: string): string {
  const launcher = join(newFolder(), 'quorvane');
  writeFileSync(launcher, `#!/bin/sh\n${script}\n`);
  chmodSync(launcher, 0o755);
  return launcher;
}

afterEach(() => setEngineLaunchFaultInjector());

test('our own agent is found and runs, and its service is found too', async () => {
  const vendorDir = newFolder();
  layOutAgent(vendorDir);
  const { exe } = resolveAgentLaunch('launcher', { vendorDir });
  // On Windows what the script starts is started directly.
  const started = skip ? process.execPath : exe;
  assert.deepEqual(await probeAgentLaunch({ launcher: exe }), { ok: true, form: 'launcher', exe: started, code: 0 });
  assert.ok(resolveAgentLaunch('server', { vendorDir })?.argsPrefix.includes('--__serve'));
});

// What the agent wrote to stderr wins over the exit code as the error. A process killed by a
// signal has no code, so the signal's name stands in: `exit code SIGKILL`.
for (const [what, script, code, error] of [
  ['says nothing', 'exit 3', 3, 'exit code 3'],
  ['says why', 'echo "no room" >&2; exit 1', 1, 'no room'],
  ['is killed', 'kill -9 $$', undefined, 'exit code SIGKILL'],
] as const) {
  test(`an agent that fails and ${what}`, { skip }, async () => {
    const result = await probeAgentLaunch({ launcher: launcherThat(script) });
    assert.deepEqual([result.ok, result.code, result.error], [false, code, error]);
  });
}

test('a hanging agent is killed with all that it started', { skip }, async () => {
  // The process id makes the command line recognisable among all processes: with id 4321 it is
  // `sleep 60.4321`. The shell runs it in the background and waits, so it is a child that killing
  // the shell alone would leave behind.
  const command = `sleep 60.${process.pid}`;
  const result = await probeAgentLaunch({ launcher: launcherThat(`${command} & wait`), timeoutMs: 300 });
  assert.equal(result.error, 'probe timed out after 300ms');
  const running = createProcTreeSys().listProcs();
  // An empty process list would pass the second check without proving anything.
  assert.ok(running.length > 0 && !running.some((row) => row.command === command));
});

test('what is missing or refused is told, not thrown', async () => {
  const launcher = join(newFolder(), 'quorvane');
  assert.match((await probeAgentLaunch({ launcher })).error ?? '', /ENOENT/);
  const absent = { ok: false, form: 'venv-cli', exe: '', error: 'ENOENT: layout not present' };
  assert.deepEqual(await probeAgentLaunch({ launcher, form: 'venv-cli' }), absent);
  setEngineLaunchFaultInjector((stage) => new Error(`played at ${stage}`));
  assert.equal((await probeAgentLaunch({ launcher })).error, 'played at probe');
});
