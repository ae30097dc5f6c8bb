// One installation at a time among all processes of the application. What a process left that is gone, or that took half an
// hour, is taken over.

import { randomBytes } from 'node:crypto';
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { jsonIn, record } from '../../base/loose.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import { HotError } from './hotError.ts';

const LOCK_STALE_MS = 30 * 60_000;

/** Gives what ends it. */
export function acquireLock(root: string): () => void {
  const file = join(root, 'install.lock');
  const token = `${process.pid}-${randomBytes(4).toString('hex')}`;
  const take = (mayTakeOver: boolean): void => {
    try {
      writeFileSync(file, JSON.stringify({ pid: process.pid, token, at: Date.now() }), { flag: 'wx' });
    } catch (error) {
      if (record(error).code !== 'EEXIST') {
        rmSync(file, { force: true }); // on a full disk it is there, but empty
        throw error;
      }
      if (!mayTakeOver || !isStale(file)) {
        throw new HotError('locked', `install.lock held by pid ${holderOf(file).pid ?? '?'}`);
      }
      rmSync(file, { force: true });
      take(false);
    }
  };
  take(true);
  return () => {
    if (holderOf(file).token === token) rmSync(file, { force: true });
  };
}

function holderOf(file: string) {
  try {
    return record(jsonIn(readFileSync(file, 'utf8')));
  } catch {
    return {};
  }
}

function isStale(file: string): boolean {
  const { at, pid } = holderOf(file);
  if (typeof pid === 'number' && typeof at === 'number') {
    return !isPidAlive(pid) || Math.abs(Date.now() - at) >= LOCK_STALE_MS;
  }
  const written = statSync(file, { throwIfNoEntry: false });
  return !written || Date.now() - written.mtimeMs > LOCK_STALE_MS;
}
