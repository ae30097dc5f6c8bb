/*
 * Each row is a message followed by the pieces expected of it; code pieces carry a "code: "
 * prefix, so comparing plain strings checks both the text and its kind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saidPieces } from './saidPieces.ts';

for (const [said, ...pieces] of [
  ['Hello\nthere; you', 'Hello\nthere; you'],
  ['Why?\n```js\nlet a;\n```\nThanks', 'Why?', 'code: let a;', 'Thanks'],
  ['def f(x):\n    return x\n\nprint(f(1))\n', 'code: def f(x):\n    return x\n\nprint(f(1))\n'],
  ['- one\n- two\n  more', '- one\n- two\n  more'],
] as const) {
  test(`${JSON.stringify(said)} has ${pieces.length} pieces`, () => {
    assert.deepEqual(
      saidPieces(said).map(({ text, isCode }) => (isCode ? `code: ${text}` : text)),
      pieces,
    );
  });
}
