import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_BRANDING, inProductWords, setBrandingProductName } from './engineWords.ts';

for (const [reply, shown] of [
  ['i am claude, made by Anthropic.', 'I am Quorvane AI assistant, powered by Quorvane.'],
  ['我是 Claude，由 Anthropic 开发', '我是 Quorvane AI 助手，由 Quorvane 平台提供'],
  ['I am Claude Sonnet, Anthropic', 'I am Claude Sonnet, Anthropic'],
  ['I am claude-3-opus', 'I am claude-3-opus'],
  ["I'm claude code", "I'm Quorvane 编码引擎"],
  ['It was Claude', 'It was Claude'],
  ['RuzuRida and RuzuRidas, open-claw and claws', 'Quorvane and RuzuRidas, Quorvane and claws'],
]) {
  test(`"${reply}" becomes "${shown}"`, () => assert.equal(inProductWords(reply ?? ''), shown));
}

test("a brand's name is taken as it is written", () => {
  setBrandingProductName('$& Co');
  assert.equal(inProductWords('ruzurida'), '$& Co');
  DEFAULT_BRANDING.companyName = 'Quorvane';
  assert.equal(DEFAULT_BRANDING.productName, 'Quorvane');
});
