/*
 * Gives tellOfLostKeys a fixed list of providers and collects the bodies of its notifications.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { tellOfLostKeys } from './lostKeys.ts';

// The pattern fails if Quorvane follows DeepSeek in the text; quorvane alone must bring no
// notification.
for (const [providers, told] of [
  [['deepseek', 'quorvane'], /DeepSeek(?!.*Quorvane)/],
  [['quorvane'], undefined],
] as const) {
  test(`people are told of lost keys of ${providers}: ${told !== undefined}`, async () => {
    const bodies: string[] = [];
    const notify = async ({ body = '' }) => void bodies.push(body);
    const info = { providers, fieldCount: providers.length };
    await tellOfLostKeys({ notify } as never, { getLegacyMacCredentialInfo: () => info });
    assert.equal(bodies.length, told ? 1 : 0);
    if (told) assert.match(bodies.join(), told);
  });
}
