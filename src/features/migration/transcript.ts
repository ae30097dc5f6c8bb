// A session of another assistant as the lines of a chat with the general assistant.

import { t } from '../../base/texts/translate.ts';
import { GENERAL_ASSISTANT, previewOf } from '../conversations/conversation.ts';
import { makeUtteranceId, type Utterance } from '../conversations/transcripts/utterance.ts';
import type { ForeignSession } from './otherTools/session.ts';

/**
 * Line breaks and runs of blanks shrink to one space first, so "a\n\n b" reaches previewOf as "a
 * b".
 */
export const preview = (words: string): string => previewOf(words.replace(/\s+/g, ' ').trim());

/**
 * Null takes the fallback, and so does 0, since it is falsy.
 */
export const iso = (ms: number | null, fallback: string): string => (ms ? new Date(ms).toISOString() : fallback);

/** The first line says where the others come from. Times never go backwards. */
export function sessionToUtterances(
  { messages, startedAt, truncated }: ForeignSession,
  now: () => number = Date.now,
): readonly Utterance[] {
  // A session without messages or a start begins at the present moment.
  let clock = startedAt ?? messages.find(({ at }) => at !== null)?.at ?? now();
  const origin: Utterance = {
    id: makeUtteranceId(0),
    speakerId: 'system',
    speakerName: t('系统'),
    content: truncated
      ? t('这段对话是从本机其它 AI 助手同步过来的文字记录，只带了发言，没有带工具调用和附件；原记录太长，中间有省略。')
      : t('这段对话是从本机其它 AI 助手同步过来的文字记录，只带了发言，没有带工具调用和附件。'),
    timestamp: clock,
    kind: 'system',
  };
  const said = messages.map(({ at, role, text: content }, index): Utterance => {
    // A message without a time, or with one before the last, comes a millisecond after the last: a
    // start of 100 and times 100, null, 90, 200 give 100, 101, 102, 200. This relies on map going
    // in order.
    clock = at !== null && at >= clock ? at : clock + 1;
    const speaker =
      role === 'user'
        ? ({ speakerId: 'user', speakerName: t('我'), kind: 'trigger' } as const)
        : ({ speakerId: GENERAL_ASSISTANT, speakerName: t('通用助手'), kind: 'node' } as const);
    // Counts from 1 because the origin line holds 0.
    return { id: makeUtteranceId(index + 1), ...speaker, content, timestamp: clock };
  });
  return [origin, ...said];
}
