/*
 * Plays two requests of one step through a real DependencyGate and DependencyCards, with a mocked
 * clock and a stubbed run and notices. The first is left alone until its time is up. The second is
 * being handed in when its time is up, gets a new deadline, and is then held until the
 * installation ends.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { TaskRunNews } from '../../../bridge/requests/taskRuns.ts';
import { DependencyGate } from '../dependencies/gate.ts';
import type { LiveTaskRun } from '../liveRun.ts';
import { DependencyCards } from './dependencyCards.ts';

const at = { runId: 'r', nodeId: 'write' };

test('whoever doesn’t come in time is gone on without, whoever works on a card is waited for', async (context) => {
  // Just setTimeout is mocked: `pass` needs the real setImmediate, so that promise callbacks run
  // after the clock has moved.
  mock.timers.enable({ apis: ['setTimeout'] });
  context.after(() => mock.timers.reset());
  const heard: string[] = [];
  const notices = new Set<string>();
  const run = {
    ...{ conversationId: 'c', taskName: 'Report', workflow: { nodes: [] } },
    emit: (news: TaskRunNews) => heard.push(news.kind),
    say: () => {},
    flag: (nodeId: string, code: string) => heard.push(`${code} ${nodeId}`),
  } as unknown as LiveTaskRun;
  // The cards and the gate need each other. `gate` is looked up when it is called, by which time
  // the constant below is set.
  const cards: DependencyCards = new DependencyCards(
    {
      live: { get: () => run },
      notices: {
        notifyTaskQuestion: ({ requestId }) => notices.add(requestId),
        questionClosed: (requestId) => notices.delete(requestId),
      },
      gate: () => gate,
    },
    () => 1000,
  );
  const gate = new DependencyGate(cards);
  // Stays pending until the test resolves it, which keeps the hand-in under way while the deadline
  // passes.
  const installing = Promise.withResolvers<void>();
  const ask = () =>
    gate.confirmSkillInstall(
      { ...at, nodeName: 'Write' },
      [{ id: 'tables' }],
      () => installing.promise,
      () => {},
    );
  const card = () => gate.list('r')[0];
  const pass = async (ms: number) => {
    mock.timers.tick(ms);
    await new Promise(setImmediate);
  };

  const missed = ask();
  assert.ok(card()?.autoReleaseAt && notices.has('r:dep:write'));
  await pass(1000);
  assert.deepEqual([await missed, notices.size], ['skipped', 0]);
  // The card is resolved before the release is flagged, because the note follows a successful
  // skip.
  assert.deepEqual(heard, ['dependency-requested', 'dependency-resolved', 'unattended_release write']);

  const agreed = ask();
  const submitted = gate.submit({ ...at, action: 'apply' });
  // The deadline fires, but skipping fails during the hand-in, so the card is put up again with a
  // new timer.
  await pass(1000);
  assert.ok(card()?.autoReleaseAt, 'it waits anew while somebody hands in');
  assert.deepEqual([cards.hold(at), cards.hold({ ...at, nodeId: 'other' })], [{ ok: true }, { ok: false }]);
  assert.deepEqual([card()?.autoReleaseHeld, card()?.autoReleaseAt], [true, undefined]);
  // Ten times the usual wait changes nothing, since holding the card cleared its timer.
  await pass(10_000);
  installing.resolve();
  await submitted;
  assert.equal(await agreed, 'ready');
});
