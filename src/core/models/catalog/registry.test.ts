import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reasoningDeclaration } from './registry.ts';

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
    assert.equal(reasoningDeclaration(model, address)?.compat?.thinking_format, format);
  });
}
