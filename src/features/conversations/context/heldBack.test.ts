/*
 * Checks that a notice about a file is written once for each state of its text. Each step builds a
 * new transcript store and timeline that share only the scope, so what was told before has to be
 * found without anything the earlier ones held in memory.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { Conversation } from '../conversation.ts';
import { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { ConversationEvents } from '../turns/windows/conversationEvents.ts';
import { Timeline } from '../turns/windows/timeline.ts';
import { tellHeldBack } from './heldBack.ts';

test('people read once in each conversation why the AI didn’t get a text, and again when the text has changed', async () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'held-back-')));
  const conversations = { get: async (id?: string) => ({ id, sessionRef: id }) as Conversation };
  const start = () => {
    const transcripts = new TranscriptStore({ scope, log });
    const timeline = new Timeline({ conversations, transcripts, events: new ConversationEvents(), log });
    return { conversations, transcripts, timeline };
  };
  // The first finding has no reason of its own and falls back to invisible characters. The other
  // two share one reason, which the sentence names only once.
  const findings = ['invisible-unicode-200B', 'prompt_injection', 'disregard_rules'];
  const file = { path: '/shop/AGENTS.md', digest: 'a', findings };
  await tellHeldBack(start(), 'chat', [file]);
  // The digest `a` was told in the call before and is skipped; `b` is new and gets its own line,
  // worded differently as it has no findings.
  await tellHeldBack(start(), 'chat', [file, { ...file, digest: 'b', findings: [] }]);
  const lines = start().transcripts.getTranscript('chat');
  assert.deepEqual(
    lines.map(({ content }) => content),
    [
      '说明文件 /shop/AGENTS.md 没有提供给 AI，因为里面有看不见的字符、要 AI 不守规则的话。请先看看这个文件，然后删掉这些内容，或者让 AI 照样使用',
      '说明文件 /shop/AGENTS.md 没有提供给 AI：它还没有经过你的确认',
    ],
  );
});
