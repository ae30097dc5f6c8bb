// What it costs to write a state file so that it survives a crash, beside a plain write with the same flushes: each
// version goes into a new file, which is flushed, then the last one goes, and the folder is flushed. (A file that is
// overwritten in place has nothing for the folder's flush to do, but is lost when the power fails.)

import { closeSync, fsyncSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { median } from '../median.ts';
import { writeFileAtomicSync } from './atomicWrite.ts';

const WRITES = 200;
const content = 'x'.repeat(100 * 1024);

function flush(path: string): void {
  const handle = openSync(path, 'r');
  fsyncSync(handle);
  closeSync(handle);
}

function plainWrite(folder: string, version: number): void {
  const path = join(folder, `plain-${version}.json`);
  writeFileSync(path, content);
  flush(path);
  rmSync(join(folder, `plain-${version - 1}.json`), { force: true });
  flush(folder);
}

function millisecondsOf(action: () => void): number {
  const start = performance.now();
  action();
  return performance.now() - start;
}

export function benchAtomicWrite() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const atomic: number[] = [];
  const plain: number[] = [];
  // In turns, so that whatever else the disk does meets both.
  for (let write = 0; write < WRITES; write++) {
    plain.push(millisecondsOf(() => plainWrite(folder, write)));
    atomic.push(millisecondsOf(() => writeFileAtomicSync(join(folder, 'atomic.json'), content)));
  }
  rmSync(folder, { recursive: true });
  return {
    name: 'atomic write of a 100 KB state file / plain write with the same flushes',
    value: median(atomic),
    baseline: median(plain),
    unit: 'ms',
    atMost: 1.3,
  };
}
