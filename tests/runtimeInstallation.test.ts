import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { RuntimeInstallState, VendorHealthReport } from '../src/bridge/requests/runtimeBoot.ts';
import { startApplication } from './application.ts';
import { CloudControl } from './cloudControl.ts';
import { Person } from './person.ts';
import { until } from './until.ts';
import { installWithoutRuntime } from './withoutRuntime.ts';

const scratch = mkdtempSync(join(tmpdir(), 'first-start-'));
const { cloudUrl, program, close } = await installWithoutRuntime(scratch);
await new CloudControl(cloudUrl).fail('broken-stream', { path: '.tar.zst', times: 2 });
const application = await startApplication({ program, cloudUrl });
const { cloud, folder, page, pid, restart, stop } = application;
after(async () => {
  await stop();
  await close();
  rmSync(scratch, { recursive: true, force: true });
});

const state = () => page.run<RuntimeInstallState>('quorvane.runtimeBoot.state()');

test('the first start brings the agent’s programs, over lost connections and a killed application, and then a chat answers', async () => {
  const lostConnection = () =>
    until(async () => {
      const now = await state();
      return now.retry && now;
    });
  const first = await lostConnection();
  assert.ok(first.bytesDownloaded > 0);
  await restart();
  const second = await lostConnection();
  assert.ok(second.bytesDownloaded > first.bytesDownloaded);
  await page.click('[name=retry]');

  await until(async () => (await state()).status === 'installing');
  process.kill(pid(), 'SIGKILL');
  const runtimes = join(folder, 'data', 'runtimes', 'cdn');
  assert.ok(!readdirSync(runtimes).includes('active.json'));

  await restart();
  const person = new Person(application);
  await person.signIn('ann@example.com');
  await cloud.prepare({ text: 'Good morning, Ann!' });
  const chat = await person.newChat();
  await person.send(chat, 'Hello');
  assert.deepEqual(await person.linesOf(chat), ['user: Hello', 'general_assistant: Good morning, Ann!']);
  const { components } = await page.run<VendorHealthReport>('quorvane.getVendorHealth()');
  const found = Object.fromEntries(components.map(({ id, status }) => [id, status]));
  assert.partialDeepStrictEqual(found, { quorvane_agent_cli: 'ok', yelvo_api: 'ok', vendor_node: 'ok' });
});
