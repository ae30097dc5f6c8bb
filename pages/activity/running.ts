// What employees are doing at the moment, in every chat, the longest under way first.

import { computed } from 'vue';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { chatAddress } from '../../src/bridge/vocabulary/places.ts';
import { pendingApprovals } from '../approvals/approvals.ts';
import { quorvane } from '../bridge.ts';
import { conversations, conversationWith, isTyping, noteTyping, typingIds } from '../conversations/conversations.ts';

export type Phase = 'working' | 'waiting';

/** In the same words wherever running work is shown. */
export const PHASES: Readonly<Record<Phase, string>> = {
  working: i18nKey('执行中'),
  waiting: i18nKey('等你确认'),
};

export interface Work {
  readonly id: string;
  readonly name: string;
  readonly phase: Phase;
  /** Where people see it. */
  readonly address: string;
  readonly stop: () => Promise<unknown>;
}

export const runningWork = computed<readonly Work[]>(() => {
  const waiting = new Set(pendingApprovals.value.map(({ request }) => request.conversationId));
  return [...new Set([...typingIds(), ...waiting])].flatMap((id) => {
    const conversation = id && conversationWith(id);
    if (!conversation) return [];
    return {
      id,
      name: conversation.title,
      phase: waiting.has(id) ? 'waiting' : 'working',
      address: chatAddress(id),
      stop: () => quorvane.control.cancel({ kind: 'conversation', conversationId: id }),
    };
  });
});

/** What was under way before this page was there: of that it has heard nothing. */
export async function readRunning(): Promise<void> {
  const candidates = conversations.value.filter(({ id, status }) => status === 'active' && !isTyping(id));
  await Promise.all(
    candidates.map(async ({ id }) => {
      const { busy } = await quorvane.conversation.open(id);
      if (busy) noteTyping(id, true);
    }),
  );
}
