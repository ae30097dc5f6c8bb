import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { writeFileCoalesced } from '../../base/files/coalescedWrite.ts';
import { silentLog } from '../../base/log/log.ts';
import type { ActivityStatus } from '../../bridge/requests/activity.ts';
import type { Window } from '../../host/index.ts';
import { BackgroundWork } from './backgroundWork.ts';

const idle: ActivityStatus = { phase: 'idle', activeCount: 0, waitingCount: 0, updatedAt: 0, sessions: [] };
const working = { ...idle, activeCount: 1 };

/**
 * Gives a fresh BackgroundWork with its guard on a fake window. The answer function is called anew
 * for each question, so a test can vary its answers or throw.
 */
function openWindow(answer: () => number) {
  let isHidden = false;
  let asked = 0;
  const window: Pick<Window, 'alive' | 'hide' | 'mayClose'> = {
    alive: true,
    hide: async () => {
      isHidden = true;
    },
  };
  const ask = async () => {
    asked += 1;
    return answer();
  };
  const work = new BackgroundWork({ log: silentLog, ask });
  work.installBackgroundCloseGuard(window);
  return {
    work,
    follow: (status: ActivityStatus) => work.follow(status),
    // Gives whether the window may close and whether it has been hidden so far. A missing mayClose
    // counts as free to close, which is how the guard is taken away.
    close: async () => [(await window.mayClose?.()) ?? true, isHidden],
    timesAsked: () => asked,
  };
}

const noDialogs = () => {
  throw new Error('no dialogs');
};

// Buttons when closing: 0 goes on in the background, 1 stops and quits, 2 cancels. A question that
// throws must leave the window open and visible, or work could end without consent.
for (const [what, answer, closes, hides] of [
  ['goes on in the background', () => 0, false, true],
  ['is stopped', () => 1, true, false],
  ['goes on in the window', () => 2, false, false],
  ['goes on when nobody can be asked', noDialogs, false, false],
] as const) {
  test(`work that runs when the window is closed ${what}`, async () => {
    const { follow, close } = openWindow(answer);
    follow(working);
    assert.deepEqual(await close(), [closes, hides]);
  });
}

test('without work the window just closes', async () => {
  const { follow, close } = openWindow(() => 2);
  follow(working);
  follow(idle);
  assert.deepEqual(await close(), [true, false]);
});

// Work reported by name counts even though no status was ever given through follow.
test('papers that are being read keep the window too', async () => {
  const { work, close } = openWindow(() => 2);
  work.note('Reading', true);
  assert.deepEqual(await close(), [false, false]);
  work.note('Reading', false);
  assert.deepEqual(await close(), [true, false]);
});

// The first answer already marks the window as explained, but without a tray the second close asks
// again. With a tray the third one hides at once, so the count stays at 2.
test('whoever knows that work goes on is asked again only where nothing else leads back', async () => {
  const { close, follow, timesAsked, work } = openWindow(() => 0);
  follow(working);
  await close();
  await close();
  assert.equal(timesAsked(), 2);
  work.hasTray = true;
  assert.deepEqual(await close(), [false, true]);
  assert.equal(timesAsked(), 2);
});

// When quitting, button 1 is cancel, unlike in the question about closing. Both simultaneous calls
// share one check that is still under way, hence two refusals from one question.
test('quitting asks once while work is going on, and not without work', async () => {
  const { follow, timesAsked, work } = openWindow(() => 1);
  assert.equal(await work.mayQuit(), true);
  follow(working);
  assert.deepEqual(await Promise.all([work.mayQuit(), work.mayQuit()]), [false, false]);
  assert.equal(timesAsked(), 1);
});

test('what can’t be brought to disk holds up the end until somebody gives it up', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quit-'));
  const blocked = join(folder, 'blocked');
  writeFileSync(blocked, '');
  // In order: quitting is cancelled (0), then forced (1); closing stops the work (1) but keeps the
  // unsaved content (0), then stops (1) and gives it up (1); the idle window is kept (0). An
  // eighth question would throw.
  const answers = [0, 1, 1, 0, 1, 1, 0];
  const { close, follow, timesAsked, work } = openWindow(() => answers.shift() ?? assert.fail());
  // The parent of the target is a plain file, so the write can't succeed until that file is
  // removed.
  void writeFileCoalesced(join(blocked, 'state.json'), () => '{}', { onError: () => {} });
  assert.deepEqual([await work.mayQuit(), await work.mayQuit()], [false, true]);
  follow(working);
  assert.deepEqual(
    [await close(), await close()],
    [
      [false, false],
      [true, false],
    ],
  );
  follow(idle);
  assert.deepEqual(await close(), [false, false], 'the application would end with its window');
  // With the obstacle gone, the flush inside mayQuit gets through, the failure disappears and no
  // further question comes.
  rmSync(blocked);
  assert.equal(await work.mayQuit(), true);
  assert.deepEqual(await close(), [true, false]);
  assert.equal(timesAsked(), 7);
});

// The status lives in BackgroundWork and not in the window, so a later window is guarded on
// installation, without another call of follow.
test('a window that opens while work is going on asks too', async () => {
  const { follow, work } = openWindow(() => 2);
  follow(working);
  const next: Pick<Window, 'alive' | 'hide' | 'mayClose'> = { alive: true, hide: async () => {} };
  work.installBackgroundCloseGuard(next);
  assert.equal(await next.mayClose?.(), false);
});
