// Where a copy of a conversation ends: before one of the user's turns, or at the end of the conversation.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Utterance } from '../transcripts/utterance.ts';

/** The number of turns to keep. `starts` are the positions at which the user's turns begin. */
export function forkPointOf(
  utterances: readonly Utterance[],
  starts: readonly number[],
  { utteranceId, beforeUserTurn }: Loose,
): number {
  if (text(utteranceId) !== '') {
    const turn = starts.findIndex((start) => utterances[start]?.id === utteranceId);
    if (turn >= 0) return turn;
    const message = t('分叉位置不是这条对话里某一轮的提问（可能已被删除），请刷新后重试');
    throw new CodedError('INVALID_FORK_POINT', message);
  }
  const turns = beforeUserTurn ?? starts.length;
  if (Number.isInteger(turns) && Number(turns) >= 0 && Number(turns) <= starts.length) return Number(turns);
  throw new CodedError('INVALID_FORK_POINT', t('分叉位置必须是 0 到 {max} 之间的整数', { max: starts.length }));
}
