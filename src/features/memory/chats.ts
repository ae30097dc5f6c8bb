// Which chats are remembered, and what of them is looked through. What is remembered is told in other chats, so nobody but the
// user may put something there: once an employee has read a page, a file or a tool's answer, its words may be another's.

import type { Utterance } from '../../bridge/requests/transcripts.ts';
import { withoutAttachments } from '../../bridge/vocabulary/attachments.ts';
import type { Conversation } from '../conversations/conversation.ts';
import { startsUserTurn } from '../conversations/transcripts/utterance.ts';
import { isAgentReply, withoutBlockedTurns, withoutTimelineEntries } from '../conversations/turns/message/replay.ts';
import type { ChatMessage } from './rules.ts';

const LAST_ROUNDS = 10;

/** Those that people have here, at this window, and that stay. */
export const isRemembered = ({ kind, ephemeral, origin }: Conversation): boolean =>
  kind === 'single' && !ephemeral && !origin;

export function lastRounds(utterances: readonly Utterance[]): readonly ChatMessage[] {
  const heard = withoutTimelineEntries(withoutBlockedTurns(utterances));
  const firstSource = heard.findIndex(bringsSource);
  const isOwnWord = (utterance: Utterance, at: number) =>
    utterance.speakerId === 'user' || (isAgentReply(utterance) && (firstSource < 0 || at < firstSource));
  const said = heard.filter(isOwnWord);
  const starts = said.flatMap((utterance, at) => (startsUserTurn(utterance) ? [at] : []));
  return said
    .slice(starts.at(-LAST_ROUNDS) ?? 0)
    .map(({ speakerId, content, timestamp: at }) => ({
      role: speakerId === 'user' ? 'user' : 'assistant',
      content: withoutPasswords(withoutAttachments(content).text).trim(),
      at,
    }))
    .filter(({ content }) => content !== '');
}

const bringsSource = ({ content, speakerId, toolCalls = [] }: Utterance): boolean =>
  toolCalls.length > 0 || (speakerId === 'user' && withoutAttachments(content).attachments.length > 0);

/** In plain words a password looks like any other word: the whole line goes, and the next one if that has the value. */
const PASSWORD_LINE = new RegExp(
  `^.*(?:${[
    ...['密码', '口令', '验证码', 'pass(?:word|code|phrase|wd)', String.raw`\bpin\b`],
    ...['mật khẩu', String.raw`kata\s?laluan`, 'كلمة (?:المرور|السر)'],
  ].join('|')})(?:.*?[:：]\\s*\\n)?.*$`,
  'gimu',
);

const withoutPasswords = (text: string): string => text.replace(PASSWORD_LINE, '');
