/*
 * Checks what becomes of a run's events, first in the pure functions and then on the page. The
 * pure tests feed news one by one through withEvent, each view being the start of the next, and
 * compare the view at the end; lastWords is tried on small graphs of steps. The tests with a page
 * press the button that lets a broken run go on and wait for what people would see.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TaskRunEvent, TaskRunNews } from '../../src/bridge/requests/taskRuns.ts';
import { open, page, shows, texts } from '../../tests/previewPage.ts';
import { lastWords } from './outcome.ts';
import { NOTHING_YET, withEvent } from './runView.ts';

const run = { runId: 'run', groupSessionId: 'group' };
/**
 * Folds the news from NOTHING_YET on and adds the ids of the run to each, so every call starts
 * afresh and tests share no view.
 */
const after = (...news: readonly TaskRunNews[]) =>
  news.reduce((view, one) => withEvent(view, { ...run, ...one } as TaskRunEvent), NOTHING_YET);
const utterance = {
  id: 'u1',
  speakerId: 'writer',
  speakerName: 'Ann',
  content: '',
  kind: 'node',
  timestamp: 0,
} as const;
const call = { toolUseId: 'c1', toolName: 'read_file', status: 'running' } as const;

// The second piece begins at offset 3, inside what is already there: of 'Helo' only 'Hel' stays,
// and 'lo' makes it 'Hello'. Both calls have the toolUseId c1, so one call remains, with the later
// status.
test('a text grows by its pieces, calls change in place, and the finished one takes its place', () => {
  const piece = (delta: object): TaskRunNews => ({ kind: 'utterance-delta', delta: { utteranceId: 'u1', ...delta } });
  const news: readonly TaskRunNews[] = [
    { kind: 'utterance', utterance },
    piece({ offset: 0, text: 'Helo' }),
    piece({ toolCalls: [call] }),
    piece({ offset: 3, text: 'lo' }),
    piece({ toolCalls: [{ ...call, status: 'completed' }] }),
  ];
  const [growing] = after(...news).utterances;
  assert.deepEqual([growing?.content, growing?.toolCalls?.map(({ status }) => status)], ['Hello', ['completed']]);
  // A whole utterance with a known id replaces the old one entirely. The expected object has no
  // toolCalls, so nothing gathered from the pieces may be left over.
  const finished = { ...utterance, content: 'Hello!' };
  assert.deepEqual(after(...news, { kind: 'utterance', utterance: finished }).utterances, [finished]);
  assert.deepEqual(after(...news, { kind: 'utterance-dropped', delta: { utteranceId: 'u1' } }).utterances, []);
});

test('what holds a step up is known until the step works again', () => {
  const tell = (delta: object): TaskRunNews => ({
    kind: 'utterance-delta',
    nodeId: 's1',
    delta: { utteranceId: 'u1', ...delta },
  });
  const retry = tell({ runtimeEvent: { kind: 'retry-status', waitSeconds: 4 } });
  assert.equal(after(retry).delays.s1?.waitSeconds, 4);
  // The view holds no utterance u1, so the text itself goes nowhere; the delay ends all the same.
  // The key s1 must be gone, as strict equality would tell an undefined value from a missing one.
  assert.deepEqual(after(retry, tell({ offset: 0, text: 'On' })).delays, {});
});

test('a card that somebody holds no longer counts down, and the end of the run takes all away', () => {
  const card = { nodeId: 's1', question: 'Which one?', autoReleaseAt: 1 };
  const asked: TaskRunNews = { kind: 'human-confirm-requested', nodeId: 's2', humanConfirm: { ...card, nodeId: 's2' } };
  // The card of s1 comes in as the third argument, as one that was open before the first event.
  // From then on the view has its own cards, so the next calls leave the argument out.
  const begun = withEvent(NOTHING_YET, { ...run, ...asked }, [card]);
  const held = withEvent(begun, { ...run, kind: 'human-confirm-held', nodeId: 's1' });
  assert.deepEqual(
    held.cards?.map(({ nodeId, autoReleaseAt }) => [nodeId, autoReleaseAt]),
    [
      ['s1', undefined],
      ['s2', 1],
    ],
  );
  assert.deepEqual(withEvent(held, { ...run, kind: 'run-completed', nodeStates: {} }).cards, []);
});

test('what a step says while the transcript is being read isn’t lost', async () => {
  await open('locale=en-US#/dynamic-workflows?task=task-1');
  await page.waitForSelector('[name=go-on]');
  await page.evaluate(() => {
    const { quorvane } = globalThis as never as {
      quorvane: { workspaceTaskRunTranscript: (runId: string) => Promise<unknown> };
    };
    const read = quorvane.workspaceTaskRunTranscript;
    // The transcript is fetched first and handed over 1.2 seconds later, so it is older than the
    // events that arrive in between. followRun has to replay those on top of it, or the answer
    // would overwrite them. The replacement must stand before the button is pressed.
    quorvane.workspaceTaskRunTranscript = async (runId) => {
      const before = await read(runId);
      await new Promise((done) => setTimeout(done, 1200));
      return before;
    };
  });
  await page.locator('[name=go-on]').click();
  await shows('three customers', '[data-step=s1].works .activity');
});

test('the result of a run is what was said last, but not in its summary', () => {
  const step = (id: string, next: readonly string[], isSystemPmo = false) => ({
    ...{ id, next, type: 'llm_call' },
    config: { isSystemPmo },
  });
  const said = (...steps: readonly string[]) =>
    steps.map((nodeId) => ({ ...utterance, id: nodeId, nodeId, content: `by ${nodeId}` }));
  // In the row, check says nothing and sum is left out as isSystemPmo, so b is last, or a when b
  // is silent. In the loop each step follows the other, which leaves none, and the fallback takes
  // the later one in the list, b. Side by side, b comes before c although c spoke first: the order
  // is that of the steps.
  const inRow = [step('a', ['check']), step('check', ['b']), step('b', ['sum']), step('sum', ['end'], true)];
  const inLoop = [step('a', ['b']), step('b', ['a', 'end'])];
  const sideBySide = [step('a', ['b', 'c']), step('b', ['end']), step('c', ['end'])];
  for (const [steps, lines, results] of [
    [inRow, said('a', 'b', 'sum'), ['by b']],
    [inRow, said('a', 'sum'), ['by a']],
    [inLoop, said('a', 'b'), ['by b']],
    [sideBySide, said('a', 'c', 'b'), ['by b', 'by c']],
    [inRow, [], []],
  ] as const) {
    assert.deepEqual(
      lastWords(steps, lines).map(({ text }) => text),
      results,
    );
  }
});

test('a broken run goes on at the step that failed, and shows what it is worth in the end', async () => {
  await open('locale=en-US#/dynamic-workflows?task=task-1');
  await page.locator('[name=go-on]').click();
  await shows('Working', '.run-bar');
  await shows('waits for step 2', '[data-step=s2]');
  await page.waitForFunction(() => document.querySelector('[data-step=s1] .activity')?.textContent);
  await shows('Worth doing again', '.run-result');
  assert.deepEqual(await texts('.run-steps .run-state'), ['Done', 'Done', 'Done', 'Done']);
  await page.locator('.run-result .redo button').click();
  await page.waitForSelector('[data-step=s1] .redo-step');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  // Enter has to bring the focus to the field in the run bar, so that somebody at the keyboard can
  // go on from there.
  await page.waitForFunction(() => document.activeElement?.matches('.run-bar [name=run-words]'));
  await shows('Working', '.run-bar');
});
