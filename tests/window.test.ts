// The road of a chat message as a person goes it: only what the window shows is clicked, typed and read.

import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';

const { page, cloud, folder, pid, stop } = await startApplication();
after(stop);

const shows = (text: string, selector = 'main') =>
  page.until(
    `[...document.querySelectorAll('${selector}')].some((one) => one.innerText.includes(${JSON.stringify(text)}))`,
  );

async function say(message: string): Promise<void> {
  await page.type('[name=message]', message);
  await page.click('.send');
}

const tellCloud = (path: string, body: object) =>
  fetch(`${cloud.url}/_cloud/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });

test('from the first start to the first answer', async () => {
  const before = pid();
  await page.type('[name=identifier]', 'ann@example.com');
  await page.type('[name=password]', 'secret');
  await page.click('form button');
  // A new account begins with a new start of the application.
  while (pid() === before) await page.run('1').catch(() => {});
  await page.click('nav .new');
  await page.click('[data-employee]');
  await tellCloud('replies', { replies: [{ text: 'Good **morning**, Ann!' }] });
  await say('Hello');
  await shows('Good morning, Ann!', '.utterance.employee');
});

for (const [button, remains] of [
  ['deny', true],
  ['allow', false],
] as const) {
  test(`a command that deletes runs only when the user says so: ${button}`, async () => {
    const precious = join(folder, 'precious.txt');
    writeFileSync(precious, '');
    const calls = [{ tool: 'terminal', input: { command: `rm -rf ${precious}` } }];
    await tellCloud('replies', { replies: [{ text: '', calls }, { text: `After ${button}.` }] });
    await say('Clean up');
    await shows(`rm -rf ${precious}`, '.approval');
    assert.ok(existsSync(precious));
    await page.click(`.approval [name=${button}]`);
    await shows(`After ${button}.`, '.utterance.employee');
    assert.equal(existsSync(precious), remains);
  });
}

test('a reply that hangs can be stopped, and the next message is answered', async () => {
  await tellCloud('scenario', { name: 'stalled-stream', times: 1 });
  await say('Take your time');
  await page.until(`document.querySelector('.live .markdown')`);
  await page.click('.stop');
  await page.until(`document.querySelector('.stopped') && !document.querySelector('.live')`);
  await tellCloud('replies', { replies: [{ text: 'Here I am.' }] });
  await say('Still there?');
  await shows('Here I am.', '.utterance.employee');
});
