// A file system that refuses some calls, for tests: other programs hold files, or the disk is full.

import fs, { writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { mock } from 'node:test';

export interface Refusal {
  readonly call: 'renameSync' | 'copyFileSync';
  readonly code: string;
  readonly when?: (from: string, to: string) => boolean;
}

/** Only while `run` does. A copy that is refused leaves half of the file behind. */
export function whileSystemRefuses({ call, code, when = () => true }: Refusal, run: () => void): void {
  const real = fs[call];
  const refusing = mock.method(fs, call, (from: string, to: string) => {
    if (!when(from, to)) return real(from, to);
    if (call === 'copyFileSync') writeFileSync(to, 'half');
    throw Object.assign(new Error(`${code}: refused`), { code });
  });
  syncBuiltinESMExports();
  try {
    run();
  } finally {
    refusing.mock.restore();
    syncBuiltinESMExports();
  }
}
