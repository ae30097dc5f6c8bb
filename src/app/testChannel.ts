// Lets the application's own tests look at the main window and act in it. Only the process that started the application
// can speak here, and only when it asked for this and for no display.

import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { Window } from '../host/index.ts';

/**
 * A script runs in the page. The picture of the window comes as base64; the memory is what the main process has in use,
 * in bytes.
 */
export type TestWish = { readonly script: string } | 'picture' | 'memory';

export interface TestRequest {
  readonly id: number;
  readonly wish: TestWish;
}

export interface TestAnswer {
  readonly id: number;
  readonly value?: unknown;
  readonly error?: string;
}

/** Without a display nobody can choose a file; tests name the one that is meant. */
export const chosenInTests = async (): Promise<readonly string[]> =>
  process.env.QUORVANE_TEST_CHANNEL === '1' && process.env.QUORVANE_TEST_FILE ? [process.env.QUORVANE_TEST_FILE] : [];

let isOpen = false;

/** As soon as there is something to see. */
export function openTestChannel(mainWindow: () => Window | undefined): void {
  if (isOpen || process.env.QUORVANE_TEST_CHANNEL !== '1' || !process.argv.includes('--headless')) return;
  isOpen = true;
  process.on('message', async ({ id, wish }: TestRequest) => {
    const answer = await grant(wish, mainWindow()).then(
      (value): TestAnswer => ({ id, value }),
      (error): TestAnswer => ({ id, error: String(error) }),
    );
    process.send?.(answer);
  });
  process.send?.({ ready: true });
}

async function grant(wish: TestWish, window: Window | undefined): Promise<unknown> {
  if (wish === 'memory') return memoryInUse();
  if (!window) throw new Error('The main window is not open');
  return wish === 'picture' ? (await window.picture()).toString('base64') : window.run(wish.script);
}

/** Without the garbage, which says nothing about a leak, and always with the names of all sources, which the first trace loads. */
function memoryInUse(): number {
  void new Error().stack;
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
