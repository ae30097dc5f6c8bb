import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { startApplication } from './application.ts';

/** Processes whose command line names this folder: the windows' browser, agents, services. */
const processesOf = (folder: string) =>
  execFileSync('ps', ['-A', '-ww', '-o', 'pid=,args='], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(folder));

test('the page asks the main process and shows the answer; after quitting nothing is left running', async () => {
  const { page, folder, stop } = await startApplication();
  await page.until(`document.querySelector('#answer').textContent !== ''`);
  console.log(await page.run('document.body.innerText'));
  assert.notEqual(processesOf(folder).length, 0);
  await stop();
  assert.deepEqual(processesOf(folder), []);
});
