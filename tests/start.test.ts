/*
 * Checks how the application ends, once by an orderly stop and once by a kill of its main process.
 * Both tests find its processes through the folder in their command lines, so each needs a folder
 * of its own, which startApplication provides.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { startApplication } from './application.ts';

/** Processes whose command line names this folder: the windows' browser, agents, services. */
const processesOf = (folder: string) =>
  execFileSync('ps', ['-axwwo', 'pid=,args='], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(folder));

test('the page asks the main process and shows something; after quitting nothing is left running', async () => {
  const { page, folder, stop } = await startApplication();
  await page.until('document.body.innerText.trim()');
  assert.partialDeepStrictEqual(await page.run('quorvane.authStatus()'), { authenticated: false, user: null });
  // Without this check the empty list after the stop would prove nothing, because a search that
  // never matches would pass too.
  assert.notEqual(processesOf(folder).length, 0);
  await stop();
  assert.deepEqual(processesOf(folder), []);
});

test('when the main process is killed, the rest ends by itself, and the next start works', async () => {
  const { page, folder, pid, restart, stop } = await startApplication();
  // SIGKILL can't be caught, so the main process has no chance to end the others. They have to
  // notice by themselves.
  process.kill(pid(), 'SIGKILL');
  while (processesOf(folder).length > 0) await wait(20);
  await restart();
  await page.until('document.body.innerText.trim()');
  await stop();
});
