// Lets the application's own tests look at the main window and act in it. Only the process that started the application
// can speak here, and only when it asked for this and for no display.

import type { Window } from '../host/index.ts';

export interface TestRequest {
  readonly id: number;
  /** Runs in the page; without one the answer is a picture of the window, as base64. */
  readonly script?: string;
}

export interface TestAnswer {
  readonly id: number;
  readonly value?: unknown;
  readonly error?: string;
}

export function openTestChannel(mainWindow: () => Window | undefined): void {
  if (process.env.QUORVANE_TEST_CHANNEL !== '1' || !process.argv.includes('--headless')) return;
  process.on('message', async ({ id, script }: TestRequest) => {
    const answer = await act(mainWindow(), script).then(
      (value): TestAnswer => ({ id, value }),
      (error): TestAnswer => ({ id, error: String(error) }),
    );
    process.send?.(answer);
  });
  process.send?.({ ready: true });
}

async function act(window: Window | undefined, script: string | undefined): Promise<unknown> {
  if (!window) throw new Error('The main window is not open');
  return script === undefined ? (await window.picture()).toString('base64') : window.run(script);
}
