/*
 * Checks over which window a question appears, and whether the main window is brought forward for
 * it. Each case installs a host that keeps what it was asked, asks through `askUser` and compares
 * the parent that arrived. The cases share `revealed`, so each empties it first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Question, Window } from '../../host/index.ts';
import { askUser, installDialogParentGuard } from './dialogParent.ts';

const revealed: Window[] = [];
function windowThat(alive: boolean, visible: boolean): Window {
  // Showing it is only noted and leaves `visible` as it was, so the main window is still hidden
  // when the next case begins.
  const window = { alive, state: { visible }, show: async () => void revealed.push(window) } as unknown as Window;
  return window;
}
const main = windowThat(true, false);
const seen = windowThat(true, true);
const hidden = windowThat(true, false);
const closed = windowThat(false, true);
const question: Question = { kind: 'choose', message: '继续吗？', buttons: ['继续', '取消'] };

for (const [what, requested, mainWindow, parent, reveals] of [
  ['a window in sight', seen, main, seen, 0],
  ['a hidden window', hidden, main, main, 1],
  ['a closed window', closed, main, main, 1],
  ['the main window', main, main, main, 1],
  ['no window', undefined, main, main, 1],
  ['no window while none is open', undefined, closed, undefined, 0],
] as const) {
  test(`a question asked over ${what} can be seen`, async () => {
    revealed.length = 0;
    const asked: Question[] = [];
    const ask = async (shown: Question) => {
      asked.push(shown);
      return 0;
    };
    // The host answers 0 while cancelling these buttons would give 1, so a 0 proves that the host
    // was asked.
    const off = installDialogParentGuard({ ask, pick: async () => [] }, () => mainWindow);
    assert.equal(await askUser({ ...question, parent: requested }), 0);
    assert.equal(asked[0]?.parent, parent);
    assert.equal(revealed.length, reveals);
    // The host is kept in the module: left installed, it would answer the last test too.
    off();
  });
}

test('without a host every question is cancelled', async () => {
  assert.equal(await askUser(question), 1);
});
