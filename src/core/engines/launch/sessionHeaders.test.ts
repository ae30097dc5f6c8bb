/*
 * Hands the built arguments and environment to the agent's own option reader and checks that the
 * headers and model settings arrive there. A table then lists inputs that must give no arguments
 * at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readChatOptions } from '../../../../agent/chat/options.ts';
import { sessionHeaderArgs } from './sessionHeaders.ts';

const address = 'https://relay.example/v1';

test('the agent gets the headers, the command line shows none of their values', () => {
  // Only the first header survives: the others have a blank name, an empty value or a value that
  // isn't text.
  const headers = { 'X-Team-Key': 'secret "1"', ' ': 'nameless', 'X-Empty': '', 'X-Number': 5 };
  const declaration = { reasoning_efforts: ['low', ' ', 'high', 3], compat: { thinking_format: 'thinking' }, other: 1 };
  const { args, env } = sessionHeaderArgs(` ${address} `, headers, { model: ' m-1 ', declaration });
  assert.doesNotMatch(args.join(' '), /secret/);
  assert.deepEqual(readChatOptions(args, env).model.customProviders, [
    {
      name: 'quorvane-session-headers',
      base_url: address,
      extra_headers: { 'X-Team-Key': 'secret "1"' },
      models: { 'm-1': { reasoning_efforts: ['low', 'high'], compat: { thinking_format: 'thinking' } } },
    },
  ]);
});

// A header with an empty value and an empty list of efforts count as nothing, so the address alone
// isn't worth an argument.
for (const [what, given] of [
  ['no address', ['', { A: 'a' }]],
  ['nothing to say', [address, { A: '' }, { model: 'm', declaration: { reasoning_efforts: [] } }]],
  ['efforts of no model', [address, {}, { model: ' ', declaration: { reasoning_efforts: ['low'] } }]],
] as const) {
  test(`${what}: no arguments`, () => {
    assert.deepEqual(sessionHeaderArgs(...(given as unknown as Parameters<typeof sessionHeaderArgs>)).args, []);
  });
}
