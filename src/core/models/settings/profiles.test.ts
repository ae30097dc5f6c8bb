/*
 * Sends the requests for profiles and role overrides through a test page and checks answers, error
 * codes and stored settings. Each test opens its own page with new settings, so that a refused
 * request can be compared with the unchanged original.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openModelPage } from './testing/modelPage.ts';

const settings = () => ({
  brain: {
    profiles: {
      default: { provider: 'openai', model: 'a', apiKey: 'sk-1', baseUrl: 'https://api.openai.com/v1' },
    },
  },
  customLlmChannels: { 'custom:12345678': { name: 'Ours' } },
});

// The numbers lie just outside what is allowed: temperature ends at 2, and tokens must be whole.
for (const [what, updates, code] of [
  ['no record', 'x', 'INVALID_PAYLOAD'],
  ['a blank model', { model: ' ' }, 'INVALID_PAYLOAD'],
  ['a number as a model', { model: 1 }, 'INVALID_PAYLOAD'],
  ['too much temperature', { temperature: 2.01 }, 'INVALID_PAYLOAD'],
  ['half a token', { maxTokens: 1.5 }, 'INVALID_PAYLOAD'],
  ['a blank substitute', { fallback: ['a', ''] }, 'INVALID_PAYLOAD'],
  ['the stored key at another server', { baseUrl: 'https://evil.example/v1' }, 'KEY_OF_ANOTHER_SERVER'],
] as const) {
  test(`a profile can't be changed to hold ${what}`, async () => {
    const { appConfig, ask, told } = openModelPage(settings());
    await assert.rejects(ask('BRAIN_PROFILE_UPDATE', { profileId: 'default', updates: updates as object }), { code });
    // A refusal must come before the save and before anything running is told.
    assert.deepEqual([appConfig.brain, told], [settings().brain, []]);
  });
}

test('a changed profile is answered without its key, and counts as chosen', async () => {
  const { appConfig, ask } = openModelPage(settings());
  // 2 is the highest temperature still accepted, and the blanks around the model are trimmed.
  const answer = await ask('BRAIN_PROFILE_UPDATE', { profileId: 'default', updates: { model: ' b ', temperature: 2 } });
  assert.partialDeepStrictEqual(answer, { model: 'b', temperature: 2, __hasApiKey: true, __hasApiSecret: false });
  assert.equal('apiKey' in answer, false);
  // The answer hides the key, but the stored profile must keep it, since the update didn't name
  // one.
  assert.partialDeepStrictEqual(appConfig.brain?.profiles?.default, { apiKey: 'sk-1', modelChosenByUser: true });
  await assert.rejects(ask('BRAIN_PROFILE_UPDATE', { profileId: 'x', updates: {} }), { code: 'PROFILE_UNKNOWN' });
});

test('an employee gets a model of its own, and everybody’s again', async () => {
  const { appConfig, ask } = openModelPage(settings());
  const choose = (profileId?: string) =>
    ask('ROLE_SET_BRAIN_OVERRIDE', { roleId: 'legal', ...(profileId && { profileId }) });
  // A custom channel's id serves as well as a profile's.
  assert.equal((await choose('custom:12345678')).profileId, 'custom:12345678');
  assert.deepEqual(appConfig.brain?.roleOverrides, { legal: 'custom:12345678' });
  await assert.rejects(choose('custom:00000000'), { code: 'PROFILE_UNKNOWN' });
  // Without a `profileId`, the role's entry is removed rather than stored empty.
  assert.equal((await choose()).profileId, null);
  assert.deepEqual(appConfig.brain?.roleOverrides, {});
});
