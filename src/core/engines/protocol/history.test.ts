/*
 * Feeds short histories through `normalizeTurnHistory` and compares the repaired list with the one
 * expected. The helpers build messages in the application's own form, while two constants hold the
 * `tool_calls` form. Each row also has to satisfy two sums that tie the returned counts to the
 * returned lists, so a row can't pass with the right messages and wrong numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { INTERRUPTED_TOOL_RESULT_TEXT } from '../../../../agent/contract.ts';
import { normalizeTurnHistory } from './history.ts';

const user = { role: 'user', content: 'Go on' };
const calls = (...ids: string[]) => ({ role: 'assistant', toolCalls: ids.map((id) => ({ id, name: `tool_${id}` })) });
const result = (toolCallId: string) => ({ role: 'tool', toolCallId, content: 'done' });
/**
 * Must match the added results field by field, `synthetic` included, since the strict comparison
 * also fails on an extra or absent key.
 */
const interrupted = (id: string) => ({
  role: 'tool',
  toolCallId: id,
  name: `tool_${id}`,
  content: INTERRUPTED_TOOL_RESULT_TEXT,
  synthetic: true,
});
const wireCall = { role: 'assistant', tool_calls: [{ id: 'a', function: { name: 'tool_a' } }] };
const wireResult = { role: 'tool', tool_call_id: 'a', content: 'done' };

for (const [what, messages, expected] of [
  ['a complete history stays as it is', [user, calls('a'), result('a'), user], [user, calls('a'), result('a'), user]],
  ['the form of the wire counts as well', [wireCall, wireResult], [wireCall, wireResult]],
  [
    'calls cut off at the end get results in their order',
    [calls('a', 'b')],
    [calls('a', 'b'), interrupted('a'), interrupted('b')],
  ],
  [
    'a result that comes after the next message is left out',
    [calls('a'), user, result('a')],
    [calls('a'), interrupted('a'), user],
  ],
  ['a second result for one call is left out', [calls('a'), result('a'), result('a')], [calls('a'), result('a')]],
  ['what is no message is left out', [null, 'x', { content: 'no role' }, user], [user]],
] as const) {
  test(what, () => {
    const { messages: repaired, synthesized, dropped, interruptedCallIds } = normalizeTurnHistory(messages);
    assert.deepEqual(repaired, expected);
    // For the late result: 3 messages, plus 1 added, minus 1 left out, gives 3.
    assert.equal(repaired.length, messages.length + synthesized - dropped);
    assert.equal(interruptedCallIds.length, synthesized);
  });
}
