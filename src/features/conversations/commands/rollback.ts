// Takes the user's last turns back, out of the chat and out of the employee's memory. What they did to files stays, and the
// chat says to which.

import { CodedError } from '../../../base/codedError.ts';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import { number } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RollbackAnswer } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type ControlEndpoint, rollbackSession } from '../../../core/engines/worker/controls.ts';
import type { ForgetInputFiles } from '../context/workingFolder.ts';
import { type Conversation, previewOf, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { Lineage } from '../lineage.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';
import { writtenArtifactPaths } from '../transcripts/toolOutputs.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { userTurnStarts, withoutTimelineEntries } from '../turns/message/replay.ts';
import type { Timeline } from '../turns/windows/timeline.ts';
import { rollbackText } from '../turns/windows/timelineTexts.ts';
import { forgetInWorkFolder } from './deleteMessage.ts';
import { type HoldNeeds, withHeldChat } from './heldChat.ts';
import { cutInMemory } from './historyWriteback.ts';

/** Also the most turns that an employee may take for a goal. */
export const MAX_ROLLBACK_TURNS = 200;

/**
 * HoldNeeds serves withHeldChat, the rest serves takeBack. Both receive the same object.
 */
export interface RollbackNeeds extends HoldNeeds {
  readonly conversations: Pick<ConversationStore, 'forgetCopies' | 'get' | 'update'>;
  readonly transcripts: Pick<TranscriptStore, 'eraseUtterances' | 'getTranscript' | 'readTranscript'>;
  readonly runtimeState: Pick<
    RuntimeState,
    | 'clearHistoryWritebackPending'
    | 'clearPrefillOnNextTurn'
    | 'hasPrefillOnNextTurn'
    | 'listHistoryWritebackPending'
    | 'markHistoryWritebackPending'
  >;
  readonly lineage: Pick<Lineage, 'recordRollback'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly runtime: ControlEndpoint;
  /** Drops what was noted of a conversation for later ones. */
  readonly forgetRemembered?: (conversationId: string) => void;
  readonly forgetInputFiles: ForgetInputFiles;
  readonly log: Log;
}

/**
 * takeBack gets its conversation from withHeldChat and is run by it, so call this and not takeBack
 * directly.
 */
export const rollBackConversation = (
  needs: RollbackNeeds,
  request: Sent<'CONVERSATION_ROLLBACK'>,
): Promise<RollbackAnswer> =>
  withHeldChat(needs, request.conversationId, (conversation) => takeBack(needs, conversation, request));

/**
 * Everything that can refuse the request comes before the first change. After that the order
 * counts: mark the agent's memory as outdated, change the list, erase the utterances, write the
 * notice, and only then try to cut the memory itself.
 */
async function takeBack(
  needs: RollbackNeeds,
  conversation: Conversation,
  { turns: wanted, from }: Sent<'CONVERSATION_ROLLBACK'>,
): Promise<RollbackAnswer> {
  const { conversations, lineage, runtime, runtimeState, timeline, transcripts } = needs;
  const { id } = conversation;
  const transcriptRef = transcriptRefOf(conversation);
  // getTranscript answers synchronously, so the reading is awaited before it. The copy keeps the
  // positions computed below valid while utterances are erased later.
  await transcripts.readTranscript(transcriptRef);
  const utterances = [...transcripts.getTranscript(transcriptRef)];
  const starts = userTurnStarts(utterances);
  const max = Math.min(starts.length, MAX_ROLLBACK_TURNS);
  if (max === 0) throw new CodedError('NOTHING_TO_TAKE_BACK', t('还没有可以撤回的内容'));
  const turns = number(wanted);
  if (!Number.isInteger(turns) || turns < 1 || turns > max) {
    throw new CodedError('INVALID_PAYLOAD', t('撤回的轮数必须是 1 到 {max} 之间的整数', { max }));
  }
  // With turns starting at 0, 4 and 9, taking back 2 gives 4, and everything from there on goes.
  // The check above keeps `turns` within the list, so the 0 is there for the type only.
  const start = starts.at(-turns) ?? 0;
  // `from` is the id of the utterance that the caller expects to go first. If another turn has
  // come in since, counting from the end lands elsewhere and the request is refused; without
  // `from` this check is skipped.
  if (from !== undefined && utterances[start]?.id !== from) {
    throw new CodedError('CHAT_HAS_GONE_ON', t('对话刚刚有了变化，请看过之后再撤回'));
  }
  // Worked out while the taken utterances are still at hand: the place to cut is found by looking
  // at what follows the position.
  const cut = cutInMemory(utterances, start);
  const taken = utterances.slice(start);
  const changedFiles = changedIn(taken);
  // Read before the mark is set below; afterwards the list would be expected to name this
  // conversation in any case.
  const wasOutdated = runtimeState.listHistoryWritebackPending().includes(id);

  // First: whatever ends the application now, the agent will learn of it.
  runtimeState.markHistoryWritebackPending(id);
  // Timeline entries don't count as the last message. When every turn goes and nothing spoken
  // stands before them, the preview is made from an empty text.
  const last = withoutTimelineEntries(utterances.slice(0, start)).at(-1)?.content ?? '';
  // The next message names the chat.
  const isNameless = turns === starts.length && !conversation.renamed;
  // The title is reset only when all turns go, such as 3 of 3, and the user never renamed the
  // chat. The promise is awaited further down, after the flush.
  const updated = conversations.update(id, {
    lastMessagePreview: previewOf(last),
    status: 'cooling',
    ...(isNameless && { title: t('新对话') }),
  });
  // The list goes first, on disk too: no crash leaves there what the chat no longer has.
  flushCoalescedWritesSync();
  conversations.forgetCopies(id);
  await updated;
  const ids = taken.map((utterance) => utterance.id);
  transcripts.eraseUtterances(transcriptRef, ids);
  needs.forgetRemembered?.(id);
  // Only what the user sent is passed on, one message after the other.
  for (const message of taken.filter(({ speakerId }) => speakerId === 'user')) {
    await forgetInWorkFolder(needs, id, message);
  }
  lineage.recordRollback(id, turns, changedFiles);
  const notice = { data: { turns, changedFiles }, dedupe: false };
  // Written after the erasing, so the notice isn't among the utterances taken.
  await timeline.writeTimelineEntry(id, 'rollback', rollbackText(turns, changedFiles), notice);

  // In these cases cutting at one turn can't bring the agent's memory in line: it was outdated
  // before, a prefill is due on the next turn, or no place to cut was found.
  const isLost = wasOutdated || runtimeState.hasPrefillOnNextTurn(id) || cut === undefined;
  // "end" means that nothing later reached the agent, so there is nothing to ask of it.
  const answer = isLost || cut === 'end' ? undefined : await rollbackSession(runtime, transcriptRef, cut);
  // Both the call and the agent's own answer must be ok. Otherwise the mark set at the start
  // stays, but the rollback still counts as done for the user.
  const isForgotten = !isLost && (cut === 'end' || (answer?.ok && answer.data.ok));
  if (isForgotten) runtimeState.clearHistoryWritebackPending(id);
  return { ok: true, turns, changedFiles };
}

/**
 * A file that appears both in a turn's diff and among the written artifacts is named once. Paths
 * from the diffs come first.
 */
const changedIn = (utterances: readonly Utterance[]): readonly string[] => [
  ...new Set([
    ...utterances.flatMap(({ meta }) => (meta?.turnDiff ?? []).map(({ path }) => path)),
    ...writtenArtifactPaths(utterances.flatMap(({ toolCalls = [] }) => toolCalls)),
  ]),
];
