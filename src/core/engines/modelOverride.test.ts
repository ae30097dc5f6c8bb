/*
 * Resolves one base brain for a role and applies different model names to it, checking provider,
 * model and key together with the address. The names cover the base's own provider, a known one,
 * one from a second profile, a custom channel and an unknown one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppConfig } from '../accounts/appConfig.ts';
import { listPremiumProviders } from '../models/catalog/registry.ts';
import { resolveEffectiveBrain } from '../models/settings/brain.ts';
import { applyModelOverride } from './modelOverride.ts';

const appConfig: AppConfig = {
  brain: {
    profiles: {
      default: { provider: 'deepseek', model: 'deepseek-chat', baseUrl: 'https://api.deepseek.com/v1', apiKey: 'ds' },
      fast: { provider: 'lab', model: 'slow', baseUrl: 'https://lab.example/v1', apiKey: 'lab-key' },
    },
  },
  workerApiKeys: { openai: 'oa', 'custom:0badcafe': 'own-key' },
  workerBaseUrls: { 'custom:0badcafe': 'https://custom.example/v1' },
  customLlmChannels: { 'custom:0badcafe': { name: 'Office' } },
};
const source = { appConfig, modelRegistry: { listPremiumProviders } };
const base = resolveEffectiveBrain(appConfig, 'writer');

// Only the first slash separates, so "team/reasoner" stays whole, and a slash at the very start
// separates nothing. An unknown provider keeps the base's provider and key but still takes the
// model "knows".
for (const [named, provider, model, apiKey] of [
  ['', 'deepseek', 'deepseek-chat', 'ds'],
  [' reasoner ', 'deepseek', 'reasoner', 'ds'],
  ['deepseek/team/reasoner', 'deepseek', 'team/reasoner', 'ds'],
  ['/odd', 'deepseek', '/odd', 'ds'],
  ['openai/gpt-5', 'openai', 'gpt-5', 'oa'],
  ['lab/new', 'lab', 'new', 'lab-key'],
  ['custom:0badcafe/house', 'custom', 'house', 'own-key'],
  ['nobody/knows', 'deepseek', 'knows', 'ds'],
] as const) {
  test(`"${named}" means ${model} of ${provider}`, () => {
    const brain = applyModelOverride(source, base, named);
    assert.deepEqual([brain.provider, brain.model, brain.apiKey], [provider, model, apiKey]);
    // Each address contains its provider's name, so an address left over from another provider
    // would show up here.
    assert.equal(brain.baseUrl?.includes(provider), true);
  });
}
