// Turns that a conversation starts by itself once it is idle. They never run inside the turn that asked for them.

const POLL_MS = 1000;
const GIVE_UP_AFTER_MS = 30 * 60_000;

export class FollowUps {
  readonly #isBusy: (conversationId: string) => boolean;
  /** One for each conversation: a newer one takes its place. */
  readonly #waiting = new Map<string, NodeJS.Timeout>();

  constructor(isBusy: (conversationId: string) => boolean) {
    this.#isBusy = isBusy;
  }

  /** At once, or as soon as the running turn has ended. */
  continueWhenIdle(conversationId: string, run: () => void): void {
    this.cancel(conversationId);
    if (!this.#isBusy(conversationId)) {
      run();
      return;
    }
    const deadline = Date.now() + GIVE_UP_AFTER_MS;
    const look = () => {
      const isBusy = this.#isBusy(conversationId);
      if (isBusy && Date.now() < deadline) return;
      this.cancel(conversationId);
      if (!isBusy) run();
    };
    this.#waiting.set(conversationId, setInterval(look, POLL_MS).unref());
  }

  cancel(conversationId: string): void {
    clearInterval(this.#waiting.get(conversationId));
    this.#waiting.delete(conversationId);
  }
}
