/*
 * Checks both directions of a prompt: agent frames are mapped to requests for the user, and an
 * answer is built into the frame that goes back. The cases centre on input that must be trimmed,
 * cut, emptied or refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildElicitationResponseFrame, mapClarifyRequest, mapElicitationRequest } from './questions.ts';

test('a question offers texts and labels, at most twenty of them', () => {
  // The empty text and the number yield no label and are filtered out before the cut to twenty, so
  // "Later" fills the remaining 18 places.
  const options = [' Yes ', { label: 'No' }, '', 5, ...Array(25).fill('Later')];
  const asked = mapClarifyRequest({ type: 'clarifyRequest', request_id: 'r', message: 'Go on?', options });
  assert.deepEqual(asked?.choices.slice(0, 3), ['Yes', 'No', 'Later']);
  assert.equal(asked?.choices.length, 20);
  assert.deepEqual([asked?.question, asked?.allowFreeText], ['Go on?', true]);
});

// Each row overrides the valid defaults in the test. A blank question is still a text, so the
// message doesn't step in for it.
for (const frame of [
  { question: ' ', message: 'Go on?' },
  { question: 'Go on?', request_id: '' },
]) {
  test(`${JSON.stringify(frame)} asks nothing`, () => {
    assert.equal(mapClarifyRequest({ type: 'clarifyRequest', request_id: 'r', ...frame }), undefined);
  });
}

test("a connector's form can't carry our own additions, and one too large is left out", () => {
  const formOf = (schema: unknown) =>
    mapElicitationRequest({ type: 'elicitationRequest', request_id: 'r', schema })?.schema;
  const name = { type: 'string' };
  assert.deepEqual(formOf({ properties: { name: { ...name, 'x-quorvane-widget': 'secret' } } }), {
    properties: { name },
  });
  // Only the form is emptied; the request itself is still mapped, or formOf would give undefined.
  assert.deepEqual(formOf({ description: 'x'.repeat(65_536) }), {});
});

test('the content of a form goes with an acceptance only', () => {
  const content = { name: 'Ada' };
  assert.deepEqual(buildElicitationResponseFrame('r', 'accept', content).content, content);
  // Looks for the key itself, since a comparison with undefined would also pass if the key were
  // sent without a value.
  assert.ok(!('content' in buildElicitationResponseFrame('r', 'decline', content)));
});
