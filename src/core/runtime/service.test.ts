import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { silentLog } from '../../base/log/log.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import type { ServiceLaunch } from './launchTarget.ts';
import { type ServiceTiming, YelvoApiProc, type YelvoApiStatusEvent } from './service.ts';

const agent = join(import.meta.dirname, '..', '..', '..', 'agent', 'start.mjs');
const node = (...argsPrefix: string[]): ServiceLaunch => ({
  form: 'unified-binary',
  exe: process.execPath,
  argsPrefix,
});
const realService = node(agent, '--__serve', 'quorvane-yelvo-api');
const made: YelvoApiProc[] = [];

function newService(launch: ServiceLaunch | null = realService, timing: Partial<ServiceTiming> = {}) {
  const deviceRoot = mkdtempSync(join(tmpdir(), 'service-'));
  const service = new YelvoApiProc({
    vendorDir: deviceRoot,
    stateDir: join(deviceRoot, 'yelvo-api'),
    deviceRoot,
    packaged: false,
    log: silentLog,
    findLaunch: () => launch ?? undefined,
    agentHome: () => join(deviceRoot, 'quorvane-agent'),
    readAutomationChoices: () => ({}),
    timing,
  });
  made.push(service);
  const events: YelvoApiStatusEvent[] = [];
  service.on('status', (event) => events.push(event));
  const next = async (status: string) => {
    for (;;) {
      const [event] = await once(service, 'status');
      if (event.status === status) return event as YelvoApiStatusEvent;
    }
  };
  return { service, events, next, lock: join(deviceRoot, 'yelvo-api', 'yelvo-api.pid') };
}

after(() => Promise.all(made.map((service) => service.stop())));

/** Our children that serve. Those that have ended but weren't collected yet don't count. */
const serving = () =>
  execFileSync('ps', ['-A', '-ww', '-o', 'ppid=,pid=,stat=,command='], { encoding: 'utf8' })
    .split('\n')
    .map((row) => row.trim().split(/\s+/))
    .filter(([parent, , state]) => parent === String(process.pid) && !state?.startsWith('Z'))
    .filter((row) => row.includes('--__serve'))
    .map(([, pid]) => Number(pid));

test('serves whoever has the token, until it is stopped', async () => {
  const { service, lock } = newService();
  assert.equal(await service.ping(), false);
  await service.start();
  assert.equal(service.getStatus(), 'ready');
  assert.equal(await service.ping(), true);
  assert.equal((await fetch(`${service.getBaseUrl()}/v1/health`)).status, 401);
  assert.deepEqual(serving(), [JSON.parse(readFileSync(lock, 'utf8')).pid]);
  await service.stop();
  assert.deepEqual(serving(), []);
  assert.equal(existsSync(lock), false);
  assert.equal(await service.ping(), false);
});

test('comes back after a crash, until its restarts are used up; then a person can restart it', async () => {
  const { service, next } = newService(realService, { retryDelaysMs: [20] });
  await service.start();
  const [first = 0] = serving();
  process.kill(first, 'SIGKILL');
  assert.equal((await next('crashed')).reason, 'killed by SIGKILL');
  await next('ready');
  const [second = 0] = serving();
  assert.notEqual(second, first);
  process.kill(second, 'SIGTERM');
  assert.equal((await next('unavailable')).reason, '超过重启次数上限（1）');
  const token = service.getBearerToken();
  await service.restart();
  assert.equal(await service.ping(), true);
  assert.notEqual(service.getBearerToken(), token);
  await service.stop();
});

test('a service that ran for a while has all its restarts again', async () => {
  const { service, next } = newService(realService, { retryDelaysMs: [20], stableUptimeMs: 20 });
  await service.start();
  for (let crash = 0; crash < 2; crash++) {
    await wait(100);
    process.kill(serving()[0] ?? 0, 'SIGKILL');
    await next('crashed');
    await next('ready');
  }
  await service.stop();
});

test('many starts and restarts at once leave one service', async () => {
  const { service, events } = newService();
  const restarts = ['a', 'b', 'c'].map((reason) => service.restart(reason));
  await Promise.all([service.start(), ...restarts, service.start()]);
  const reasons = events.flatMap(({ reason }) => reason ?? []);
  assert.deepEqual(reasons, ['restart:a', 'restart:a']);
  assert.equal(serving().length, 1);
  assert.equal(await service.ping(), true);
  await service.stop();
});

for (const begin of ['start', 'restart'] as const) {
  test(`a stop at any moment of a ${begin} leaves nothing`, async () => {
    const { service } = newService();
    for (const moment of [0, 20, 60, 120, 250]) {
      const begun = service[begin]();
      await wait(moment);
      await service.stop();
      await begun;
      assert.deepEqual(serving(), [], `stopped after ${moment} ms`);
    }
  });
}

test('a start during a stop waits for the old service to end', async () => {
  const { service, lock } = newService();
  await service.start();
  const [old = 0] = serving();
  const stopped = service.stop();
  await service.start();
  await stopped;
  assert.deepEqual(serving(), [JSON.parse(readFileSync(lock, 'utf8')).pid]);
  assert.ok(!isPidAlive(old));
  await service.stop();
});

for (const [what, launch, readyTimeoutMs, reason] of [
  ['does not answer', node('-e', 'setInterval(() => {}, 1000)', '--'), 300, 'not ready within 300 ms'],
  ['ends at once', node('-e', 'process.exit(3)', '--'), 20_000, 'exit code 3'],
  ['is missing', { ...realService, exe: '/missing/quorvane' }, 20_000, 'spawn /missing/quorvane ENOENT'],
] as const) {
  test(`a program that ${what} counts as a crash`, async () => {
    const { service, events } = newService(launch, { readyTimeoutMs, retryDelaysMs: [60_000] });
    await service.start();
    assert.deepEqual([events.at(-1)?.status, events.at(-1)?.reason], ['crashed', reason]);
    await service.stop();
  });
}

test('a crash takes along what the service had started', async () => {
  const launch = node(
    '-e',
    `const worker = child_process.spawn('sleep', ['1000'], { stdio: 'ignore' });
     fs.writeFileSync('worker', String(worker.pid));
     setTimeout(() => process.exit(3), 50);`,
    '--',
  );
  const { service, lock } = newService(launch, { retryDelaysMs: [60_000] });
  await service.start();
  assert.equal(service.getStatus(), 'crashed');
  const pid = Number(readFileSync(join(lock, '..', 'worker'), 'utf8'));
  while (isPidAlive(pid)) await wait(20);
  await service.stop();
});

test('without a program the service is unavailable', async () => {
  const { service } = newService(null);
  await service.start();
  assert.equal(service.getStatus(), 'unavailable');
});

test('the service does not outlive an application that was killed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'service-'));
  const options = { vendorDir: folder, stateDir: folder, deviceRoot: folder, packaged: false };
  const application = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `import { YelvoApiProc } from '${new URL('./service.ts', import.meta.url)}';
       import { silentLog } from '${new URL('../../base/log/log.ts', import.meta.url)}';
       const service = new YelvoApiProc({
         ...${JSON.stringify(options)}, log: silentLog, findLaunch: () => (${JSON.stringify(realService)}),
         agentHome: () => '${folder}', readAutomationChoices: () => ({}),
       });
       await service.start();
       console.log(service.getStatus());`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  );
  assert.equal(String((await once(application.stdout, 'data'))[0]), 'ready\n');
  const { pid } = JSON.parse(readFileSync(join(folder, 'yelvo-api.pid'), 'utf8'));
  assert.ok(isPidAlive(pid));
  application.kill('SIGKILL');
  while (isPidAlive(pid)) await wait(100);
});
