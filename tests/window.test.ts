/*
 * Drives one running application through its page and checks what a user should still see after
 * leaving a chat, reloading the page or restarting the application. The tests share the
 * application, the person and the page opened at the top, and the application is stopped once
 * after both. Strings given to page.run and page.until are JavaScript evaluated in the page, so
 * values of the test, such as a chat's id, are pasted into them.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { page, cloud, folder, restart, stop } = application;
const person = new Person(application);
after(stop);

/**
 * Source text, not a list: it is pasted into each wait, so the dock is read anew from the DOM on
 * evaluation.
 */
const dock = `[...document.querySelectorAll('.running-work .open')].map((one) => one.innerText)`;

test('work in two chats is seen from the settings, also by a page that comes later; a click leads to what waits', async () => {
  await person.signIn('ann@example.com');
  const file = join(folder, 'precious.txt');
  writeFileSync(file, 'x');
  // The prepared rm call is what leaves the first chat waiting; the pending approval must be there
  // before the second chat starts.
  await cloud.prepare({ calls: [{ tool: 'terminal', input: { command: `rm ${file}` } }] });
  const waiting = await person.newChat();
  await person.send(waiting, 'Clean up');
  await page.until(`quorvane.approvals.listPending().then(({ length }) => length === 1)`);
  await cloud.fail('stalled-stream', { asked: 'An endless story' });
  await person.send(await person.newChat(), 'An endless story');
  await page.click('[name=settings]');
  await page.until(`${dock}.length === 2`);
  await page.run('location.reload()');
  await page.until(`${dock}.length === 2`);
  await page.click('.running-work .waiting');
  await page.until(`location.hash.includes('${waiting}')`);
  await page.click('.approval [name=deny]');
  // Denying ends the first chat's wait, so the dock falls from 2 to 1. The stalled story is what
  // remains, and it is stopped by hand.
  await page.until(`${dock}.length === 1`);
  await page.click('.running-work .stop');
  await page.until(`!document.querySelector('.running-work .stop')`);
});

test('chosen keys and saved prompts outlive the application; what can’t be is said', async () => {
  await person.beSignedIn();
  await page.run(`quorvane.ops.setKeymap([{ action: 'newConversation', keys: 'F6' }])`);
  const taken = page.run(`quorvane.ops.setKeymap([{ action: 'focusInput', keys: 'F6' }])`);
  // F6 already belongs to newConversation, so the second binding must be refused with an error
  // that names the key.
  await assert.rejects(taken, /F6/);
  await page.run(`quorvane.workbenches.clientGrowthFavoriteAdd({ name: 'Weekly', prompt: 'Write the weekly report' })`);
  await restart();
  await person.beSignedIn();
  const keys = await page.run(`quorvane.ops.getKeymap().then(({ bindings }) =>
    bindings.find(({ action }) => action === 'newConversation').keys)`);
  const saved = await page.run(
    `quorvane.workbenches.clientGrowthFavoriteList().then(({ favorites }) => favorites[0].name)`,
  );
  assert.deepEqual([keys, saved], ['F6', 'Weekly']);
});
