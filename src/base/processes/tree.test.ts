/*
 * Checks whom a kill reaches, mostly against a made-up process table. `killed` feeds the listing
 * through the real parser and records the pids in the order in which `killTreeSync` signals them;
 * a negative one means a whole group. The last test uses real shells instead, since the grace
 * period depends on real exits.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { collectDescendants, killTreeSync, type ProcTreeSys, parsePsRows, terminateChild } from './tree.ts';

const SELF = 10;
/**
 * The columns are pid, parent, group and command. 23 leads a group of its own below 20, 30 shares
 * ours, and 41 is still in group 40, whose leader is gone.
 */
const listing = `
    1     0     1 /sbin/init
    9     1     9 -bash
   10     9    10 node main.ts
   20    10    20 agent --config {"a": 1}
   21    20    20 sh -c build
   22    21    20 make
   23    20    23 dev-server
   24    23    23 worker
   30    10    10 in our own group
   31    30    10 its child
   41     1    40 left by 40
`;

function killed(rootPid: number, { platform = 'linux' as NodeJS.Platform, protect = [] as number[] } = {}) {
  const signalled: number[] = [];
  const sys: ProcTreeSys = {
    platform,
    selfPid: SELF,
    parentPid: 9,
    listProcs: () => parsePsRows(listing),
    // Each signal is recorded and then fails, which shows that one failure doesn't keep the rest
    // from being signalled.
    kill: (pid) => {
      signalled.push(pid);
      throw new Error('gone already');
    },
    listProcsSoon: async () => [],
    taskkillTree: (pid) => signalled.push(pid),
    taskkillTreeSoon: async () => {},
  };
  killTreeSync(rootPid, 'SIGKILL', { sys, protect });
  return signalled;
}

// For 20, its group comes first, then its children 21 and 23, then theirs, and the root last. 23
// is signalled as -23 because it leads a group; when it is protected, 24 below it is spared too.
// 30 gets no group signal, since that would hit ourselves.
for (const [what, root, options, signalled] of [
  ['a group leader', 20, {}, [-20, 21, -23, 22, 24, 20]],
  ['a tree with a protected process', 20, { protect: [23] }, [-20, 21, 22, 20]],
  ['a member of our own group', 30, {}, [31, 30]],
  ['a process whose group has outlived it', 40, {}, [-40, 40]],
  ['a process on Windows', 20, { platform: 'win32' }, [20]],
  ['ourselves', SELF, {}, []],
  ['whoever started us', 9, {}, []],
  ['the first process', 1, {}, []],
] as const) {
  test(`killing ${what} signals [${signalled}]`, () => {
    assert.deepEqual(killed(root, options as object), signalled);
  });
}

test('circles in a process listing come to an end', () => {
  const row = (pid: number, ppid: number) => ({ pid, ppid, pgid: 0, command: '' });
  // 3 is found as the child of 2. Its own child 2 was already seen as the root, so the walk stops
  // there.
  assert.deepEqual(collectDescendants([row(2, 3), row(3, 2)], 2), [3]);
});

const shell = (script: string): ChildProcess =>
  spawn('/bin/sh', ['-c', script], { stdio: ['ignore', 'pipe', 'ignore'] });

test('a child gets time to end, then is killed', { skip: process.platform === 'win32' }, async () => {
  // `exec` puts `sleep` in the shell's place, so SIGTERM reaches it directly.
  const polite = shell('echo ready; exec sleep 60');
  await once(polite.stdout ?? polite, 'data');
  assert.equal(await terminateChild(polite, { graceMs: 60_000 }), 'exited');
  assert.equal(await terminateChild(polite, { graceMs: 60_000 }), 'already-exited');

  const stubborn = shell("trap '' TERM; echo ready; while :; do sleep 60; done");
  // Once `ready` has arrived the trap is set, so SIGTERM can't end the shell, and after 20 ms the
  // forced kill must follow.
  await once(stubborn.stdout ?? stubborn, 'data');
  const escalated: unknown[] = [];
  const onEscalate = (pid: unknown) => escalated.push(pid);
  assert.equal(await terminateChild(stubborn, { graceMs: 20, onEscalate }), 'killed');
  assert.deepEqual(escalated, [stubborn.pid]);
});
