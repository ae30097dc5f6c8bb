// What a member of a group gets to read before it speaks: what the others have said since its own last turn, what the project
// manager asks of it, and the user's message. That stands last, where a model heeds it most.

import { t } from '../../../../base/texts/translate.ts';
import type { ToolCallRecord, Utterance } from '../../transcripts/utterance.ts';
import { capUtteranceContent } from '../message/capUtterance.ts';
import { modelFacingContent, withoutTimelineEntries } from '../message/replay.ts';

const MAX_LINES = 60;
const MAX_LINE = 3000;

/** Without what only says that a turn has failed. */
export const heardLines = (transcript: readonly Utterance[]): readonly Utterance[] =>
  withoutTimelineEntries(transcript).filter(
    ({ content, kind, meta }) => kind !== 'system' && content.trim() !== '' && content !== meta?.failure?.message,
  );

export const toolCallsIn = (lines: readonly Utterance[]): readonly ToolCallRecord[] =>
  lines.flatMap(({ toolCalls = [] }) => toolCalls);

/** As the one with this id reads it. */
export const asDiscussion = (lines: readonly Utterance[], readerId = ''): string =>
  lines
    .slice(-MAX_LINES)
    .map((line) => `${speakerOf(line, readerId)}：${capUtteranceContent(modelFacingContent(line), MAX_LINE)}`)
    .join('\n\n');

/** As the one with this id calls them. */
export function speakerOf({ speakerId, speakerName }: Utterance, readerId = ''): string {
  if (speakerId === readerId) return t('你');
  return speakerId === 'user' ? t('用户') : speakerName;
}

export interface MemberRequest {
  readonly roleId: string;
  /** What it hasn't read yet. */
  readonly fresh: readonly Utterance[];
  readonly question: Utterance;
  readonly hint: string;
}

export function memberMessage({ roleId, fresh, question, hint }: MemberRequest): string {
  const others = heardLines(fresh).filter(({ id }) => id !== question.id);
  const isNew = fresh.some(({ id }) => id === question.id);
  return [
    others.length > 0 && `${t('【群里的讨论】')}\n${asDiscussion(others, roleId)}`,
    hint,
    isNew && `${t('用户当前新消息：')}\n${modelFacingContent(question)}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}
