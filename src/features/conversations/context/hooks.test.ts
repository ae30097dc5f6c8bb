/*
 * Checks when the commands of a conversation are asked and what becomes of their answers. Plain
 * functions play the part of the commands: a test overrides the moment it is about, and the others
 * answer nothing. The hooks remember which conversations have started and which are continuing, so
 * the calls within a test build on each other and their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { ConversationHooks, type ConversationHooksAdapter } from './hooks.ts';

const conversationId = 'conv-1';

function hooksWith(adapter: Partial<ConversationHooksAdapter>): ConversationHooks {
  const hooks = new ConversationHooks(silentLog);
  const nothing = async () => undefined;
  hooks.install({ start: nothing, promptSubmit: nothing, turnEnd: nothing, notify: nothing, ...adapter });
  return hooks;
}

const fails = async () => {
  throw new Error('command not found');
};

test('the start commands run once, for turns that start together too, and again after they blocked', async () => {
  // One answer for each run: the first blocks, the second lets the turn through with more text
  // than is kept.
  const answers = [{ blocked: true, reason: 'closed' }, { additionalContext: 'x'.repeat(20_000) }];
  let runs = 0;
  const hooks = hooksWith({ start: async () => answers[runs++] });
  // The second call comes while the first is still under way and gets the same promise, so both
  // are blocked by a single run.
  const together = await Promise.all([
    hooks.ensureSessionStarted({ conversationId }),
    hooks.ensureSessionStarted({ conversationId }),
  ]);
  assert.deepEqual(together, [
    { blocked: true, reason: 'closed' },
    { blocked: true, reason: 'closed' },
  ]);
  assert.equal(hooks.sessionStartContext(conversationId), '');
  // The first round runs the commands again, as a blocked start isn't remembered. The second finds
  // the conversation started, so the count stays at 2.
  for (let turn = 0; turn < 2; turn++)
    assert.equal((await hooks.ensureSessionStarted({ conversationId })).blocked, false);
  assert.equal(runs, 2);
  assert.equal(hooks.sessionStartContext(conversationId).length, 12_000);
});

test('start commands that are switched on later run at the next turn', async () => {
  let answer: { additionalContext: string } | undefined;
  const hooks = hooksWith({ start: async () => answer });
  // An answer of undefined doesn't mark the conversation as started, so the next call asks again.
  await hooks.ensureSessionStarted({ conversationId });
  answer = { additionalContext: 'now' };
  await hooks.ensureSessionStarted({ conversationId });
  assert.equal(hooks.sessionStartContext(conversationId), 'now');
});

test('a message goes through unless a command says no', async () => {
  const turn = { conversationId, prompt: 'x'.repeat(40_000) };
  const free = { blocked: false, reason: '', additionalContext: '' };
  assert.deepEqual(await new ConversationHooks(silentLog).runPromptSubmitHook(turn), free);
  assert.deepEqual(await hooksWith({ promptSubmit: fails }).runPromptSubmitHook(turn), free);
  const strict = hooksWith({
    // The reason carries the length that the command saw: 32,000 of the 40,000 characters.
    promptSubmit: async ({ prompt }) => ({ blocked: true, reason: `${prompt.length}`, additionalContext: 'dropped' }),
  });
  assert.deepEqual(await strict.runPromptSubmitHook(turn), { blocked: true, reason: '32000', additionalContext: '' });
});

test('a turn’s end may ask for one more turn, never for a chain of them', async () => {
  const told: boolean[] = [];
  const hooks = hooksWith({
    turnEnd: async ({ stopHookActive }) => {
      told.push(stopHookActive);
      return { continueWith: ' go on ' };
    },
  });
  const end = (completed = true) => hooks.runTurnEndHook({ conversationId, completed, lastReply: 'done' });
  // The command is asked here too, but a turn that wasn't completed gets no continuation and
  // leaves no mark.
  assert.equal(await end(false), undefined);
  assert.equal(await end(), 'go on');
  // This ends the turn that `go on` asked for, so the request is dropped. The mark is used up by
  // it, and the next end may ask again.
  assert.equal(await end(), undefined);
  assert.equal(await end(), 'go on');
  // Without this, the mark from the call before would still stand: the next end would be told true
  // and give undefined.
  hooks.cancelTurnEndContinuation(conversationId);
  assert.equal(await end(), 'go on');
  assert.deepEqual(told, [false, false, true, false, false]);
});
