/*
 * Checks how a written model id is split into provider and model, and when its prefix has to stay.
 * A table covers resolveModelSelection with an explicit and a fallback provider; two tests cover
 * the stored form and the lookup form of an id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalModelId, normalizeModelId, resolveModelSelection } from './modelIds.ts';

// With an explicit provider just that provider's prefixes are split off, so siliconflow keeps
// "openai/gpt-4o" whole. A leading slash makes no prefix.
for (const [model, explicit, fallback, expected] of [
  ['deepseek/deepseek-chat', '', 'openai', ['deepseek', 'deepseek-chat']],
  ['openai/gpt-4o', 'siliconflow', '', ['siliconflow', 'openai/gpt-4o']],
  ['dashscope/qwen-max', 'QianWen', '', ['qianwen', 'qwen-max']],
  [' HunYuan / t1 ', '', '', ['yuanbao', 't1']],
  ['/odd', '', 'OpenAI', ['openai', '/odd']],
  ['Qwen/Qwen3-32B', '', 'siliconflow', ['siliconflow', 'Qwen/Qwen3-32B']],
  ['custom/m', 'custom', '', ['custom', 'm']],
  ['acme/m', 'acme', '', ['acme', 'm']],
  [undefined, undefined, undefined, ['', '']],
] as const) {
  test(`"${model}" with "${explicit}" means ${expected.join(' ')}`, () => {
    const { provider, model: id } = resolveModelSelection(model, explicit, fallback);
    assert.deepEqual([provider, id], expected);
  });
}

test('ids are kept without the name of their own provider only', () => {
  assert.equal(canonicalModelId(' nuvexta/quorvane-pro ', 'quorvane'), 'quorvane-pro');
  assert.equal(canonicalModelId('openai/gpt-4o', 'openrouter'), 'openai/gpt-4o');
  assert.equal(canonicalModelId(undefined, 'openai'), '');
});

test('a model is looked up without its provider and vendor', () => {
  // Two parts go in turn: first the provider's own name, then the vendor's.
  assert.equal(normalizeModelId('OpenRouter/Anthropic/Claude-Opus-4', 'openrouter'), 'claude-opus-4');
  assert.equal(normalizeModelId('acme/m', 'openai'), 'acme/m');
});
