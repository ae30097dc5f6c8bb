/*
 * Checks what a window is sent when it asks for the running reply again, and when the text of an
 * attempt is replaced.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDesk } from '../testing/desk.ts';

test('a reloaded window gets the running reply again, piece by piece', async () => {
  const desk = await openDesk();
  const { id, pushes } = desk;
  const replayed = () =>
    desk.pushesOn('conversation:stream-token').map(({ delta, segment, replay }) => [delta, segment, replay]);
  pushes.resyncTurn(id);
  const { state } = desk.beginTurn();
  pushes.resyncTurn(id);
  assert.deepEqual(replayed(), []);
  // The first resync found no turn and pushed nothing; the second told who is typing, but had no
  // text to replay.
  assert.equal(desk.pushesOn('conversation:typing').length, 1);

  state.text = 'Let me see. Done.';
  state.recorder.onText('Let me see. ');
  state.recorder.onTool('t1');
  state.recorder.onText('Done.');
  pushes.resyncTurn(id);
  // The tool call takes block 1, so the texts stand in blocks 0 and 2. Only the first piece is
  // marked "start".
  assert.deepEqual(replayed(), [
    ['Let me see. ', 0, 'start'],
    ['Done.', 2, 'more'],
  ]);
  state.stopping.abort();
  pushes.resyncTurn(id);
  // After the stop another resync replays nothing, so the count stays at two.
  assert.equal(replayed().length, 2);
});

test('when an attempt counts no more the window drops its text, even if none is left', async () => {
  const desk = await openDesk();
  desk.beginTurn();
  desk.pushes.replaceTurnText(desk.id);
  const [token] = desk.pushesOn('conversation:stream-token');
  assert.deepEqual([token?.delta, token?.replay], ['', 'start']);
});
