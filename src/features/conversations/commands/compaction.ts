// Makes room in an employee's memory of a chat when somebody asks for it: a summary takes the place of older messages. The
// chat itself stays as it is.

import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CompactAnswer } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type CompactionNeeds, compactSession } from '../../../core/engines/worker/controls.ts';
import type { ResolveBrainForRole } from '../../../core/models/settings/roleBrain.ts';
import type { ConversationHooks } from '../context/hooks.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { ConversationEvents } from '../turns/windows/conversationEvents.ts';
import type { Timeline } from '../turns/windows/timeline.ts';
import { compactionText } from '../turns/windows/timelineTexts.ts';
import { isRuntimeReady, runtimeNotReady } from './goals.ts';

/**
 * Only the few methods used here are picked from each collaborator, so a caller can pass plain
 * objects that have just these.
 */
export interface CompactNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly events: Pick<ConversationEvents, 'emitConversationRuntimeEvent'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly hooks: Pick<ConversationHooks, 'notifyConversationHook'>;
  readonly resolveBrainForRole: ResolveBrainForRole;
  readonly runtime: CompactionNeeds;
}

/**
 * Counted in UTF-16 units, and after trimming, so leading blanks use up none of it.
 */
const MAX_FOCUS = 500;

const failed = (message: string): CompactAnswer => ({ ok: false, message });

/**
 * Refusals come back as { ok: false, message } and are not thrown. The early checks run before any
 * hook or runtime call, so a missing chat, a chat that is not single or a runtime that is not
 * ready leaves no trace.
 */
export async function compactConversation(
  { conversations, events, hooks, resolveBrainForRole, runtime, timeline }: CompactNeeds,
  payload: Sent<'CONVERSATION_COMPACT'>,
): Promise<CompactAnswer> {
  const conversation = await conversations.get(text(payload.conversationId));
  if (!conversation) return failed(t('对话不存在或已删除'));
  const { id: conversationId, kind, members } = conversation;
  if (kind !== 'single') return failed(t('只有单聊支持手动压缩'));
  if (!isRuntimeReady(runtime)) return failed(runtimeNotReady());
  const focus = text(payload.focus).trim().slice(0, MAX_FOCUS);
  // Both hooks and the runtime call take the session id from this one object, so all of them speak
  // of the same transcript.
  const hooked = { conversationId, sessionId: transcriptRefOf(conversation) };
  // Sent before the runtime has answered. A listener must not wait for a matching 'post-compact':
  // that one follows only when the compaction has really happened.
  hooks.notifyConversationHook('pre-compact', hooked);
  const { model, provider } = resolveBrainForRole(members[0] ?? '');
  const answer = await compactSession(runtime, hooked.sessionId, { model, provider, focus });
  // Failure has two layers. Here the request itself got no usable answer; further down,
  // answer.data.ok is the runtime's own verdict on the compaction.
  if (!answer.ok) {
    // The agent has never heard of the chat.
    if (answer.reason === 'not-found') return failed(nothingToCompact());
    const isOld = answer.reason === 'unsupported';
    return failed(isOld ? t('当前运行时不支持手动压缩，请升级运行时后再试') : answer.message);
  }
  const { ok, reason, deferred, stopRequested, detail, beforeTokens, afterTokens } = answer.data;
  // Postponed is not failed: ok stays false, but deferred lets the page tell the two apart. No
  // event and no timeline entry are written, since nothing has been compacted yet.
  if (!ok && reason === 'busy' && deferred) {
    return { ok, deferred: true, afterTurn: true, message: t('将在本轮结束后压缩') };
  }
  if (!ok && reason === 'busy' && stopRequested) {
    return { ok, deferred: true, message: t('将在下一个工具边界后压缩') };
  }
  if (!ok) return failed(whyNot(reason, detail));

  // A count that is missing or 0 is left out altogether. With beforeTokens 9000 and no
  // afterTokens, counts is { beforeTokens: 9000 }, while told below fills the gap with afterTokens
  // 0.
  const counts = { ...(beforeTokens && { beforeTokens }), ...(afterTokens && { afterTokens }) };
  const told = { beforeTokens: 0, afterTokens: 0, droppedMessages: 0, ...counts };
  events.emitConversationRuntimeEvent({ kind: 'context-compacted', conversationId, ...told });
  const data = { ...counts, manual: true, ...(focus && { focus }) };
  // Awaited, so the entry is written before 'post-compact' goes out.
  await timeline.writeTimelineEntry(conversationId, 'context-compacted', compactionText(counts), { data });
  hooks.notifyConversationHook('post-compact', hooked);
  // The sentence with numbers needs both of them; with one missing the plain sentence is used.
  if (!beforeTokens || !afterTokens) return { ok: true, message: t('已压缩上下文') };
  const values = { before: beforeTokens, after: afterTokens };
  return { ok: true, message: t('已压缩上下文：{before} → {after} tokens', values) };
}

const nothingToCompact = () => t('对话还不长，没有需要压缩的内容');

/**
 * 'busy' gets here only when the runtime neither deferred the work nor asked for a stop, so trying
 * again later is the right advice.
 */
function whyNot(reason: string | undefined, detail: string | undefined): string {
  if (reason === 'nothing_to_compact') return nothingToCompact();
  if (reason === 'busy') return t('会话正在进行中，请稍后再试');
  return detail ? t('没能压缩上下文：{detail}', { detail }) : t('没能压缩上下文，请稍后重试');
}
