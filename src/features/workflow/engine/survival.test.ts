/*
 * Runs `mortalRun.ts` in child processes, kills them at random moments and starts them again on
 * the same folder until `result.json` is there. An undisturbed run comes first, because it gives
 * both the expected result and the length of time from which the moments of the kills are drawn.
 * Each killed run must then end with the same status, error and variables. Its journal must show
 * no step begun after it was finished, and each of the three orders placed once.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';

/** `QUORVANE_KILLS=500` for a long look. */
const KILLS = Number(process.env.QUORVANE_KILLS ?? 16);
/**
 * These loops share one count of kills. With 16 wanted and 15 reached, four timed lives may still
 * be under way, so up to 19 can happen.
 */
const AT_ONCE = 4;

const newFolder = () => mkdtempSync(join(tmpdir(), 'mortal-'));
/** Each life begins sooner when the first one has left its compiled code. */
const environment = { ...process.env, NODE_COMPILE_CACHE: newFolder() };
const program = join(import.meta.dirname, 'testing', 'mortalRun.ts');

/** Lives until the given time after the run began, or until it is done. Gives how long the run went on. */
async function live(folder: string, milliseconds?: number): Promise<{ isKilled: boolean; lifeMs: number }> {
  // Flags that begin with `--test` are left out, so that the child runs the program plainly; the
  // other flags of this process are passed on.
  const child = spawn(
    process.execPath,
    [...process.execArgv.filter((one) => !one.startsWith('--test')), program, folder],
    {
      env: environment,
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  // Listened for from the start, since a child that ends early would otherwise never be noticed.
  const ended = once(child, 'exit');
  // The first output says that the run has begun, so the time the process needs to start doesn't
  // count. Waiting for the exit too keeps a child that dies silently from blocking the test.
  await Promise.race([once(child.stdout, 'data'), ended]);
  const begun = performance.now();
  if (milliseconds !== undefined) {
    await Promise.race([wait(milliseconds), ended]);
    child.kill('SIGKILL');
  }
  const [code, signal] = await ended;
  assert.ok(code === 0 || signal === 'SIGKILL', `The run ended with code ${code}`);
  return { isKilled: signal === 'SIGKILL', lifeMs: performance.now() - begun };
}

const resultIn = (folder: string) => {
  const [status, error, variables] = JSON.parse(readFileSync(join(folder, 'result.json'), 'utf8'));
  return { status, error, variables };
};

/**
 * "begun a" twice in a row is fine, as a kill may come between; "begun a" after "finished a" is
 * not. Orders are sorted first, because the first two are placed side by side.
 */
function assertOnce(folder: string): void {
  const lines = readFileSync(join(folder, 'journal'), 'utf8').trim().split('\n');
  const finished = new Set<string>();
  for (const [at, line] of lines.entries()) {
    const [what, id = ''] = line.split(' ');
    if (what === 'begun') assert.ok(!finished.has(id), `${id} is done again:\n${lines.slice(0, at + 1).join('\n')}`);
    if (what === 'finished') finished.add(id);
  }
  const orders = lines.filter((line) => line.startsWith('ordered'));
  assert.deepEqual(orders.toSorted(), ['ordered Ann-1', 'ordered Ann-2', 'ordered Ann-3'], lines.join('\n'));
}

test('killed at any moment, a run ends with the same result and does nothing twice', async () => {
  const undisturbed = newFolder();
  const { lifeMs } = await live(undisturbed);
  assert.equal(resultIn(undisturbed).status, 'success');
  let kills = 0;
  const killAndCompare = async () => {
    while (kills < KILLS) {
      const folder = newFolder();
      while (!existsSync(join(folder, 'result.json'))) {
        // Once there are enough kills, the life gets no limit, so that each folder begun still
        // reaches its result and is compared.
        const { isKilled } = await live(folder, kills < KILLS ? Math.random() * lifeMs : undefined);
        if (isKilled) kills += 1;
      }
      assert.deepEqual(resultIn(folder), resultIn(undisturbed));
      assertOnce(folder);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, killAndCompare));
});
