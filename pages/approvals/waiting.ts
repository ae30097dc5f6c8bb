// Everything that waits for a person, from every feature, the oldest first. Each thing brings the card that answers it on
// the spot. A feature that asks people something adds its source here.

import { type Component, computed } from 'vue';
import { chatAddress } from '../../src/bridge/vocabulary/places.ts';
import { conversationWith } from '../conversations/conversations.ts';
import ApprovalCard from './ApprovalCard.vue';
import { pendingApprovals } from './approvals.ts';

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

const sources = [approvals];

export const waiting = computed<readonly Waiting[]>(() => sources.flatMap((source) => source.value));
