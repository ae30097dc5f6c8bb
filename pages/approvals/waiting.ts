// Everything that waits for a person, from every feature, the oldest first. Each thing brings the card that answers it on
// the spot. A feature that asks people something adds its source here.

import { type Component, computed, shallowRef } from 'vue';
import type { PendingItem } from '../../src/bridge/requests/app.ts';
import { chatAddress } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { conversationWith } from '../conversations/conversations.ts';
import { succeeds } from '../notices.ts';
import ApprovalCard from './ApprovalCard.vue';
import { pendingApprovals } from './approvals.ts';
import QuestionRow from './QuestionRow.vue';

export interface Waiting {
  readonly id: string;
  readonly card: Component;
  /** Of the card. */
  readonly props: Readonly<Record<string, unknown>>;
  /** Whose work it holds up, and where that stands. */
  readonly from?: { readonly name: string; readonly address: string } | undefined;
}

const approvals = computed<readonly Waiting[]>(() =>
  pendingApprovals.value.map((approval) => {
    const { id, conversationId = '' } = approval.request;
    const conversation = conversationWith(conversationId);
    const from = conversation && { name: conversation.title, address: chatAddress(conversationId) };
    return { id, card: ApprovalCard, props: { approval, more: 0 }, from };
  }),
);

const pending = shallowRef<readonly PendingItem[]>([]);
const questions = computed<readonly Waiting[]>(() =>
  pending.value.flatMap(({ kind, id, conversationId = '', address, name = '' }) => {
    if (kind === 'question' && address) return { id, card: QuestionRow, props: { name, address } };
    const conversation = kind === 'question' && conversationWith(conversationId);
    if (!conversation) return [];
    return {
      id,
      card: QuestionRow,
      props: { name: conversation.title, address: chatAddress(conversationId, { at: id }) },
    };
  }),
);

/** Gives the function that ends it. */
export function followQuestions(): () => void {
  const keep = (items: readonly PendingItem[]) => {
    pending.value = items;
  };
  const end = quorvane.notifications.onPendingChanged(keep);
  void succeeds(quorvane.notifications.pending().then(keep));
  return () => {
    end();
    keep([]);
  };
}

const sources = [approvals, questions];

export const waiting = computed<readonly Waiting[]>(() => sources.flatMap((source) => source.value));
