// The application's badge: how many messages wait to be read, and what else waits for the user.

import type { Conversation } from './conversation.ts';

export class UnreadBadge {
  readonly #show: (count: number) => void;
  #unread = 0;
  #extra: () => number = () => 0;

  constructor(show: (count: number) => void) {
    this.#show = show;
  }

  /** Approvals, for example. */
  countExtra(extra: () => number): void {
    this.#extra = extra;
    this.update();
  }

  update(unread = this.#unread): void {
    this.#unread = unread;
    this.#show(unread + this.#extraCount());
  }

  #extraCount(): number {
    try {
      return Math.max(0, Math.floor(this.#extra())) || 0;
    } catch {
      return 0; // the unread messages count all the same
    }
  }
}

/** Nobody sees what is archived or temporary, so nobody could read it away. */
export const conversationUnreadCount = ({ unreadCount, status, ephemeral }: Conversation): number =>
  status === 'archived' || ephemeral ? 0 : unreadCount;
