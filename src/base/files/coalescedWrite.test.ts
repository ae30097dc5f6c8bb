/*
 * Runs the coalescing writer with its real timer and real files, and with child processes for what
 * happens at exit. Its pending entries are shared by the whole process, and the flushes take no
 * path, so they reach whatever any test left waiting. A test must therefore end with nothing
 * pending, or the exact lists of failures expected here would no longer fit.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  discardPendingWrite,
  flushCoalescedWrites,
  flushCoalescedWritesSync,
  hasPendingWrite,
  writeFailures,
  writeFileCoalesced,
  writeFileQueued,
} from './coalescedWrite.ts';

/**
 * A new folder each time makes the path new to the writer too, which clears leftovers only before
 * its first write of a path.
 */
const newFile = () => join(mkdtempSync(join(tmpdir(), 'coalesced-')), 'state.json');
const read = (path: string) => readFileSync(path, 'utf8');

test('changes that follow each other closely are written once, with the newest state', async () => {
  const path = newFile();
  let written = 0;
  const onWritten = () => {
    written += 1;
  };
  // The second call replaces both content and options while the first one's timer keeps running,
  // so one write after 100 ms answers both promises.
  const first = writeFileCoalesced(path, () => 'first', { onWritten });
  const second = writeFileCoalesced(path, () => 'second', { onWritten });
  assert.ok(hasPendingWrite(path));
  assert.deepEqual(await Promise.all([first, second]), [undefined, undefined]);
  assert.equal(read(path), 'second');
  assert.equal(written, 1);
  assert.ok(!hasPendingWrite(path));
});

test('the first write clears away what killed processes left of theirs', async () => {
  const path = newFile();
  // `spawnSync` returns after the child has ended, so this id belongs to no running child. The
  // parent's id does belong to a live process, and `x.tmp-1` to another file: those two must stay.
  const { pid: ended } = spawnSync(process.execPath, ['--version']);
  const names = [`state.json.tmp-${ended}`, `state.json.tmp-${ended}-3`, `state.json.tmp-${process.ppid}`, 'x.tmp-1'];
  for (const name of names) writeFileSync(join(path, '..', name), '');
  await writeFileCoalesced(path, () => 'new');
  assert.deepEqual(readdirSync(join(path, '..')).sort(), ['state.json', ...names.slice(2)]);
});

test('a change during a write is written after it', async () => {
  const path = newFile();
  let second: Promise<Error | undefined> | undefined;
  const first = writeFileCoalesced(path, () => {
    // By now the first write has taken its waiters along, so this call waits for the next one.
    // That one is armed only when the first is done, which leaves 100 ms to read the file in
    // between.
    second ??= writeFileCoalesced(path, () => 'second');
    return 'first';
  });
  await first;
  assert.equal(read(path), 'first');
  await second;
  assert.equal(read(path), 'second');
});

test('a failed write is reported, stays pending and succeeds at the next flush', async () => {
  const path = newFile();
  mkdirSync(join(path, 'in the way'), { recursive: true });
  const errors: Error[] = [];
  // The promise resolves with the error instead of rejecting, and `onError` gets the same object.
  const error = await writeFileCoalesced(path, () => 'kept', { onError: (reported) => errors.push(reported) });
  assert.deepEqual(errors, [error]);
  assert.ok(hasPendingWrite(path));
  flushCoalescedWritesSync();
  assert.equal(errors.length, 2);
  // An entry keeps only its latest error, so two failed attempts give one failure.
  assert.deepEqual(writeFailures(), [errors[1]]);
  rmSync(path, { recursive: true });
  // No timer is set after a failure; the first pass of a flush picks the entry up because it is
  // still dirty.
  await flushCoalescedWrites();
  assert.equal(read(path), 'kept');
  assert.deepEqual(writeFailures(), []);
});

test('whoever queues a text learns that it could not be written, and can give it up', async () => {
  const path = newFile();
  mkdirSync(join(path, 'in the way'), { recursive: true });
  await assert.rejects(writeFileQueued(path, 'text', { onError: () => {} }));
  // Without this the flush would write the text, now that the path is free again.
  discardPendingWrite(path);
  rmSync(path, { recursive: true });
  await flushCoalescedWrites();
  assert.ok(!existsSync(path));
});

for (const [what, interrupt, left] of [
  ['a flush at quit', flushCoalescedWritesSync, 'newer'],
  ['a deletion', discardPendingWrite, undefined],
] as const) {
  test(`a write under way brings nothing old back after ${what}`, async () => {
    const path = newFile();
    let state = 'older';
    const written = writeFileCoalesced(path, () => {
      // Only the flush at quit asks a second time, and must get the newer text without
      // interrupting again.
      if (state === 'newer') return state;
      // Runs once the older text is on its way.
      queueMicrotask(() => {
        state = 'newer';
        interrupt(path);
      });
      return state;
    });
    // This waiter belongs to the background write, so it is answered only after that write was
    // refused at its rename.
    await written;
    await flushCoalescedWrites();
    assert.equal(existsSync(path) ? read(path) : undefined, left);
  });
}

// With no further code, the pending timer keeps the process alive until the write is done.
// `process.exit()` cuts that short and leaves it to the synchronous flush.
for (const [how, end] of [
  ['ends', ''],
  ['exits in mid-work', 'process.exit()'],
  ['is asked to end', "process.kill(process.pid, 'SIGTERM')"],
] as const) {
  test(`what is pending when the process ${how} gets written`, () => {
    const path = newFile();
    const script = `
      import { writeFileCoalesced } from '${new URL('./coalescedWrite.ts', import.meta.url)}';
      writeFileCoalesced(${JSON.stringify(path)}, () => 'last words');
      ${end}`;
    const { signal } = spawnSync(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
    // The flush must not swallow the signal: the process still has to end by SIGTERM, not with an
    // ordinary exit.
    assert.equal(signal, how === 'is asked to end' ? 'SIGTERM' : null);
    assert.equal(read(path), 'last words');
  });
}
