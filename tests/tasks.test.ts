/*
 * Follows the records about a finished task from the chat that causes them to the service that
 * takes them. The service refuses them at first, so they pile up, have to outlast a restart and
 * leave once it recovers. The same restart also checks that the count of used tokens is kept.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { TaskSummary } from '../src/bridge/requests/telemetry.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { page, cloud, restart, stop } = application;
const person = new Person(application);
after(stop);

test('records of tasks wait while nobody takes them, also over a restart, and go once somebody does', async () => {
  // Set before signing in, so that no record can slip through early and change the count below.
  await cloud.fail('overloaded', { path: '/client/batch' });
  await person.signIn('ann@example.com');
  const id = await person.openNewChat();
  await cloud.prepare({ text: 'Fine.' });
  await person.say('How are you?');
  await page.until(`quorvane.telemetry.tasks().then(([task]) => task?.status === 'success')`);
  const [task] = await page.run<readonly TaskSummary[]>('quorvane.telemetry.tasks()');
  assert.equal(task?.scope, id);
  await page.run(`quorvane.telemetry.accept('${task?.rootTaskId}', 'passed')`);

  const used = 'quorvane.getTokenStats().then(({ total }) => total.totalTokens)';
  const before = await page.run<number>(used);
  await restart();
  // Two zeros would be equal as well, so the count must be above zero for the comparison to mean
  // anything.
  assert.ok(before > 0);
  assert.equal(await page.run(used), before);
  const waiting = 'quorvane.telemetry.diagnostics().then(({ pendingForCurrentUser }) => pendingForCurrentUser)';
  // An exact number shows that the restart neither lost a record nor doubled one.
  assert.equal(await page.run(waiting), 3);
  await cloud.recover();
  // Rejected records are added in, since an empty queue alone could also mean that they were
  // turned down.
  await page.until(`quorvane.telemetry.diagnostics().then(({ pending, rejected }) => pending + rejected === 0)`);

  await page.run(`location.hash = '/data-board'`);
  await page.until(`document.querySelector('.quota-list progress')`);
});
