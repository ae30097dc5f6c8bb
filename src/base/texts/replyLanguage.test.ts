/*
 * Checks the wording of the reply language directive and how it is joined to a prompt.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appendAgentResponseLanguageDirective, buildAgentResponseLanguageDirective } from './replyLanguage.ts';

test('the directive names the language to write and the one not to fall into', () => {
  const chinese = buildAgentResponseLanguageDirective('zh-CN').split('\n');
  assert.equal(chinese.length, 10);
  // The third line holds the rule. Chinese is warned against falling into English, Vietnamese
  // against falling into Chinese.
  assert.match(chinese[2] ?? '', /^Always reply in Simplified Chinese .* writes in English or/);
  assert.match(buildAgentResponseLanguageDirective('vi'), /Vietnamese .* writes in Chinese or/);
});

test('a prompt keeps its text, and gets the directive only for a known language', () => {
  const directive = buildAgentResponseLanguageDirective('ar');
  assert.equal(appendAgentResponseLanguageDirective('Be brief.', 'ar'), `Be brief.\n\n${directive}`);
  // Without a prompt the directive stands alone, with no blank line before it.
  assert.equal(appendAgentResponseLanguageDirective(undefined, 'ar'), directive);
  // No directive exists for "fr", so the prompt comes back unchanged.
  assert.equal(appendAgentResponseLanguageDirective('Be brief.', 'fr'), 'Be brief.');
});
