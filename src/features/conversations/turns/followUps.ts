// Turns that a conversation starts by itself once it is idle. They never run inside the turn that asked for them.

import type { ConversationHooks } from '../context/hooks.ts';
import type { ConversationOrchestrator } from './orchestrator.ts';
import type { RunningTurn } from './runningTurns.ts';
import { reportSendFailure, type SendFailureNeeds } from './sendFailure.ts';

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
    let looksLeft = GIVE_UP_AFTER_MS / POLL_MS;
    const look = () => {
      const isBusy = this.#isBusy(conversationId);
      looksLeft -= 1;
      if (isBusy && looksLeft > 0) return;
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

export interface TurnEndNeeds extends SendFailureNeeds {
  readonly hooks: Pick<ConversationHooks, 'runTurnEndHook' | 'cancelTurnEndContinuation'>;
  readonly sendUserMessage: ConversationOrchestrator['sendUserMessage'];
}

/** The user's own commands may ask for another turn. Never fails. */
export async function afterSingleTurn(needs: TurnEndNeeds, conversationId: string, turn: RunningTurn): Promise<void> {
  const { turns, hooks, sendUserMessage, log } = needs;
  const { recorder, text, flushed } = turn.state;
  const completed = !recorder.failure && text.trim() !== '';
  const next = !flushed && (await hooks.runTurnEndHook({ conversationId, completed, lastReply: text }));
  if (!next || turns.isBusy(conversationId)) {
    hooks.cancelTurnEndContinuation(conversationId);
    return;
  }
  log.info('conversation', '[hooks] 回合结束钩子要求继续，再发一轮', { conversationId, length: next.length });
  const sentAt = Date.now();
  try {
    await sendUserMessage(conversationId, next);
  } catch (error) {
    hooks.cancelTurnEndContinuation(conversationId);
    await reportSendFailure(needs, { conversationId, content: next, sentAt }, error);
  }
}
