/*
 * Runs the search over a few chats held in memory and checks what it finds, in which order, and
 * when it calls its answer incomplete. A helper turns short chat descriptions into the stores the
 * search needs. Tests about time pass a clock that jumps ahead at each call, so the number of
 * clock calls in the search decides their result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Conversation } from '../conversation.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { buildSnippet, searchConversations } from './search.ts';

type Chat = Pick<Conversation, 'id' | 'title'> & { readonly archived?: true; readonly lines?: readonly string[] };

/** Searches these chats. */
function searchIn(chats: readonly Chat[], request: Parameters<typeof searchConversations>[1], now?: () => number) {
  const conversations = chats.map(({ id, title, archived }) => ({ id, title, status: archived && 'archived' }));
  // Ids are the chat's id and the line's place, so the first line of chat a is a0.
  const getPage = (ref: string) => ({
    utterances: (chats.find(({ id }) => id === ref)?.lines ?? []).map((content, at) => ({
      id: `${ref}${at}`,
      content,
    })),
    hasMore: false,
  });
  // Because mayHold agrees to everything, the pages alone decide what is found.
  const needs = {
    conversations: { list: async () => conversations as Conversation[] },
    transcripts: { getPage: (ref: string) => getPage(ref) as unknown as readonly Utterance[], mayHold: () => true },
    ...(now && { now }),
  };
  return searchConversations(needs, request);
}

const chats = [
  { id: 'a', title: 'Trip', lines: ['The  annual\nReport is late', 'thanks'] },
  { id: 'b', title: 'Annual report' },
  { id: 'c', title: 'Old annual report', archived: true },
] as const;

test('titles come before messages, and the match is where the snippet says', async () => {
  // Chat a is listed first, yet b leads because its title matches. The message matches across a
  // line break and in other letter case; c is archived and left out.
  const { hits, truncated } = await searchIn(chats, { query: ' annual report ' });
  const found = hits.map(({ conversationId, field, snippet, match }) => [
    conversationId,
    field,
    snippet.slice(...match),
  ]);
  assert.deepEqual(found, [
    ['b', 'title', 'Annual report'],
    ['a', 'message', 'annual Report'],
  ]);
  assert.equal(hits[1]?.utteranceId, 'a0');
  assert.equal(truncated, false);
});

test('archived conversations are searched when somebody asks for them', async () => {
  const { hits } = await searchIn(chats, { query: 'annual', includeArchived: true });
  assert.ok(hits.some(({ archived }) => archived));
});

// A limit of 0 is raised to 1. The message in a and the title of b then make two hits, so one is
// cut off and the answer is truncated.
for (const [what, request, count, truncated] of [
  ['nothing', { query: ' \n' }, 0, false],
  ['signs that mean something in patterns', { query: '(.*' }, 0, false],
  ['more than was asked for', { query: 'annual', limit: 0 }, 1, true],
] as const) {
  test(`a search for ${what} gives ${count} places`, async () => {
    const answer = await searchIn(chats, request);
    assert.deepEqual([answer.hits.length, answer.truncated], [count, truncated]);
  });
}

test('once its time is over a search looks at titles only', async () => {
  // The deadline is 3000 + 2000 = 5000, and the first check in the loop already reads 9000.
  let time = 0;
  const { hits, truncated } = await searchIn(chats, { query: 'annual' }, () => (time += 3000));
  assert.deepEqual([hits.map(({ field }) => field), truncated], [['title'], true]);
});

test('a whole text that somebody pastes is found by its beginning, at once', async () => {
  // Only the first 300 characters are sought. They end inside a word, which still matches as the
  // beginning of that word.
  const long = 'Dear Ann, the report 报表 '.repeat(40_000);
  const { hits } = await searchIn([{ id: 'a', title: '', lines: [long] }], { query: long });
  assert.equal(hits[0]?.match[0], 0);
});

test('a quick search leaves the older messages for later', async () => {
  const found = async (quick: boolean) => {
    // Quick: the deadline is 100 + 150 = 250 and the first check reads 300, so only the title of b
    // is found. Otherwise the deadline is 2100 and the message in a is read too.
    let time = 0;
    const { hits, truncated } = await searchIn(chats, { query: 'report', quick }, () => (time += 100));
    return [hits.length, truncated];
  };
  assert.deepEqual(
    [await found(true), await found(false)],
    [
      [1, true],
      [2, false],
    ],
  );
});

test('a snippet begins and ends with whole characters', () => {
  const text = `${'😀'.repeat(9)}x${'😀'.repeat(9)}`;
  // 18 - 3 = 15 and 19 + 3 = 22 both fall inside an emoji, so the cuts move back to 14 and 21.
  const { snippet, match } = buildSnippet(text, 18, 1, 3);
  assert.deepEqual([snippet, snippet.slice(...match)], ['…😀😀x😀…', 'x']);
});
