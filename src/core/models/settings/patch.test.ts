/*
 * Applies patches to settings in memory, with a save that does nothing or throws, and a registry
 * that records the broadcast or fails the test when called. The tests compare the settings
 * afterwards with a fresh copy and look at what the engines were sent. The last one builds the
 * broadcast patch alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { applyConfigPatch, type BrainConfigPatch, buildBrainConfigPatch } from './patch.ts';

/**
 * Each call builds a new object, because a patch changes the settings in place and the tests need
 * untouched values to compare with.
 */
const settings = (): AppConfig => ({
  brain: { profiles: { default: { provider: 'openai', api_key: 'old', temperature: 1 } }, roleOverrides: { a: 'b' } },
  workerApiKeys: { openai: ' sk-1 ', broken: 7, gone: '' },
});

test('a patch changes only what it names, and every engine hears of it', async () => {
  const appConfig = settings();
  const heard: BrainConfigPatch[] = [];
  const registry = {
    broadcastConfigPatch: async (patch: BrainConfigPatch) => {
      heard.push(patch);
      return [
        { engineId: 'a', applied: true },
        { engineId: 'b', applied: false, error: 'no' },
      ];
    },
  };
  const needs = { appConfig, registry, log: silentLog, writeUserConfigOverrides: () => {} };
  await applyConfigPatch(needs, { workerApiKeys: { deepseek: 'sk-2' } });
  // The stored ` sk-1 ` keeps its blanks and `broken` its number: keys are cleaned for the
  // broadcast, not in memory.
  assert.deepEqual(appConfig, { ...settings(), workerApiKeys: { ...settings().workerApiKeys, deepseek: 'sk-2' } });

  const patch = { brain: { profileId: 'work', model: 'm' }, globalModel: 'm' };
  const { summary } = await applyConfigPatch(needs, patch);
  // A profile that didn't exist starts with just the given fields; `profileId` picks the place and
  // isn't stored.
  assert.deepEqual(appConfig.brain?.profiles?.work, { model: 'm' });
  assert.deepEqual(appConfig.brain?.profiles?.default, settings().brain?.profiles?.default);
  assert.deepEqual(summary, { applied: 1, total: 2 });
  assert.equal(heard.length, 2);
});

test('a patch that cannot be saved leaves no trace and reaches no engine', async () => {
  const appConfig = settings();
  const needs = {
    appConfig,
    log: silentLog,
    registry: { broadcastConfigPatch: () => assert.fail('an engine was told') },
    // Memory has already changed when this throws, so the comparison below proves the way back,
    // including the removal of `globalApiKey` and `globalModel`, which weren't there before.
    writeUserConfigOverrides: () => {
      throw new Error('disk full');
    },
  };
  const patch = { brain: { apiKey: 'new' }, globalApiKey: 'g', globalModel: 'm' };
  await assert.rejects(applyConfigPatch(needs, patch), /disk full/);
  assert.deepEqual(appConfig, settings());
});

test('a cleared key stays cleared, also where an older version left one under another name', async () => {
  const appConfig = settings();
  const needs = { appConfig, log: silentLog, writeUserConfigOverrides: () => {} };
  await applyConfigPatch(needs, { brain: { apiKey: '' } });
  // An empty text is a value, not an absent one. Had `api_key` stayed, readers that fall back to
  // it would find `old` again.
  assert.deepEqual(appConfig.brain?.profiles?.default, { provider: 'openai', apiKey: '', temperature: 1 });
});

test('the patch of the present settings carries every key that is a text, cleared ones too', () => {
  const { brain, workerApiKeys, ...others } = buildBrainConfigPatch(settings());
  // `broken` holds 7 and is left out; `gone` goes along empty, so that engines learn of cleared
  // keys.
  assert.deepEqual(workerApiKeys, { openai: 'sk-1', gone: '' });
  assert.equal(brain?.apiKey, 'old');
  assert.equal('globalApiKey' in others, false);
});
