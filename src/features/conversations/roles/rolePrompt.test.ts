import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stripLeakedInternals } from '../replies/leaks.ts';
import { antiDistillProductRule, groupDiscussionHardRule, promptWorkshopHardRule } from './directives.ts';
import { PM_ROLE_ID } from './projectManager.ts';
import { extractPromptDraft } from './promptDraft.ts';
import { wrapRoleForGroupDiscussion, wrapRoleForSingleChat } from './rolePrompt.ts';

const writer = { id: 'writer', name: '写手', systemPrompt: '\n你写材料。\n', tier: 'free' };

test('a chat and a group have their own rules behind the same prompt', () => {
  const chat = wrapRoleForSingleChat(writer, '/work/here', {}, '不画图');
  assert.match(chat.systemPrompt, /^你写材料。\n\n【当前场合】[\s\S]*不画图\n\n【回复形式】[\s\S]*\/work\/here/);
  assert.equal(chat.tier, 'free');
  assert.doesNotMatch(wrapRoleForSingleChat(writer).systemPrompt, /【工作文件夹】/);
  assert.match(wrapRoleForSingleChat(writer, '', { imPlatform: 'matrix' }).systemPrompt, /matrix.*一位联系人/);

  const group = wrapRoleForGroupDiscussion(writer).systemPrompt;
  assert.match(group, /^你写材料。[\s\S]*群聊讨论/);
  assert.doesNotMatch(group, /【回复形式】/);
  assert.match(
    wrapRoleForGroupDiscussion(writer, 'prompt', '写一首诗').systemPrompt,
    /反向蒸馏[\s\S]*工坊[\s\S]*写一首诗$/,
  );
});

test('the project manager is another one in a chat than in a group', () => {
  const manager = { id: PM_ROLE_ID, name: '小王', systemPrompt: '你主持讨论。' };
  assert.match(wrapRoleForSingleChat(manager).systemPrompt, /^你是小王，项目经理/);
  assert.match(wrapRoleForGroupDiscussion(manager).systemPrompt, /^你主持讨论。/);
});

for (const rule of [antiDistillProductRule, groupDiscussionHardRule, promptWorkshopHardRule]) {
  test(`a reply that repeats the ${rule.name} loses it`, () => {
    assert.equal(stripLeakedInternals(`好的。\n\n${rule()}\n\n先做调研。`), '好的。\n\n先做调研。');
  });
}

const LONG = '写一份关于秋天的短文，三百字。';
for (const [what, reply, draft, note] of [
  [
    'the last tagged block',
    `改了。\n\`\`\`prompt\n旧的\n\`\`\`\n\`\`\`提示词\n${LONG}\n\`\`\`\n请看。`,
    LONG,
    '改了。 请看。',
  ],
  ['the only block', `改了。\n\`\`\`\n${LONG}\n\`\`\``, LONG, '改了。'],
  ['none of two untagged blocks', `甲\n\`\`\`\n${LONG}\n\`\`\`\n\`\`\`\n${LONG}\n\`\`\`\n乙`, null, '甲 乙'],
  ['no block that is too short', '好\n```prompt\n太短了\n```', null, '好'],
  ['nothing from no text', undefined, null, ''],
] as const) {
  test(`takes ${what} as the draft`, () => {
    assert.deepEqual(extractPromptDraft(reply), { draft, note });
  });
}
