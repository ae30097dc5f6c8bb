// Branches a chat: a new one begins with what was said before one of the user's messages, and its employee remembers it.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type ControlEndpoint, forkSession } from '../../../core/engines/worker/controls.ts';
import { type Conversation, previewOf, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { Lineage } from '../lineage.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { userTurnStarts, withoutTimelineEntries } from '../turns/message/replay.ts';
import type { Timeline } from '../turns/windows/timeline.ts';
import { forkedFromText, forkedToText } from '../turns/windows/timelineTexts.ts';
import { existing } from './conversations.ts';
import { type HoldNeeds, withHeldChat } from './heldChat.ts';
import { cutInMemory } from './historyWriteback.ts';

/**
 * Adds to what holding a chat needs. `conversations` is declared again because a branch also
 * creates and updates chats.
 */
export interface ForkNeeds extends HoldNeeds {
  readonly conversations: Pick<ConversationStore, 'create' | 'get' | 'update'>;
  readonly transcripts: Pick<TranscriptStore, 'copyTranscript' | 'getTranscript' | 'readTranscript'>;
  readonly runtimeState: Pick<
    RuntimeState,
    | 'clearHistoryWritebackPending'
    | 'clearPrefillOnNextTurn'
    | 'copyConversationRuntime'
    | 'hasPrefillOnNextTurn'
    | 'listHistoryWritebackPending'
    | 'markHistoryWritebackPending'
    | 'markPrefillOnNextTurn'
  >;
  readonly lineage: Pick<Lineage, 'recordFork'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly runtime: ControlEndpoint;
}

const MAX_TITLE = 200;

/**
 * The source stays claimed until the branch is complete, so no turn can add to it between reading
 * and copying.
 */
export const forkConversation = (needs: ForkNeeds, request: Sent<'CONVERSATION_FORK'>): Promise<Conversation> =>
  withHeldChat(needs, request.conversationId, (source) => branch(needs, source, request));

/**
 * Reads the source and checks the fork point before it creates anything, so a refused request
 * leaves no empty chat behind. Then come the marks, the copied lines, the agent's memory and at
 * last the notes in both chats.
 */
async function branch(
  needs: ForkNeeds,
  source: Conversation,
  request: Sent<'CONVERSATION_FORK'>,
): Promise<Conversation> {
  const { conversations, runtimeState, transcripts } = needs;
  const sourceRef = transcriptRefOf(source);
  await transcripts.readTranscript(sourceRef);
  // A list of its own: the positions in `starts` and `end` have to go on fitting it while the
  // steps below wait.
  const utterances = [...transcripts.getTranscript(sourceRef)];
  const starts = userTurnStarts(utterances);
  const turns = forkPointOf(utterances, starts, request);
  // With turns that begin at 0, 2 and 4 in a chat of six lines, keeping two ends at 4. Keeping all
  // three finds no fourth start and takes all six.
  const end = starts[turns] ?? utterances.length;
  const kept = utterances.slice(0, end);

  const { connectorIds, deletedRole, members, title, workFolderId = null } = source;
  const created = await conversations.create({
    kind: 'single',
    members,
    title: branchTitle(title),
    ...(connectorIds && { connectorIds }),
    workFolderId,
    ephemeral: request.ephemeral === true,
  });
  const { id } = created;
  runtimeState.copyConversationRuntime(source.id, id);
  // First: until the agent has the copy, the next message tells it, whatever ends the application now.
  runtimeState.markPrefillOnNextTurn(id);
  runtimeState.markHistoryWritebackPending(id);
  transcripts.copyTranscript(sourceRef, id, kept);
  // The branch's session bears its own id, the same under which forkSession stores the copy. The
  // preview passes over timeline entries and is empty when no turn is kept.
  const fork = await conversations.update(id, {
    sessionRef: id,
    ...(deletedRole && { deletedRole }),
    status: 'cooling',
    lastMessagePreview: previewOf(withoutTimelineEntries(kept).at(-1)?.content ?? ''),
  });
  await copyMemory(needs, source, id, cutInMemory(utterances, end));
  await noteFork(needs, source, existing(fork), turns);
  // Read once more, since `fork` dates from before the notes were written.
  return existing(await conversations.get(id));
}

/**
 * A branch of a branch keeps its title and gets no second mark. Otherwise the title is shortened
 * to make room: a mark of four characters leaves 196 of the 200.
 */
const branchTitle = (title: string): string => {
  const mark = t('（分支）');
  return title.endsWith(mark) ? title : `${title.slice(0, MAX_TITLE - mark.length)}${mark}`;
};

/** Whole, with the tools that it used, where its own memory can be copied; else as it stands in the chat. */
async function copyMemory(needs: ForkNeeds, source: Conversation, id: string, cut: string | undefined): Promise<void> {
  const { agentMemory, runtime, runtimeState } = needs;
  // It may also have lost its memory, which it gets back with the source's next message.
  const isOutdated = runtimeState.listHistoryWritebackPending().includes(source.id);
  // No `cut` means that the agent's memory has no place that fits the fork. A source that is
  // itself marked has a memory that differs from its chat, and a copy would carry the difference
  // over.
  if (cut && !isOutdated && !runtimeState.hasPrefillOnNextTurn(source.id)) {
    // A number beyond any real position stands for the end, so that nothing is cut off.
    const before = cut === 'end' ? Number.MAX_SAFE_INTEGER : cut;
    const answer = await forkSession(runtime, transcriptRefOf(source), before, id);
    // Both must hold: the request got through, and the service itself reports success.
    if (answer.ok && answer.data.ok) {
      // The marks go only now that the copy exists. Cleared earlier, they would leave a branch
      // whose agent knows nothing if the request failed.
      runtimeState.clearPrefillOnNextTurn(id);
      runtimeState.clearHistoryWritebackPending(id);
      return;
    }
  }
  // The marks still stand here, so the chat is settled from its transcript, or the next message
  // does the telling.
  await agentMemory.settle(id);
}

async function noteFork(
  { lineage, timeline }: ForkNeeds,
  source: Conversation,
  fork: Conversation,
  turns: number,
): Promise<void> {
  const link = { sourceId: source.id, newId: fork.id, sourceTitle: source.title, newTitle: fork.title };
  lineage.recordFork({ ...link, beforeUserTurn: turns });
  // Several branches of one chat give entries of the same kind, and each has to be written.
  const once = { dedupe: false };
  const from = { ...once, data: { conversationId: source.id } };
  await timeline.writeTimelineEntry(fork.id, 'forked-from', forkedFromText(source.title, turns), from);
  // A branch that isn't listed gets no link from its source; the lineage has recorded it all the
  // same.
  if (fork.ephemeral) return;
  const to = { ...once, data: { conversationId: fork.id } };
  await timeline.writeTimelineEntry(source.id, 'forked-to', forkedToText(fork.title, turns), to);
}

/** The number of turns to keep. `starts` are the positions at which the user's turns begin. */
export function forkPointOf(
  utterances: readonly Utterance[],
  starts: readonly number[],
  { utteranceId, beforeUserTurn }: Loose,
): number {
  if (text(utteranceId) !== '') {
    // Compares only with the messages that begin a turn, so the id of an answer is refused like an
    // unknown one. The index found equals the number of turns before it: the third question gives
    // 2.
    const turn = starts.findIndex((start) => utterances[start]?.id === utteranceId);
    if (turn >= 0) return turn;
    const message = t('分叉位置不是这条对话里某一轮的提问（可能已被删除），请刷新后重试');
    throw new CodedError('INVALID_FORK_POINT', message);
  }
  // Neither a message nor a number means the whole chat.
  const turns = beforeUserTurn ?? starts.length;
  // Zero is allowed and gives an empty branch. Strings such as '1' are refused, because isInteger
  // doesn't convert.
  if (Number.isInteger(turns) && Number(turns) >= 0 && Number(turns) <= starts.length) return Number(turns);
  throw new CodedError('INVALID_FORK_POINT', t('分叉位置必须是 0 到 {max} 之间的整数', { max: starts.length }));
}
