/*
 * Checks what a reset leaves in the settings object and whom it tells. The first two tests change
 * a fresh object in place and compare it afterwards, once with the built-in defaults and once with
 * a baseline. The last drives the listeners through a real scope, then once more by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AccountResets, resetAccountAppConfigToBaseline } from './accountReset.ts';
import { AccountScope } from './accountScope.ts';
import type { AppConfig } from './appConfig.ts';
import { emptyDevice } from './testing/homes.ts';

const used = (): AppConfig => ({
  auth: { api: { baseUrl: 'https://main.example' } },
  brain: {
    profiles: { default: { model: 'a', apiKey: 'sk-1' }, other: { model: 'b', apiKey: 'sk-2' }, bare: { model: 'c' } },
    roleOverrides: { writer: 'other' },
    routing: {},
  },
  globalApiKey: 'sk-3',
  workerApiKeys: { deepseek: 'sk-4' },
  activeCustomLlm: 'custom:1',
  locale: 'ar',
});

test('without a baseline the models stay and every key goes', () => {
  const appConfig = used();
  resetAccountAppConfigToBaseline(appConfig);
  // `workerBaseUrls` appears although the input lacks it, because emptying assigns `{}`. `auth`
  // has no reset rule and stays.
  assert.deepEqual(appConfig, {
    auth: { api: { baseUrl: 'https://main.example' } },
    brain: {
      profiles: { default: { model: 'a', apiKey: '' }, other: { model: 'b', apiKey: '' }, bare: { model: 'c' } },
    },
    globalApiKey: '',
    workerApiKeys: {},
    workerBaseUrls: {},
    workerModels: {},
    customLlmChannels: {},
  });
});

test('what the baseline holds comes back as a copy', () => {
  const appConfig = used();
  const baseline = { activeCustomLlm: { mode: 'custom:2' } };
  resetAccountAppConfigToBaseline(appConfig, baseline);
  baseline.activeCustomLlm.mode = 'custom:1';
  assert.deepEqual(appConfig.activeCustomLlm, { mode: 'custom:2' });
});

test('an account switch tells every listener once, in order, also after one that fails', () => {
  const scope = new AccountScope(emptyDevice());
  const resets = new AccountResets(scope);
  const told: string[] = [];
  const first = () => {
    told.push('first');
    throw new Error('fails');
  };
  resets.onAccountReset(first);
  resets.onAccountReset(() => told.push('second'));
  // The set holds `first` once, in its original place, so this `off` ends the sole registration
  // and the last round reaches `second` alone.
  const off = resets.onAccountReset(first);
  scope.setActiveAccountKey('0123456789abcdef');
  assert.deepEqual(told, ['first', 'second']);
  off();
  resets.notifyAccountReset();
  assert.deepEqual(told, ['first', 'second', 'second']);
});
