/*
 * Runs the service against agent homes written to a temporary folder, mostly with a fake system in
 * place of real processes. `open` writes a process table, lets `starts` and `rows` decide what the
 * system says, and records every signal, so that a test can compare what was signalled with what
 * was answered. A killed pid leaves the fake's running set at once, hence stopping needs no wait
 * there. The last test takes the real system instead and ends a real shell together with its
 * child.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { isRunning } from '../../../../base/processes/backgroundPids.ts';
import { createProcTreeSys } from '../../../../base/processes/tree.ts';
import { AgentProcessService } from './agentProcesses.ts';
import { type ProcessStart, processStarts } from './processStarts.ts';

const folder = mkdtempSync(join(tmpdir(), 'processes-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const BEGAN = 1_800_000_000;

/** An agent home with these processes; of the pids in `starts` the system says that they run. */
function open(
  table: unknown,
  starts: Readonly<Record<number, ProcessStart | undefined>> = {},
  rows: readonly { readonly pid: number; readonly ppid: number; readonly pgid: number }[] = [],
) {
  const home = mkdtempSync(join(folder, 'home-'));
  // A string is written as it stands, which lets a test store broken JSON.
  writeFileSync(join(home, 'processes.json'), typeof table === 'string' ? table : JSON.stringify(table));
  const signals: unknown[] = [];
  // A pid whose start is undefined still counts as running, but `processStarts` leaves it out of
  // its map: that is a process which runs and can't be identified.
  const running = new Set(Object.keys(starts).map(Number));
  const other = join(home, 'other');
  mkdirSync(other);
  writeFileSync(join(other, 'processes.json'), JSON.stringify([entry(31), entry(32)]));
  const service = new AgentProcessService({
    agentHome: () => home,
    otherHomes: () => [{ key: 'bob', home: other }],
    conversationOf: async (session) => `chat of ${session}`,
    system: {
      ...createProcTreeSys(),
      platform: 'linux',
      // Process groups are asked for with a negative pid, which is never in this set. With no
      // `rows`, the service therefore signals single pids only.
      isRunning: (pid) => running.has(pid),
      processStarts: async (pids) => new Map(pids.flatMap((pid) => (starts[pid] ? [[pid, starts[pid]] as const] : []))),
      listProcsSoon: async () => rows.map((row) => ({ ...row, command: '' })),
      kill: (pid, signal) => {
        signals.push([pid, signal]);
        running.delete(pid);
      },
    },
  });
  return { service, signals };
}

const entry = (pid: number, more: object = {}) => ({
  session_id: `p${pid}`,
  pid,
  command: 'make',
  started_at: BEGAN,
  conversation_session_id: 's',
  ...more,
});

// The start may differ from `started_at` by 5 seconds, so +4 passes and +6 doesn't. Ticks may
// differ by 1: 501 matches 500, while 502 fails although `epochSec` fits exactly. An answer of
// /^$/ stands for success without a message.
for (const [what, process, start, answer] of [
  ['the process that was started', {}, { epochSec: BEGAN + 4 }, /^$/],
  ['another program with its pid', {}, { epochSec: BEGAN + 6 }, /分配给其他程序/],
  ['one of which nobody knows when it began', { started_at: undefined }, { epochSec: BEGAN }, /无法确认/],
  ['one of which the system says nothing', {}, undefined, /无法确认/],
  ['one known by its ticks', { pid_create_time: 500 }, { epochSec: 0, ticks: 501 }, /^$/],
  ['another one by its ticks', { pid_create_time: 500 }, { epochSec: BEGAN, ticks: 502 }, /分配给其他程序/],
  ['one in a container', { pid_scope: 'docker' }, { epochSec: BEGAN }, /隔离环境/],
] as const) {
  test(`ends nothing but the process that was started: ${what}`, async () => {
    const { service, signals } = open([entry(20, process)], { 20: start });
    const { message = '', ok } = await service.stop('p20');
    assert.match(message, answer);
    // Both must agree with the message: whatever is refused has received no signal at all.
    assert.deepEqual([ok, signals.length > 0], [message === '', message === '']);
  });
}

test('never ends this application, though it runs under what is ended', async () => {
  const { pid: self, ppid: parent } = process;
  const started = { epochSec: BEGAN };
  // This test process and 21 are both children of 20 and in its group. A signal to the group -20
  // would hit the test itself, so the service has to signal 20 and 21 one by one and leave `self`
  // out.
  const rows = [self, 21].map((pid) => ({ pid, ppid: 20, pgid: 20 }));
  const { service, signals } = open([entry(20), entry(parent)], { 20: started, 21: started, [parent]: started }, [
    { pid: 20, ppid: 1, pgid: 20 },
    ...rows,
  ]);
  assert.deepEqual(await service.stop('p20'), { ok: true });
  assert.deepEqual(signals, [
    [20, 'SIGTERM'],
    [21, 'SIGTERM'],
  ]);
  assert.match((await service.stop(`p${parent}`)).message ?? '', /受保护/);
});

// In turn: no id, neither key nor id, an empty key, an account nobody knows, and an id of 201
// characters where 200 are allowed.
for (const id of ['', 'acct:', 'acct::p31', 'acct:eve:p31', `acct:bob:${'x'.repeat(201)}`]) {
  test(`refuses the id "${id.slice(0, 20)}"`, async () => {
    assert.deepEqual(await open([]).service.stop(id), { ok: false, message: '进程标识无效' });
  });
}

test('people see what runs for which chat; of other accounts only what still runs', async () => {
  // The second p20, the entry without a session id and the one with a fractional pid must all be
  // absent from the list. Pid 9 doesn't run, which makes p20 a leftover. Of bob's two entries only
  // 31 runs, so 32 is absent too.
  const table = [entry(20, { owner: { pid: 9 } }), entry(21), entry(20, { command: 'again' }), { pid: 5 }, entry(0.5)];
  const { service } = open(table, { 20: { epochSec: BEGAN }, 31: { epochSec: BEGAN } });
  const own = { command: 'make', startedAt: BEGAN * 1000, conversationId: 'chat of s' };
  assert.deepEqual(await service.list(), [
    { ...own, id: 'p20', pid: 20, status: 'running', leftover: true },
    { ...own, id: 'p21', pid: 21, status: 'exited' },
    { id: 'acct:bob:p31', pid: 31, command: 'make', startedAt: BEGAN * 1000, status: 'running', otherAccount: true },
  ]);
  assert.deepEqual(await service.stop('acct:bob:p31'), { ok: true });
});

test('a turn waits for what it started itself, but for no service; an unreadable list says nothing', () => {
  // Only 20 is left: 21 has watch patterns and counts as a service, 22 began 9 seconds before the
  // turn where 2 are tolerated, and 23 doesn't run.
  const table = [entry(20), entry(21, { watch_patterns: ['ready'] }), entry(22, { started_at: BEGAN - 9 }), entry(23)];
  const { service } = open(table, { 20: undefined, 21: undefined, 22: undefined });
  assert.deepEqual(service.runningForSession('s', BEGAN * 1000), [{ id: 'p20', command: 'make' }]);
  assert.equal(open('[{').service.runningForSession('s', 0), undefined);
});

test('a process that minds no request ends with what it has started', {
  skip: process.platform === 'win32',
}, async () => {
  // Others may run this test at the same time.
  const sleep = `sleep 54321.${process.pid}`;
  // A child inherits an ignored signal, so SIGTERM ends neither the shell nor the sleep and the
  // service has to go on to SIGKILL. "ready" is printed only after the trap is set and the sleep
  // is under way.
  const script = `trap '' TERM; ${sleep} & echo ready; wait; wait`;
  // Detached, the shell leads a process group of its own, which the service can signal as a whole
  // without reaching this test.
  const child = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  await new Promise((resolve) => child.stdout.once('data', resolve));
  const pid = Number(child.pid);
  // The real start time goes into the table, because without one the service would refuse to end
  // the process.
  const began = (await processStarts([pid])).get(pid);
  const home = mkdtempSync(join(folder, 'home-'));
  writeFileSync(join(home, 'processes.json'), JSON.stringify([entry(pid, { started_at: began?.epochSec })]));
  const service = new AgentProcessService({ agentHome: () => home, conversationOf: async () => undefined });
  const isThere = () =>
    createProcTreeSys()
      .listProcs()
      .some(({ command }) => command === sleep);
  assert.ok(isThere());
  assert.deepEqual(await service.stop(`p${pid}`), { ok: true });
  assert.deepEqual([isRunning(pid), isThere()], [false, false]);
});
