// How fast a long conversation and a long list open, and what one more message costs at their ends.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { searchConversations } from './commands/search.ts';
import type { Conversation } from './conversation.ts';
import { ConversationStore } from './conversationStore.ts';
import { TranscriptStore } from './transcripts/transcriptStore.ts';
import type { Utterance } from './transcripts/utterance.ts';
import { UnreadBadge } from './unreadBadge.ts';

const UTTERANCES = 20_000;
const CONVERSATIONS = 10_000;
const LINES_OF_A_CHAT = 20;
const ROUNDS = 9;
const MESSAGES = 200;
const time = '2026-01-05T08:00:00.000Z';
const question = '帮我看看上个季度的报表，营收和毛利有什么变化？';
const answer =
  '营收同比增长 12%，主要来自华东区的新客户；毛利率下降两个百分点，原因是运费上涨。建议先和物流供应商重新谈价。\n'.repeat(
    8,
  );

const utteranceAt = (position: number): Utterance => ({
  id: `u${position}`,
  timestamp: position,
  ...(position % 2 === 0
    ? { speakerId: 'user', speakerName: '我', kind: 'trigger', content: question }
    : { speakerId: 'general_assistant', speakerName: '通用助手', kind: 'node', content: answer }),
});

const conversationAt = (position: number): Conversation => ({
  id: `conv-${position}`,
  kind: 'single',
  members: ['general_assistant'],
  sessionRef: `conv-${position}`,
  title: `季度报表 ${position}`,
  status: 'cooling',
  unreadCount: 0,
  lastMessageAt: time,
  lastMessagePreview: question,
  createdAt: time,
});

export async function benchConversations() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'conversations-bench-')));
  const openTranscripts = () => new TranscriptStore({ scope, log: silentLog });
  const badge = new UnreadBadge(() => {});
  const openList = () => new ConversationStore({ scope, transcripts: openTranscripts(), badge, log: silentLog });
  try {
    const transcripts = openTranscripts();
    transcripts.seedTranscript(
      'long',
      Array.from({ length: UTTERANCES }, (_, position) => utteranceAt(position)),
    );
    transcripts.seedTranscript('short', [utteranceAt(0)]);
    const append = (id: string) => () => transcripts.appendUtterance(id, { ...utteranceAt(1), id: '' });

    const short = openList();
    await short.upsert(conversationAt(0));
    const addToShort = await median(MESSAGES, () => short.appendMessage('conv-0', question));
    const long = openList();
    await Promise.all(Array.from({ length: CONVERSATIONS }, (_, position) => long.upsert(conversationAt(position))));
    const addToLong = await median(MESSAGES, () => long.appendMessage('conv-0', question));
    await long.upsert(conversationAt(0));

    const inMicroseconds = (milliseconds: number) => milliseconds * 1000;
    const { firstHits, longestWait } = await search(transcripts, await long.list());
    return [
      {
        name: 'search over 10,000 chats for words that stand in one of the oldest',
        value: firstHits,
        unit: 'ms',
        atMost: 500,
      },
      {
        name: 'longest wait of others during that search',
        value: longestWait,
        unit: 'ms',
        atMost: 20,
      },
      {
        name: 'last page of a conversation with 20,000 utterances',
        value: await median(ROUNDS, () => openTranscripts().getPage('long', { limit: 50 })),
        unit: 'ms',
        atMost: 50,
      },
      {
        name: 'list of 10,000 conversations',
        value: await median(ROUNDS, () => openList().list()),
        unit: 'ms',
        atMost: 200,
      },
      {
        name: 'one more utterance after 20,000',
        value: inMicroseconds(await median(MESSAGES, append('long'))),
        baseline: inMicroseconds(await median(MESSAGES, append('short'))),
        unit: 'µs',
        atMost: 1.5,
      },
      {
        name: 'one more message among 10,000 conversations',
        value: inMicroseconds(addToLong),
        baseline: inMicroseconds(addToShort),
        unit: 'µs',
        atMost: 1.5,
      },
    ];
  } finally {
    rmSync(scope.deviceRoot(), { recursive: true, force: true });
  }
}

async function search(transcripts: TranscriptStore, chats: readonly Conversation[]) {
  for (const [position, { id }] of chats.entries()) {
    const lines = Array.from({ length: LINES_OF_A_CHAT }, (_, line) => utteranceAt(line));
    if (position === chats.length - 10) lines.push({ ...utteranceAt(0), id: 'sought', content: 'A zebra crossing' });
    transcripts.seedTranscript(id, lines);
  }
  const needs = { conversations: { list: async () => chats }, transcripts };
  const waits: number[] = [];
  const firstHits = await median(ROUNDS, async () => {
    let longest = 0;
    let heardAt = performance.now();
    const pulse = setInterval(() => {
      longest = Math.max(longest, performance.now() - heardAt);
      heardAt = performance.now();
    }, 1);
    await searchConversations(needs, { query: 'zebra crossing' });
    clearInterval(pulse);
    waits.push(longest);
  });
  return { firstHits, longestWait: middle(waits) };
}

/** Milliseconds. */
async function median(rounds: number, work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return middle(times);
}

const middle = (times: readonly number[]): number =>
  times.toSorted((one, other) => one - other)[Math.floor(times.length / 2)] ?? 0;
