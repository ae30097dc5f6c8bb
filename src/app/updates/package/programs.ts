// The system's own programs, by which a downloaded application is unpacked, checked and put in place.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';

export interface Ran {
  /** None when it could not start or was ended. */
  readonly status: number | undefined;
  /** All that it wrote. */
  readonly output: string;
}

export interface Programs {
  run(program: string, args: readonly string[], timeoutMs: number, env?: NodeJS.ProcessEnv): Promise<Ran>;
  /** Outlives this process. Fails when it can't be started. */
  start(program: string, args: readonly string[], env?: NodeJS.ProcessEnv): Promise<void>;
}

export const systemPrograms: Programs = {
  async run(program, args, timeout, env = {}) {
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      timeout,
      killSignal: 'SIGKILL',
      env: { ...process.env, ...env },
    });
    const ended = new Promise<number | undefined>((resolve) => {
      child.on('error', () => resolve(undefined));
      child.on('close', (code) => resolve(code ?? undefined));
    });
    const written = await Promise.all([child.stderr, child.stdout].map((stream) => text(stream).catch(() => '')));
    return { status: await ended, output: written.join('') };
  },
  async start(program, args, env = {}) {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', env: { ...process.env, ...env } });
    child.unref();
    await once(child, 'spawn');
  },
};
