// The line by which a turn stands in the transcript that was stopped, or cut off by the end of the application: what it
// had said and begun by then, or that nothing came.

import { t } from '../../../../base/texts/translate.ts';
import type { EngineSession } from '../../../../core/engines/session.ts';
import type { NewUtterance, UtteranceMeta } from '../../transcripts/utterance.ts';
import { type RunningTurn, turnFacts } from '../runningTurns.ts';
import { begunCalls } from './toolRecords.ts';

export type CutOffReason = 'stop' | 'quit' | 'agent-restart' | 'crash';

/** `unread`: the user's lines in the turn that the agent hasn't got. */
export const cutOffLine = (turn: RunningTurn, reason: CutOffReason, unread: readonly string[]): NewUtterance =>
  partialReply(turn, reason, unread) ?? {
    ...noReplyLine(turn.roleId, reason, {
      ...turnFacts(turn),
      // When a crash comes, it may just be on its way.
      ...(reason !== 'crash' && !hasMessage(turn.session) && { undelivered: true }),
      ...unreadFact(unread),
    }),
    id: turn.state.lineId,
  };

/** Nothing when the turn hasn't brought anything. */
export function partialReply(
  turn: RunningTurn,
  stopReason: CutOffReason,
  unread: readonly string[],
): NewUtterance | undefined {
  const { state, roleId, speakerName } = turn;
  const { recorder, autonomous, text, lineId } = state;
  const reply = recorder.keptText(text).trim();
  const toolCalls = begunCalls(state);
  if (reply === '' && toolCalls.length === 0) return undefined;
  const isAllDone = !toolCalls.some(({ interrupted }) => interrupted);
  const withoutWords = isAllDone
    ? t('（本回合被打断，以下是已完成的操作）')
    : t('（本回合被打断，以下操作可能没有全部完成）');
  return {
    id: lineId,
    speakerId: roleId,
    speakerName,
    content: reply || withoutWords,
    kind: 'node',
    ...(toolCalls.length > 0 && { toolCalls }),
    meta: {
      ...recorder.replyMeta(),
      ...turnFacts(turn),
      ...unreadFact(unread),
      stopped: true,
      stopReason,
      ...(autonomous && { autonomous }),
    },
  };
}

export const noReplyLine = (
  roleId: string | undefined,
  stopReason: CutOffReason,
  facts: UtteranceMeta = {},
): NewUtterance => ({
  speakerId: 'system',
  speakerName: t('系统'),
  content: stopReason === 'crash' ? t('应用意外关闭，这次回复没有完成') : t('已停止，本轮没有产生回复'),
  kind: 'system',
  meta: { turnInterrupted: true, stopReason, roleId, ...facts },
});

/** The next message brings them along. */
export const unreadFact = (unread: readonly string[]): Pick<UtteranceMeta, 'unreadAdditions'> =>
  unread.length > 0 ? { unreadAdditions: unread } : {};

/** Until the agent has a message it does nothing; it may still be starting. */
const hasMessage = (session: EngineSession | undefined): boolean =>
  session !== undefined && session.getState() !== 'idle' && session.getState() !== 'error';
