/*
 * Checks an export in two steps: what buildConversationMarkdown writes at each level, and where
 * exportMarkdown takes the result. Both use one transcript, which has the awkward cases in it: a
 * secret, a password, line breaks and a code fence inside a tool's output. The saving tests share
 * a real temporary folder and a dialog that agrees to whatever path it is offered, and the
 * variants override single needs.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ExportLevel } from '../../../bridge/requests/conversations.ts';
import type { Conversation } from '../conversation.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { buildConversationMarkdown } from './conversationMarkdown.ts';
import { type ExportNeeds, exportMarkdown } from './exportMarkdown.ts';

/**
 * The content also serves as the id, so two lines with the same text would share one. What is in
 * "more" comes last and wins.
 */
const line = (
  speakerId: string,
  kind: Utterance['kind'],
  content: string,
  more: Partial<Utterance> = {},
): Utterance => {
  return { id: content, speakerId, speakerName: speakerId, content, kind, timestamp: 1, ...more };
};
/**
 * Put into the tool's input and into the reasoning, so its absence is checked in both places.
 */
const secret = 'sk-abcdefghijklmnopqrstuvwxyz0123456789';
/**
 * Each oddity has a check below: the line break \r\n must stay inside the quote, the output of
 * three backticks needs a fence of four, and the password sits in a list under a key that only
 * contains the word.
 */
const transcript = [
  line('user', 'trigger', 'Look it up'),
  line('system', 'system', 'One\r\nTwo'),
  line('writer', 'node', 'Done', {
    toolCalls: [
      {
        toolUseId: 't',
        toolName: 'terminal',
        status: 'success',
        toolInput: { key: secret, pin_password: ['4711'] },
        output: '```',
      },
    ],
    meta: {
      stopped: true,
      turnDiff: [{ path: 'a.txt', added: 2, removed: 0 }],
      reasoning: { text: `Hm, ${secret}`, startedAt: 1000, endedAt: 3000 },
    },
  }),
];

// For each level, what must be in the text and what must not. "chat" names the tool but not its
// input, "work" adds input and changed files, "thinking" adds the reasoning, whose 1000 to 3000 ms
// become two seconds. The line break in the title turns into a space, or the heading would end
// early.
for (const [level, holds, lacks] of [
  [
    'chat',
    ['# A B\n', '> One\n> Two', '- 工具 `terminal`（完成）', '（本条回复被中途停止）'],
    ['"key"', 'a.txt', 'Hm'],
  ],
  ['work', ['"key"', '  ````\n  ```\n  ````', '`a.txt` (+2 −0)'], [secret, '4711', 'Hm']],
  ['thinking', ['思考过程（2 秒）', 'Hm'], [secret]],
] as const satisfies readonly (readonly [ExportLevel, readonly string[], readonly string[]])[]) {
  test(`an export at the level "${level}" holds what it promises and no secrets`, () => {
    const markdown = buildConversationMarkdown({ title: 'A\nB' }, transcript, 0, level);
    for (const text of holds) assert.ok(markdown.includes(text), `${text} in\n${markdown}`);
    for (const text of lacks) assert.ok(!markdown.includes(text), `${text} in\n${markdown}`);
  });
}

const folder = mkdtempSync(join(tmpdir(), 'export-'));
/**
 * Only the id "chat" exists. There is no writeClipboard, which the last row of the table below
 * relies on.
 */
const needs = {
  conversations: { get: async (id) => (id === 'chat' ? ({ id, title: 'A/B' } as Conversation) : undefined) },
  transcripts: { readTranscript: async () => {}, getTranscript: () => transcript },
  resolveConversationWorkingDirectory: async () => folder,
  // Answers with the suggested path, like a user who just confirms. The path in the result thus
  // shows both the folder and the file name that were proposed.
  saveDialog: async ({ at = '' }) => [at],
} satisfies ExportNeeds;

test('a conversation is saved in its folder under its own name', async () => {
  const answer = await exportMarkdown(needs, { conversationId: 'chat' });
  // The slash of the title "A/B" would mean a folder, so it becomes an underscore.
  const path = join(folder, 'A_B.md');
  assert.deepEqual(answer, { ok: true, path });
  assert.match(readFileSync(path, 'utf8'), /Look it up/);
});

// "more" replaces needs, "request" adds to the payload. A closed dialog and a missing clipboard
// are answers with ok: false, not errors.
for (const [what, more, request, answer] of [
  ['the dialog is closed', { saveDialog: async () => [] }, {}, { ok: false, canceled: true }],
  ['it is copied', { writeClipboard: async () => true }, { target: 'clipboard' }, { ok: true, copied: true }],
  ['nothing can be copied', {}, { target: 'clipboard' }, { ok: false, message: '当前环境不支持复制' }],
] as const) {
  test(`an export says so when ${what}`, async () => {
    assert.deepEqual(await exportMarkdown({ ...needs, ...more }, { conversationId: 'chat', ...request }), answer);
  });
}

test('an unknown level is refused, also for a conversation that is gone', async () => {
  // Level and conversation are both wrong here, and the message is that of the level, so this is
  // checked first. The second call leaves the level out, gets the default and fails at the
  // conversation.
  await assert.rejects(exportMarkdown(needs, { conversationId: 'gone', level: 'all' }), {
    message: '不支持的导出档位',
  });
  await assert.rejects(exportMarkdown(needs, { conversationId: 'gone' }), { code: 'CONVERSATION_NOT_FOUND' });
});
