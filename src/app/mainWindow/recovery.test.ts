/*
 * Runs the recovery question against a stubbed desktop and dialog, once for each platform and
 * reason. The stubs note each action in one list, so its order shows that opening the logs or the
 * family settings leads back to the question, while reloading ends it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installDialogParentGuard } from '../../base/dialogs/dialogParent.ts';
import type { Question } from '../../host/index.ts';
import type { Desktop } from '../desktop.ts';
import { type RecoveryReason, showRendererRecovery } from './recovery.ts';

const usual = ['重新加载', '打开日志目录', '退出应用'];
const cases: readonly [platform: NodeJS.Platform, reason: RecoveryReason, buttons: readonly string[]][] = [
  ['win32', 'renderer-exit launch-failed', usual.toSpliced(1, 0, '打开家庭设置')],
  ['win32', 'renderer-exit crashed', usual],
  ['darwin', 'renderer-exit launch-failed', usual],
];

for (const [platform, reason, buttons] of cases) {
  test(`${reason} on ${platform}: people choose how to go on, and are asked again after a look elsewhere`, async (context) => {
    // The code under test reads the platform at each call, so it is replaced for the one test and
    // put back afterwards.
    const { platform: own } = process;
    Object.defineProperty(process, 'platform', { value: platform });
    context.after(() => Object.defineProperty(process, 'platform', { value: own }));
    const done: string[] = [];
    const note = (what: string) => async () => done.push(what) > 0;
    const asked: Question[] = [];
    // Every button but the last, from the last to the first.
    const ask = async (question: Question) => buttons.length - 1 - asked.push(question);
    installDialogParentGuard({ ask, pick: async () => [] }, () => undefined);
    const desktop = {
      host: { system: { openAddress: note('family'), openPath: note('logs') } },
      log: { error: () => {} },
      quitting: new AbortController().signal,
      installation: { userDataDir: '' },
    } as unknown as Desktop;
    await showRendererRecovery(desktop, { reason, reload: async () => void done.push('reload') });
    assert.deepEqual(asked[0]?.buttons, buttons);
    assert.deepEqual(done, buttons.length > usual.length ? ['logs', 'family', 'reload'] : ['logs', 'reload']);
  });
}
