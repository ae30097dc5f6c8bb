/*
 * Drives EngineTurns with short frame sequences and compares what it emits and which states it
 * sets, each flattened into one string, so order counts as well as content. Each row starts turn
 * a, then sends its own frames through begin, or through tellerOf and take. hasUserTurn is fixed
 * for a row, and where it is true the expected state string is empty, because the session's state
 * then follows the user's turn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BoundedMap } from '../../base/boundedMap.ts';
import { EngineTurns } from './engineTurn.ts';

const begin = (turn_id: string) => ({ type: 'begin', turn_id });
const says = (turn_id: string | undefined, text: string) => ({ type: 'token', turn_id, text });
const completes = { type: 'complete', turn_id: 'a', completed: true };
const fails = { type: 'error', turn_id: 'a', message: 'x', recoverable: false };
const asks = { type: 'permissionRequest', turn_id: 'a', request_id: 'r' };

// In "makes way for the next", the token without an id goes to turn a because no user turn exists;
// begin('b') then ends a with the reply "Go", which puts idle between the two thinking states.
for (const [what, frames, told, states, hasUserTurn = false] of [
  [
    'is told with what was streamed',
    [says('a', 'Go'), completes],
    'turnStarted:a token:a complete:a:Go',
    'thinking idle',
  ],
  [
    'makes way for the next',
    [says(undefined, 'Go'), begin('b')],
    'turnStarted:a token:a runtimeEvent:a complete:a:Go:superseded turnStarted:b',
    'thinking idle thinking',
  ],
  ['announced twice begins once', [begin('a')], 'turnStarted:a', 'thinking'],
  ['fails', [fails], 'turnStarted:a runtimeEvent:a complete:a::error', 'thinking idle error'],
  ['leaves the state to the user', [asks, completes], 'turnStarted:a permissionRequest:a complete:a:', '', true],
  ['leaves unnamed frames to the user', [says(undefined, 'Go'), says('c', 'Go')], 'turnStarted:a', '', true],
] as const) {
  test(`a turn of the agent ${what}`, () => {
    const events: string[] = [];
    const followed: string[] = [];
    const turns = new EngineTurns({
      emit: (event, payload) => {
        assert.equal(payload.autonomous, true);
        const { finalMessage, outcome } = payload as { finalMessage?: string; outcome?: { exitReason?: string } };
        // Only undefined is dropped, so an empty reply still leaves its place: a failure before
        // the first token reads "complete:a::error".
        const end = [finalMessage, outcome?.exitReason].filter((part) => part !== undefined);
        events.push([event, payload.turnId, ...end].join(':'));
      },
      hasUserTurn: () => hasUserTurn,
      setState: (state) => followed.push(state),
      hold: () => () => {},
      endedTurns: new BoundedMap(20),
      onEnd: () => {},
    });
    for (const frame of [begin('a'), ...frames]) {
      // take doesn't check whose frame it gets. Without asking tellerOf first, the token of turn c
      // would be added to a's reply.
      if (frame.type === 'begin') turns.begin(frame.turn_id ?? '', 'goal_continue');
      else if (turns.tellerOf(frame)) turns.take(frame);
    }
    assert.equal(events.join(' '), told);
    assert.equal(followed.join(' '), states);
  });
}
