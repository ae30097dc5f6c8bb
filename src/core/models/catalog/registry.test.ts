/*
 * Holds the registry's answers on thinking and context windows against the tables of models and
 * providers that the application itself uses. Two lists of cases become one test per row, so a
 * failing row names itself in its title, and the last test walks the whole offer. No state is
 * shared, so the order of the tests doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { capabilitiesOf, listPremiumProviders, reasoningDeclaration } from './registry.ts';

/**
 * The provider is found by the host of the address, so these must keep to the hosts in the
 * provider table.
 */
const qianwen = 'https://dashscope.aliyuncs.com/compatible-mode/v1';
const siliconflow = 'https://api.siliconflow.cn/v1';

for (const [model, address, format] of [
  ['qwen-plus', qianwen, 'enable_thinking'],
  ['glm-4.6', 'https://open.bigmodel.cn/api/paas/v4', 'thinking'],
  // These refuse the whole request when it says anything about thinking.
  ['qwen3-coder-plus', qianwen, undefined],
  ['qwen3-coder-plus-2025-09-23', qianwen, undefined],
  ['qwen/qwen3-coder-next', siliconflow, undefined],
  ['qwen-plus', 'https://somewhere.example/v1', undefined],
] as const) {
  test(`${model} at ${new URL(address).host} is told how to think by ${format ?? 'nothing'}`, () => {
    // An undefined format fits both a missing declaration and one without "compat", such as that
    // of a model that takes effort levels.
    assert.equal(reasoningDeclaration(model, address)?.compat?.thinking_format, format);
  });
}

for (const [model, provider, tokens, levels] of [
  ['gpt-6.2-sol', 'openai', 922_000, ['low', 'medium', 'high']],
  ['claude-sonnet-5-6', 'anthropic', 1_000_000, ['off', 'low', 'medium', 'high']],
  ['claude-sonnet-4-5', 'anthropic', 200_000, ['off', 'low', 'medium', 'high']],
  ['deepseek-flash', 'deepseek', 1_000_000, ['off', 'low', 'high']],
  ['kimi-k3.1-pro', 'moonshot', 1_000_000, ['high']],
] as const) {
  test(`${model} reads ${tokens} tokens and thinks as hard as it is told`, () => {
    const { contextWindow, reasoningLevels } = capabilitiesOf(model, provider);
    assert.deepEqual([contextWindow, reasoningLevels], [tokens, levels]);
  });
}

test('every offered model that thinks has its window', () => {
  const known = Object.entries(listPremiumProviders()).flatMap(([provider, { models }]) =>
    models.map(({ id }) => [id, capabilitiesOf(id, provider).source]),
  );
  // Of these two nothing is known yet.
  const unknown = known.filter(([, source]) => source === 'default').map(([id]) => id);
  // The order counts too: providers as in their table, then models as in their lists.
  assert.deepEqual(unknown, ['quorvane-free', 'quorvane-pro', 'hy4', 'hy4-flash']);
});
