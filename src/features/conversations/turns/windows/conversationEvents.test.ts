/*
 * Checks what the conversation events remember in their tracks and what they broadcast to windows.
 * Most tests collect the broadcast payloads first, then drive one instance of the class and
 * compare both sides. The clock is passed in where a test needs times that it controls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onRendererEvent } from '../../../../base/broadcast.ts';
import type { Loose } from '../../../../base/loose.ts';
import { ConversationEvents, MAX_TRACKS } from './conversationEvents.ts';

/**
 * Collects only what is broadcast after this call, so it has to come before the events that a test
 * wants to see.
 */
function listen() {
  const told: Loose[] = [];
  onRendererEvent((channel, payload) => {
    if (channel === 'conversation:runtime-event') told.push(payload as Loose);
  });
  return told;
}

test('a turn begins and ends once, and an engine turn leaves the user turn in place', () => {
  const told = listen();
  let clock = 100;
  const events = new ConversationEvents(() => clock++);
  const ends: unknown[] = [];
  // This listener stands first and throws, so the list of ends also proves that a failing listener
  // doesn't keep the next one from hearing.
  events.onTurnFinished(() => {
    throw new Error('a listener');
  });
  events.onTurnFinished((id, end) => ends.push([id, end.interrupted]));
  const user = events.beginConversationTurn('a');
  // An autonomous turn that begins while a user's turn runs is announced, but doesn't take its
  // place as the active one.
  const own = events.beginConversationTurn('a', { turnKind: 'goal_continue', autonomous: true, speakerName: 'Ann' });
  assert.equal(events.track('a').activeTurn?.turnId, user.turnId);
  own.finish(true);
  // The second call changes nothing: the list of ends holds one entry for this turn, with the
  // first value.
  own.finish(false);
  assert.equal(events.track('a').activeTurn?.turnId, user.turnId);
  user.finish(false);
  assert.equal(events.track('a').activeTurn, undefined);
  assert.equal(events.track('a').lastTurn?.turnId, user.turnId);
  assert.deepEqual(ends, [
    ['a', true],
    ['a', false],
  ]);
  assert.deepEqual(
    told.map(({ kind, turnKind, autonomous, speakerName }) => [kind, turnKind, autonomous, speakerName]),
    [
      ['turn-started', undefined, undefined, undefined],
      ['turn-started', 'goal_continue', true, 'Ann'],
      ['turn-finished', 'goal_continue', true, undefined],
      ['turn-finished', undefined, undefined, undefined],
    ],
  );
});

test('the idle conversation that was touched longest ago is forgotten first', () => {
  const events = new ConversationEvents();
  events.beginConversationTurn('busy');
  const usage = { usedTokens: 900, windowTokens: 1000 };
  for (const conversationId of ['old', 'touched']) {
    events.emitConversationRuntimeEvent({ kind: 'context-usage', conversationId, usage });
  }
  // Three tracks exist already, so counting from 3 fills the map to exactly MAX_TRACKS and nothing
  // is dropped yet.
  for (let count = 3; count < MAX_TRACKS; count++) events.track(`${count}`);
  events.emitConversationRuntimeEvent({
    kind: 'context-compacted',
    conversationId: 'touched',
    beforeTokens: 900,
    afterTokens: 100,
    droppedMessages: 5,
  });
  // One track too many: "busy" is the oldest but has a running turn, "touched" has just moved to
  // the end, so "old" goes.
  events.track('one more');
  assert.ok(events.track('busy').activeTurn);
  assert.equal(events.track('touched').context?.usedTokens, 100);
  // Asking for a forgotten conversation makes a new, empty track, hence no context.
  assert.equal(events.track('old').context, undefined);
});

test('a failure for an empty balance tells people what it means', () => {
  const told = listen();
  const events = new ConversationEvents();
  const failure = { kind: 'other', message: 'BILLING_INSUFFICIENT_BALANCE 0.00' };
  events.emitConversationRuntimeEvent({
    kind: 'turn-outcome',
    conversationId: 'a',
    completed: false,
    partial: false,
    failure,
  });
  const [{ failure: shown } = {}] = told;
  assert.match((shown as typeof failure).message, /^Orvel不足/);
  assert.deepEqual((shown as Loose).billing, { kind: 'balance' });
});

test('what a helper reports is bounded, and fields without a meaning are left out', () => {
  const told = listen();
  // One field for each rule: NaN becomes index 0, 600 characters are cut to 500, and the empty
  // tool name and the unknown status disappear.
  const progress = { taskIndex: Number.NaN, kind: 'thinking', preview: 'p'.repeat(600), toolName: '', status: 'odd' };
  new ConversationEvents().emitSubagent('a', 'progress', progress);
  assert.deepEqual(told, [
    {
      conversationId: 'a',
      kind: 'subagent',
      phase: 'progress',
      taskIndex: 0,
      progressKind: 'thinking',
      preview: 'p'.repeat(500),
    },
  ]);
});
