/*
 * Checks when a change of the goal also stops the turn that is running. `open` fakes a chat with
 * one turn begun by the employee and collects the calls to stop, while a small service answers
 * every goal request with no goal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { controlGoal, type GoalNeeds } from './goals.ts';
import { serviceSaying } from './testing/service.ts';

const runtime = await serviceSaying({ goal: null });

/** A chat, or a group, in which the employee has begun such a turn by itself. */
function open(turnKind: string, kind = 'single') {
  const stopped: unknown[] = [];
  const needs = {
    conversations: { get: async (id: string) => ({ id, kind, members: ['writer'], sessionRef: id }) },
    events: { emitConversationRuntimeEvent() {}, track: () => ({}) },
    orchestrator: { stop: async (...asked: unknown[]) => void stopped.push(asked) },
    turns: { autonomous: new Map([['a', { turnKind }]]) },
    runtime,
    log,
  };
  // Only the members that controlGoal touches are there, hence the cast.
  return { needs: needs as unknown as GoalNeeds, stopped };
}

for (const [action, turnKind, isStopped] of [
  ['pause', 'goal_continue', true],
  ['clear', 'goal_continue', true],
  ['resume', 'goal_continue', false],
  ['pause', 'background', false],
] as const) {
  test(`to ${action} a goal ${isStopped ? 'stops' : 'lets go on'} a turn of the kind ${turnKind}`, async () => {
    const { needs, stopped } = open(turnKind);
    await controlGoal(needs, { conversationId: 'a', action });
    // The list also shows that the workflow run is to be kept, and that nothing was stopped twice.
    assert.deepEqual(stopped, isStopped ? [['a', { keepWorkflowRun: true }]] : []);
  });
}

test('a group has no goal', async () => {
  // The kind is checked before the agent is asked, so the turn kind doesn't matter here.
  const { needs } = open('', 'task');
  await assert.rejects(controlGoal(needs, { conversationId: 'a', action: 'pause' }), { code: 'GOAL_UNSUPPORTED_KIND' });
});
