// The hooks of a chat's own moments, as conversations ask for them.

import type { ConversationHooksAdapter, HookedTurn, PromptVerdict } from '../conversations/context/hooks.ts';
import type { HooksService } from './hooksService.ts';

type Service = Pick<HooksService, 'fitContext' | 'runEvent' | 'runTurnEnd'>;

export function chatHooks(hooks: Service): ConversationHooksAdapter {
  const verdictOn = async (
    event: 'session-start' | 'user-prompt-submit',
    turn: HookedTurn,
  ): Promise<PromptVerdict | undefined> => {
    const { contexts, decision, reason, runs } = await hooks.runEvent(event, payloadOf(turn));
    // No hook ran, which differs from hooks that ran and allowed: the caller gets no verdict at
    // all.
    if (runs.length === 0) return undefined;
    return { blocked: decision === 'deny', reason, additionalContext: hooks.fitContext(contexts) };
  };
  return {
    start: (turn) => verdictOn('session-start', turn),
    promptSubmit: (turn) => verdictOn('user-prompt-submit', turn),
    async turnEnd(turn) {
      const { continueWith } = await hooks.runTurnEnd({ ...payloadOf(turn), lastReply: turn.lastReply });
      // Empty text counts as no wish to go on.
      return continueWith ? { continueWith } : undefined;
    },
    // The verdict is dropped, so a hook that refuses here changes nothing for the caller.
    async notify(event, turn) {
      await hooks.runEvent(event, payloadOf(turn));
    },
  };
}

/**
 * Hooks know the folder as `cwd`; without one the field is left out rather than sent empty.
 */
const payloadOf = ({ workingDirectory, ...turn }: HookedTurn) => ({
  ...turn,
  ...(workingDirectory && { cwd: workingDirectory }),
});
