// Sessions that talk with the Anthropic Messages API directly. Unlike other outside sessions they keep the conversation.

import { type MessagesCall, streamMessages } from './messagesStream.ts';
import { OutsideSession, type OutsideTurn } from './outsideSession.ts';

export class ClaudeCodeEngineSession extends OutsideSession {
  readonly engineId = 'claude-code';
  /** Finished turns only: a question without an answer would stand before the next one. */
  #messages: MessagesCall['messages'] = [];

  protected async answer(content: string, turn: OutsideTurn): Promise<void> {
    const messages = [...this.#messages, { role: 'user', content } as const];
    const { brain = {} } = this.options;
    await streamMessages(
      { brain, system: this.systemPrompt, messages, signal: turn.signal },
      { onText: (said) => this.say(turn, said), onTokens: (counts) => Object.assign(turn, counts) },
    );
    if (turn.signal.aborted || !turn.reply) return;
    this.#messages = [...messages, { role: 'assistant', content: turn.reply }];
  }

  /** Here that means: the session knows the earlier turns, and nobody has to tell it. */
  override isProcessAlive(): boolean {
    return this.#messages.length > 0 && this.getState() !== 'closed';
  }
}
