// Answers questions about the application itself, at once and without a model. The question and its answer stand in the
// conversation as one entry that no agent reads.

import type { ConversationStore } from '../../conversationStore.ts';
import type { ConversationOrchestrator } from '../../turns/orchestrator.ts';
import type { Timeline } from '../../turns/windows/timeline.ts';
import { USAGE_KNOWLEDGE_VERSION, usageAnswer } from './knowledge.ts';
import { matchUsageQuestion } from './match.ts';
import { whereIs } from './whereIs.ts';

export interface UsageAnswerNeeds {
  readonly conversations: Pick<ConversationStore, 'appendMessage' | 'get'>;
  readonly orchestrator: Pick<ConversationOrchestrator, 'isBusy'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
}

/** Nothing when the text is for the employee. Never fails. */
export async function answerUsageQuestion(
  { conversations, orchestrator, timeline }: UsageAnswerNeeds,
  conversationId: string,
  content: string,
): Promise<{ readonly entryId: string } | undefined> {
  const question = content.trim();
  const match = matchUsageQuestion(question);
  const place = match ? undefined : whereIs(question);
  const entryId = match?.entryId ?? place?.id;
  const answer = match ? usageAnswer(match) : place?.answer;
  if (!entryId || !answer) return undefined;
  try {
    const conversation = await conversations.get(conversationId);
    const isOwnChat = conversation?.kind === 'single' && conversation.status !== 'archived' && !conversation.origin;
    if (!isOwnChat || (await orchestrator.isBusy(conversationId))) return undefined;
    const data = { entryId, question, version: USAGE_KNOWLEDGE_VERSION, ...(match && { lang: match.lang }) };
    const entry = await timeline.writeTimelineEntry(conversationId, 'usage-answer', answer, { data, dedupe: false });
    if (!entry) return undefined;
    // It is answered, whatever the list shows of it.
    await conversations.appendMessage(conversationId, question, false).catch(() => {});
    return { entryId };
  } catch {
    return undefined;
  }
}
