import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalRequest } from '../../bridge/requests/approvals.ts';
import type { Notice } from '../../host/index.ts';
import { NotificationCenter } from './notificationCenter.ts';

function openCenter() {
  let now = 0;
  const settings: Record<string, boolean> = {};
  const listeners: (() => void)[] = [];
  const window = {
    title: 'Quorvane',
    state: { focused: false },
    // Writes the title at once, before its promise settles, so tests can read it right after a
    // call.
    setTitle: async (title: string) => {
      window.title = title;
    },
  };
  const shown: (Notice & { isOpen: boolean })[] = [];
  const places: unknown[] = [];
  const center = new NotificationCenter({
    host: {
      // Keeps a copy that close marks as closed instead of removing it, so a test can still click
      // a notice that is gone.
      notify: async (notice) => {
        const one = { ...notice, isOpen: true };
        shown.push(one);
        return {
          close() {
            one.isOpen = false;
          },
        };
      },
    },
    window: () => window as never,
    navigate: (address) => places.push(address),
    settings: {
      // What no test has chosen counts as switched on.
      get: (name) => (settings[name] ?? true) as never,
      onChange: (listener) => {
        listeners.push(listener);
        return () => {};
      },
    },
    refreshBadge: () => {},
    tellPending: () => {},
    now: () => now,
  });
  return {
    center,
    window,
    shown,
    places,
    pass: (ms: number) => {
      now += ms;
    },
    // Stores the value before telling the listeners, because the center reads the setting anew
    // when told.
    choose: (name: string, value: boolean) => {
      settings[name] = value;
      for (const listener of listeners) listener();
    },
    open: async () => {
      // Closing waits for the promise of notify, so its callbacks must run before isOpen can be
      // trusted.
      await new Promise(setImmediate);
      return shown.filter(({ isOpen }) => isOpen).map(({ title, body }) => `${title} | ${body}`);
    },
  };
}

const approval = (more: Partial<ApprovalRequest> = {}) =>
  ({
    id: 'a1',
    conversationId: 'c1',
    toolName: 'terminal',
    subject: 'rm -r build',
    reason: '',
    ...more,
  }) as ApprovalRequest;

test('an approval is shown once, takes the place of the chat’s finished turn, and leads to its card', async () => {
  const { center, open, places, shown } = openCenter();
  center.turnCompleted({ conversationId: 'c1', title: 'Tidy up', preview: 'Done **so far**' });
  assert.deepEqual(await open(), ['《Tidy up》已回复 | Done so far']);
  center.approvalRequested(approval());
  // The id is known already, so the second call does nothing. The turn below stays silent because
  // its conversation has an approval waiting.
  center.approvalRequested(approval());
  center.turnCompleted({ conversationId: 'c1', title: 'Tidy up' });
  // An empty reason gives no category, and the subject of a shell tool is left out, which leaves
  // the general sentence as the body.
  assert.deepEqual(await open(), ['需要你确认：删除文件 | AI 在等你确认后才能继续']);
  shown.at(-1)?.clicked?.();
  assert.deepEqual(places, ['/conversations?id=c1&at=a1']);
  center.approvalSettled('a1');
  assert.deepEqual(await open(), []);
});

test('what waits marks the title until it is answered, or people want no mark', () => {
  const { center, choose, window } = openCenter();
  // Asked before the approval, yet listed after it: pendingItems puts approvals first.
  center.questionAsked({ conversationId: 'c1', requestId: 'q1', question: 'Which?' });
  center.approvalRequested(approval());
  assert.deepEqual([window.title, center.attentionBadgeCount()], ['【需要确认】Quorvane', 2]);
  assert.deepEqual(
    center.pendingItems().map(({ id }) => id),
    ['a1', 'q1'],
  );
  // Only the mark and the count go. Both items stay known, or switching the setting on again would
  // have nothing to mark.
  choose('notifications.attention', false);
  assert.deepEqual([window.title, center.attentionBadgeCount()], ['Quorvane', 0]);
  choose('notifications.attention', true);
  center.closeQuestionsFor('c1');
  center.closeApprovalsWhere(({ conversationId }) => conversationId === 'c1');
  assert.equal(window.title, 'Quorvane');
});

test('nobody is told who looks at the window, or who wants no such notices', async () => {
  const { center, choose, open, window } = openCenter();
  // Three ways to silence, one after the other: a focused window, the switch of one kind, and the
  // switch for all.
  window.state.focused = true;
  center.turnCompleted({ conversationId: 'c1' });
  window.state.focused = false;
  choose('notifications.questions', false);
  center.questionAsked({ conversationId: 'c1', requestId: 'q1', question: 'Which?' });
  choose('notifications.enabled', false);
  center.approvalRequested(approval());
  assert.deepEqual(await open(), []);
});

test('turns that end soon after another are no news; each says how it ended', async () => {
  const { center, open, pass } = openCenter();
  center.turnCompleted({ conversationId: 'c1', title: 'One', durationMs: 12_400 });
  // The clock still stands at 0, so this falls within the 15 seconds and leaves the first notice
  // as it was. 12,400 ms are told as 12 seconds.
  center.turnCompleted({ conversationId: 'c1', title: 'One', preview: 'again' });
  assert.deepEqual(await open(), ['《One》已回复 | 本轮已完成，用时 12 秒']);
  pass(60_000);
  // After a minute there is news again. It has the same key as the first notice and replaces it,
  // so one is open.
  center.turnCompleted({ conversationId: 'c1', failed: true });
  assert.deepEqual(await open(), ['《对话》出错了 | 本轮没有完成，点开查看原因']);
});

test('a run that ends takes its questions and approvals with it; a cancelled one says nothing more', async () => {
  const { center, open } = openCenter();
  center.notifyTaskQuestion({
    conversationId: 'g1',
    requestId: 'r1:n1',
    question: 'Go on?',
    title: 'Report',
    runId: 'r1',
  });
  // Its conversation is another one, so only the run's id ties it to the end of the run.
  center.approvalRequested(approval({ conversationId: 'x', runId: 'r1' }));
  assert.equal((await open()).length, 2);
  center.notifyTaskRunFinished({ conversationId: 'g1', runId: 'r1', status: 'cancelled' });
  assert.deepEqual([await open(), center.pendingItems()], [[], []]);
});

test('what waits or has ended elsewhere than in a chat leads there', async () => {
  const { center, places, shown } = openCenter();
  const run = { conversationId: 'w', runId: 'r', title: 'Letters', address: '/workflows?workflow=w&run=r' };
  center.notifyTaskQuestion({ ...run, requestId: 'r:check', question: 'Right?' });
  assert.deepEqual(center.pendingItems(), [
    { kind: 'question', id: 'r:check', conversationId: 'w', address: run.address, name: 'Letters' },
  ]);
  center.notifyTaskRunFinished({ ...run, status: 'success' });
  // Clicks both, also the question's notice that the end of the run has closed; hence the address
  // twice.
  for (const { clicked } of shown) clicked?.();
  assert.deepEqual(places, [run.address, run.address]);
});

test('another account sees nothing of what waited', async () => {
  const { center, open, window } = openCenter();
  center.approvalRequested(approval());
  // Clears what waits, closes the notices and takes the mark from the title.
  center.resetForAccount();
  assert.deepEqual([await open(), center.pendingItems(), window.title], [[], [], 'Quorvane']);
});

test('a notice shows no secrets', async () => {
  const { center, open } = openCenter();
  const preview = 'Your key is sk-abcdefghijklmnopqrstuvwxyz0123456789';
  center.turnCompleted({ conversationId: 'c1', title: 'Keys', preview });
  // Looks for a stretch from inside the key, so a notice that cut or masked only its ends would
  // fail too.
  assert.doesNotMatch((await open()).join(), /abcdefghijklmnop/);
});
