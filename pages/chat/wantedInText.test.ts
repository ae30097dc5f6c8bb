/*
 * Runs whole and unfinished marks through piecesOf and compares the pieces that people would see.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { piecesOf } from './wantedInText.ts';

test('a reply shows the connectors that it asks for, and none of the marks', () => {
  assert.deepEqual(piecesOf('I need it.\n\n[[mcp-card: tickets]]\n\nThen I go on.'), [
    { text: 'I need it.\n\n' },
    { connectorId: 'tickets' },
    { text: '\n\nThen I go on.' },
  ]);
  // Nothing is cut from the end here: no known mark name starts with "x".
  assert.deepEqual(piecesOf('See [[1]], a[[0]] and [[x'), [{ text: 'See [[1]], a[[0]] and [[x' }]);
  const written = 'Wait.\n[[connector-request: tickets]]';
  // Starting right after the brackets, the name is still empty, which counts as begun. The newline
  // before the mark goes with it.
  for (let length = written.indexOf('[[') + 2; length < written.length; length++) {
    assert.deepEqual(piecesOf(written.slice(0, length)), [{ text: 'Wait.' }]);
  }
  assert.deepEqual(piecesOf(written).at(-1), { connectorId: 'tickets' });
  assert.deepEqual(piecesOf('PDF.\n[[skill-request: docs/pdf]]'), [{ text: 'PDF.\n' }]);
});
