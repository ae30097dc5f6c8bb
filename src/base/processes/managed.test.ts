/*
 * Starts real processes and checks that none of them outlives what it belongs to: a child that was
 * ended, an application that quits, or one that is killed without warning. The children print a
 * pid first, and the tests wait for that line before they end anything, then poll `ps` until the
 * pid is gone. The tests share the module's set of managed children, so each must see its own
 * child exit before the next one counts them.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import {
  armDetachedReaper,
  armParentWatchdog,
  buildParentWatchdogWinScript,
  killAllManagedSync,
  launchManaged,
} from './managed.ts';
import { terminateChild, waitExit } from './tree.ts';
import { noteCommand, takeNotedCommand } from './windowsLeftovers.ts';

const skip = process.platform === 'win32';

function isAlive(pid: number): boolean {
  // A process that has ended but wasn't collected yet still answers to signals.
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' });
  return stdout.trim() !== '' && !stdout.startsWith('Z');
}

async function untilGone(pid: number): Promise<void> {
  while (isAlive(pid)) await wait(50);
}

/** A child that has started another process, and that one's pid. */
async function family(script: string) {
  // The background `sleep` stays in the process group that the shell leads, which is how it can be
  // found after the shell has ended. `$!` is its pid.
  const child = launchManaged('/bin/sh', ['-c', `sleep 60 & echo $!; ${script}`], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [line] = await once(child.stdout ?? child, 'data');
  return { child, grandchild: Number(String(line)) };
}

test('what a child left behind ends with it', { skip }, async () => {
  const { child, grandchild } = await family('exec sleep 60');
  // SIGTERM goes to the child alone. The grandchild ends through the sweep of the group that
  // follows, and the long grace period keeps a slow computer from turning `exited` into `killed`.
  assert.equal(await terminateChild(child, { graceMs: 60_000 }), 'exited');
  await untilGone(grandchild);
});

test('quitting kills every managed child with its tree', { skip }, async () => {
  // The second shell ignores SIGTERM, so it ends only if quitting uses SIGKILL.
  const families = await Promise.all([family('wait'), family("trap '' TERM; wait")]);
  killAllManagedSync();
  for (const { child, grandchild } of families) {
    assert.ok(await waitExit(child, 60_000));
    await untilGone(grandchild);
  }
  // Each child left the set with its `exit` event, so the reaper finds nobody to wait for.
  assert.deepEqual(armDetachedReaper(0), []);
});

test('the reaper kills those still alive after its delay', { skip }, async () => {
  const { child, grandchild } = await family('wait');
  // The reaper's script sleeps 100 / 1000 = 0.1 seconds, then kills the group as well as the pid,
  // which takes the grandchild along.
  assert.deepEqual(armDetachedReaper(100), [child.pid]);
  assert.ok(await waitExit(child, 60_000));
  await untilGone(grandchild);
});

test('a child does not outlive an application that was killed', { skip }, async () => {
  const application = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `import { armParentWatchdog, launchManaged } from '${new URL('./managed.ts', import.meta.url)}';
       const child = launchManaged('sleep', ['60'], { stdio: 'ignore' });
       armParentWatchdog(child.pid);
       console.log(child.pid);`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  );
  // The pid is printed after the watchdog was armed, so the kill can't come before it. SIGKILL
  // leaves the application no chance to clean up.
  const [line] = await once(application.stdout, 'data');
  application.kill('SIGKILL');
  await untilGone(Number(String(line)));
});

test('the watchdog for Windows ends once the application is gone', async () => {
  const gone = spawn(process.execPath, ['--version'], { stdio: 'ignore' });
  await once(gone, 'exit');
  // The ended process plays the application and this test plays the child that is still alive. The
  // script looks for the first time after 2 seconds.
  const watchdog = spawn(process.execPath, ['-e', buildParentWatchdogWinScript(gone.pid ?? 0, process.pid)]);
  assert.deepEqual(await once(watchdog, 'exit'), [0, null]);
});

test('what a program runs is known once it has ended, unless it was over by then', () => {
  // Taking a note removes it, so the second call finds nothing. The function that `noteCommand`
  // returns withdraws the note before anybody takes it.
  noteCommand(4711);
  assert.deepEqual([takeNotedCommand(process.pid), takeNotedCommand(process.pid)], [4711, undefined]);
  noteCommand(4711)();
  assert.equal(takeNotedCommand(process.pid), undefined);
});

test('a child with its own group ends with whoever was killed in the middle of waiting for it', { skip }, async () => {
  const program = `
    import { spawn } from 'node:child_process';
    import { endWithUs } from '${new URL('./managed.ts', import.meta.url)}';
    const child = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
    endWithUs(child);
    console.log(child.pid);`;
  const waiting = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [line] = await once(waiting.stdout, 'data');
  waiting.kill('SIGKILL');
  await untilGone(Number(String(line)));
});

// The watchdog's shell script also signals the negated pid, and to `kill` -1 means everybody it
// may reach. So anything but a safe integer from 2 up is refused.
for (const pid of [0, 1, -5, 2.5, Number.NaN]) {
  test(`no watchdog is started for the pid ${pid}`, () => {
    const start = () => assert.fail('started');
    assert.equal(armParentWatchdog(pid, start), false);
  });
}
