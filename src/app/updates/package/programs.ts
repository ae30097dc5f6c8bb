// The system's own programs, by which a downloaded application is unpacked, checked and put in place.

import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';

export interface Ran {
  /** None when it could not start or was ended. */
  readonly status: number | undefined;
  /** All that it wrote. */
  readonly output: string;
}

export interface Programs {
  run(program: string, args: readonly string[], timeoutMs: number, env?: NodeJS.ProcessEnv): Promise<Ran>;
  /** Outlives this process. */
  start(program: string, args: readonly string[], env?: NodeJS.ProcessEnv): void;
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
  start(program, args, env = {}) {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', env: { ...process.env, ...env } });
    child.on('error', () => {}); // the next start tells that the version is still the old one
    child.unref();
  },
};
