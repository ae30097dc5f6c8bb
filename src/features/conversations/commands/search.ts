// Finds a text in the titles and messages of all conversations, the newest first. It lets others run in between and gives up
// reading messages after a while; the answer says when it isn't complete.

import { setImmediate as letOthersRun } from 'node:timers/promises';
import { CodedError } from '../../../base/codedError.ts';
import { literally } from '../../../base/literally.ts';
import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SearchAnswer, SearchHit } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type Conversation, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptPage } from '../transcripts/pages.ts';
import { StoredWords } from '../transcripts/storedWords.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { isTimelineUtterance } from '../turns/message/replay.ts';

/**
 * Counted in UTF-16 units, on each side of the match.
 */
const SNIPPET_CONTEXT = 40;
const DEFAULT_HITS = 50;
const MAX_HITS = 200;
/** Whoever pastes a whole text finds where it begins. */
const MAX_QUERY = 300;
/**
 * Keeps one talkative chat from filling the whole answer.
 */
const MAX_HITS_PER_CHAT = 5;
/**
 * When a chat has older messages than these, the answer counts as truncated.
 */
const NEWEST_SEARCHED = 500;
const TIME_BUDGET_MS = 2000;
const QUICK_MS = 150;
/** So long others may have to wait. */
const LONGEST_STEP_MS = 5;

export interface SearchNeeds {
  readonly conversations: Pick<ConversationStore, 'list'>;
  readonly transcripts: Pick<TranscriptStore, 'getPage' | 'mayHold'>;
  readonly now?: () => number;
}

/**
 * Titles and messages are gathered apart in one pass over the conversations, then joined with the
 * titles first.
 */
export async function searchConversations(
  needs: SearchNeeds,
  { query, limit, includeArchived, quick }: Sent<'CONVERSATION_SEARCH'>,
): Promise<SearchAnswer> {
  if (typeof query !== 'string') throw new CodedError('INVALID_PAYLOAD', t('搜索内容必须是文字'));
  const sought = query.trim();
  // The cut must not split a surrogate pair: under the u flag half a pair wouldn't match the whole
  // character in a text.
  const words = sought.slice(0, wholeCharacter(sought, MAX_QUERY)).split(/\s+/).filter(Boolean);
  if (words.length === 0) return { hits: [], truncated: false };
  // Any run of white space may stand between two words, line breaks included. Without the g flag
  // the expression keeps no position, so the same one can be used on text after text.
  const wanted = new RegExp(words.map(literally).join('\\s+'), 'iu');
  // 0 becomes 1, 2.7 becomes 2 and 1000 becomes 200. Whatever isn't a finite number, a numeric
  // string included, gives the default.
  const most = Number.isFinite(limit) ? Math.min(Math.max(Math.floor(Number(limit)), 1), MAX_HITS) : DEFAULT_HITS;
  const { now = () => performance.now() } = needs;
  const deadline = now() + (quick ? QUICK_MS : TIME_BUDGET_MS);
  const stored = new StoredWords(words);
  let stepEnd = now() + LONGEST_STEP_MS;

  const titles: SearchHit[] = [];
  const messages: SearchHit[] = [];
  let truncated = false;
  for (const conversation of await needs.conversations.list()) {
    if (conversation.status === 'archived' && includeArchived !== true) continue;
    // Stands before the deadline check, so titles are still compared when the time for messages is
    // over.
    const title = found(conversation, 'title', conversation.title, wanted);
    if (title) titles.push(title);
    if (now() > deadline) {
      truncated = true;
      continue;
    }
    if (now() > stepEnd) {
      await letOthersRun();
      // Set anew after the wait, so the time others took doesn't count as part of the next step.
      stepEnd = now() + LONGEST_STEP_MS;
    }
    // Spares reading a page for a chat that can't hold the words; such a chat doesn't make the
    // answer incomplete.
    if (!needs.transcripts.mayHold(transcriptRefOf(conversation), stored)) continue;
    const { hits, isAll } = messagesIn(conversation, needs, wanted);
    messages.push(...hits);
    truncated ||= !isAll;
    // Titles go first, so the search doesn't stop at the limit but at twice as many hits, which
    // lets later titles still push messages out. With a limit of 50 it ends at 100.
    if (titles.length + messages.length < most * 2) continue;
    truncated = true;
    break;
  }
  const hits = [...titles, ...messages];
  return { hits: hits.slice(0, most), truncated: truncated || hits.length > most };
}

/** The newest first. */
function messagesIn(conversation: Conversation, { transcripts }: SearchNeeds, wanted: RegExp) {
  // A request with a limit is always answered with a page.
  const page = transcripts.getPage(transcriptRefOf(conversation), { limit: NEWEST_SEARCHED }) as TranscriptPage;
  // The iterator is lazy: after the fifth hit no older message is looked at.
  const hits = page.utterances
    .toReversed()
    .values()
    .filter((utterance) => !isTimelineUtterance(utterance))
    .map(({ id, speakerName, timestamp, content }) => {
      const hit = found(conversation, 'message', content, wanted);
      return hit && { ...hit, ...present({ utteranceId: id, speakerName, at: timestamp }) };
    })
    .filter((hit) => hit !== undefined)
    .take(MAX_HITS_PER_CHAT);
  return { hits: [...hits], isAll: !page.hasMore };
}

function found(
  { id, title, status }: Conversation,
  field: SearchHit['field'],
  text: string,
  wanted: RegExp,
): SearchHit | undefined {
  const match = wanted.exec(text);
  if (!match) return undefined;
  const snippet = buildSnippet(text, match.index, match[0].length);
  return { conversationId: id, title, archived: status === 'archived', field, ...snippet };
}

/** What stands around a match, on one line. */
export function buildSnippet(
  text: string,
  index: number,
  length: number,
  context = SNIPPET_CONTEXT,
): Pick<SearchHit, 'match' | 'snippet'> {
  // At index 100 with a match of 6 and a context of 40, the text is cut from 60 to 146.
  const start = wholeCharacter(text, Math.max(0, index - context));
  const end = wholeCharacter(text, Math.min(text.length, index + length + context));
  const before = start > 0 ? '…' : '';
  // One character is replaced by one space, so the length stays the same and the match position
  // holds.
  const body = text.slice(start, end).replace(/[\r\n\t]/g, ' ');
  // The place moves by the part cut off and by the ellipsis: 1 + 100 - 60 = 41, so the match is
  // [41, 47].
  const from = before.length + index - start;
  return { snippet: `${before}${body}${end < text.length ? '…' : ''}`, match: [from, from + length] };
}

/** The same place, or the one before it when it lies inside a character. */
const wholeCharacter = (text: string, at: number): number =>
  /^[\uDC00-\uDFFF]/.test(text.slice(at, at + 1)) ? at - 1 : at;
