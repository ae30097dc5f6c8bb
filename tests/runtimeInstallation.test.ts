/*
 * Takes an application that is installed without its runtime through a troubled first start:
 * downloads break off, new code is published in between, the application is restarted and then
 * killed, and at the end a chat must answer. It is one long test because each stage builds on what
 * the one before left on the disk. The local cloud is started first, and told to fail, before the
 * application can ask it for anything.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { RuntimeInstallState, VendorHealthReport } from '../src/bridge/requests/runtimeBoot.ts';
import type { UpdateStatus } from '../src/bridge/requests/updates.ts';
import { startApplication } from './application.ts';
import { CloudControl } from './cloudControl.ts';
import { Person } from './person.ts';
import { acceptNewCode, publishCode } from './publishedCode.ts';
import { until } from './until.ts';
import { installWithoutRuntime } from './withoutRuntime.ts';

const scratch = mkdtempSync(join(tmpdir(), 'first-start-'));
const { cloudUrl, program, close } = await installWithoutRuntime(scratch);
acceptNewCode(join(scratch, 'installed'));
// Has to come before `startApplication`, or the first download could get through whole.
await new CloudControl(cloudUrl).fail('broken-stream', { path: '.tar.zst' });
const application = await startApplication({ program, cloudUrl });
const { cloud, folder, page, pid, restart, stop } = application;
// The order counts: the application stops before its cloud closes, and the folder goes last, when
// nothing should be using it. The retries help where files stay locked for a moment.
after(async () => {
  await stop();
  await close();
  rmSync(scratch, { recursive: true, force: true, maxRetries: 10 });
});

const state = () => page.run<RuntimeInstallState>('quorvane.runtimeBoot.state()');

test('the first start brings the agent’s programs, over lost connections and a killed application, and then a chat answers', async () => {
  // Polls until the state carries a `retry`, and gives that whole state, so that the caller can
  // compare the bytes.
  const lostConnection = () =>
    until(async () => {
      const now = await state();
      return now.retry && now;
    });
  const first = await lostConnection();
  assert.ok(first.bytesDownloaded > 0);
  await publishCode(join(scratch, 'cloud'), '0.1.1');
  await page.run('quorvane.appUpdate.check()');
  await restart();
  const second = await lostConnection();
  // The count has to go on growing across the restart; a download that began again and broke off
  // at the same place would not pass.
  assert.ok(second.bytesDownloaded > first.bytesDownloaded);
  await cloud.recover();
  // Unless it has just tried again by itself.
  await page.run(`document.querySelector('[name=retry]')?.click()`);

  // As a rule in the middle of the installation, on a busy computer perhaps after it.
  await until(async () => ['installing', 'ready'].includes((await state()).status));
  process.kill(pid(), 'SIGKILL');
  // Must be read between the kill and the restart, since the restarted application may finish the
  // installation and write this file.
  const wasHalfway = !existsSync(join(folder, 'data', 'runtimes', 'cdn', 'active.json'));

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
  const { codeVersion } = await page.run<UpdateStatus>('quorvane.appUpdate.status()');
  // Checked just for a kill that came before `active.json` was there. Then the application must
  // still be running the code 0.1.1 that was published above, not have gone back to the older one.
  if (wasHalfway) assert.equal(codeVersion, '0.1.1', 'its new version isn’t to blame for an interrupted installation');
});
