/*
 * Speaks, stops and fails from inside the rounds, because a generation can be found by its id just
 * while it runs. `generation` builds a run whose rounds note their goal and their aborts, and
 * calls `during` in the middle of each; tests that need a different order of events pass their own
 * `run`. All share the ids `g` and `c`, which works because each run removes its slot when it
 * ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cancelGeneration,
  type GenerationRun,
  interjectGeneration,
  makeGenerationRestartError,
  mergeGenerationIntent,
  runGenerationWithInterject,
} from './interjection.ts';

/**
 * Rethrows, so an unexpected error in a round rejects the run instead of ending it quietly without
 * a result.
 */
const fail = (error: unknown) => {
  throw error;
};

/** Each round waits until it is aborted, unless its number is in `finish`. */
function generation(options: Partial<GenerationRun<string>> & { during?: (round: number) => unknown } = {}) {
  const goals: string[] = [];
  const aborts: number[] = [];
  const outcome = runGenerationWithInterject<string>({
    ...{ generationId: 'g', conversationId: 'c', goal: '写周报', onFailure: fail },
    run: async (goal, registerAbort) => {
      // The new length of `goals` is the number of the round, counted from 1.
      const round = goals.push(goal);
      let isAborted = false;
      registerAbort(() => {
        isAborted = true;
        aborts.push(round);
      });
      options.during?.(round);
      registerAbort(null);
      // `during` can't be interrupted, so the abort is just noted and the error is thrown
      // afterwards, as an aborted turn would do.
      if (isAborted) throw makeGenerationRestartError();
      return `round ${round}`;
    },
    ...options,
  });
  return { outcome, goals, aborts };
}

test('several words in one round start it again once, with all of them', async () => {
  const { outcome, goals, aborts } = generation({
    during: (round) => {
      if (round > 1) return;
      assert.deepEqual(interjectGeneration('g', '只看国内的'), { ok: true, mode: 'restart' });
      // The conversation's id leads to the same slot. A restart is already pending, so the words
      // are added without a second abort: `aborts` stays `[1]`.
      assert.deepEqual(interjectGeneration('c', '一页以内'), { ok: true, mode: 'restart' });
    },
  });
  const { result, restarts, supplements } = await outcome;
  assert.deepEqual([result, restarts, supplements, aborts], ['round 2', 1, ['只看国内的', '一页以内'], [1]]);
  assert.ok(goals[1]?.startsWith('写周报\n') && goals[1].includes('只看国内的') && goals[1].includes('一页以内'));
  assert.deepEqual(interjectGeneration('g', '晚了'), { ok: false });
});

test('after three new starts words are only handed back', async () => {
  const modes: unknown[] = [];
  // Each round says its own number. Rounds 1 to 3 each cause a restart; in round 4 the count
  // carried over is 3, so "4" is handed back in `supplements` but doesn't reach the goal, and the
  // round's result stands.
  const { outcome } = generation({ during: (round) => void modes.push(interjectGeneration('g', `${round}`)) });
  const { result, goal, supplements } = await outcome;
  assert.deepEqual(
    modes.map((answer) => (answer as { mode: string }).mode),
    ['restart', 'restart', 'restart', 'append'],
  );
  assert.deepEqual(
    [result, supplements, goal.includes('- 3'), goal.includes('- 4')],
    ['round 4', [...'1234'], true, false],
  );
});

test('words that come before there is anything to abort abort the turn at once', async () => {
  let sent = 0;
  const { result } = await runGenerationWithInterject({
    ...{ generationId: 'g', goal: '写周报', onFailure: fail },
    run: async (goal, registerAbort) => {
      // No abort is registered yet, so the request is kept in the slot and carried out at the
      // `registerAbort` below. `sent` therefore counts the second round alone.
      if (sent === 0 && goal === '写周报') interjectGeneration('g', '只看国内的');
      let isAborted = false;
      registerAbort(() => {
        isAborted = true;
      });
      if (isAborted) throw makeGenerationRestartError();
      sent += 1;
      return goal;
    },
  });
  assert.equal(sent, 1);
  assert.ok(result?.includes('只看国内的'));
});

test('a round that was aborted begins nothing more, even if its first step gives no error', async () => {
  let isSecondAborted = false;
  const { result } = await runGenerationWithInterject({
    ...{ generationId: 'g', goal: '写周报', onFailure: fail },
    run: async (goal, registerAbort) => {
      if (goal !== '写周报') return goal;
      registerAbort(() => {});
      interjectGeneration('g', '只看国内的');
      // Null takes away the abort but not the request for one, so the next registration in this
      // round is aborted at once.
      registerAbort(null);
      registerAbort(() => {
        isSecondAborted = true;
      });
      return goal;
    },
  });
  assert.deepEqual([isSecondAborted, result?.includes('只看国内的')], [true, true]);
});

test('a result that was finished before the words were heard doesn’t count', async () => {
  const { result } = await runGenerationWithInterject({
    ...{ generationId: 'g', goal: '写周报', onFailure: fail },
    run: async (goal) => {
      // Nothing is registered here, so the round ends normally. Its result is still dropped,
      // because words were left in the slot.
      if (goal === '写周报') interjectGeneration('g', '只看国内的');
      return goal;
    },
  });
  assert.ok(result?.includes('只看国内的'));
});

test('whoever stops it gets nothing, whatever was said before, and also between two rounds', async () => {
  for (const options of [
    { during: () => [interjectGeneration('g', '只看国内的'), cancelGeneration('c')] },
    { during: () => void interjectGeneration('g', '只看国内的'), onRestart: () => void cancelGeneration('g') },
  ]) {
    const { result, cancelled } = await generation(options).outcome;
    assert.deepEqual([result, cancelled], [undefined, true]);
  }
});

test('a failure ends all when the caller says so', async () => {
  const broken = { run: () => Promise.reject(new Error('no connection')) };
  await assert.rejects(generation(broken).outcome, { message: 'no connection' });
  // An `onFailure` that doesn't throw ends the run with no result; as no words were said, there is
  // no new round.
  assert.equal((await generation({ ...broken, onFailure: () => {} }).outcome).result, undefined);
  // Blank words are trimmed away, and with none left the goal comes back without the heading.
  assert.equal(mergeGenerationIntent('写周报', [' ']), '写周报');
});
