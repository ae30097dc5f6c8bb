// What a turn is told of skills and connectors that may help. Both are looked for at the same moment, so that one question
// to a model serves them both.

import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { HintedTurn, TurnHints } from '../../features/conversations/turns/message/turnHints.ts';
import { createAppRoutingJudge } from '../../features/skills/routing/appJudge.ts';
import type { Judge } from '../../features/skills/routing/judge.ts';
import type { SkillRouter } from '../../features/skills/routing/router.ts';

export interface HintSources {
  readonly modelCalls: LlmNeeds;
  readonly skillRouter: Pick<SkillRouter, 'routeSkillHintForTurn'>;
  readonly routeMcpHintForTurn?: (turn: HintedTurn, judge: Judge) => Promise<string>;
}

/** Conversations come before all that knows of skills and models: until `hintBy` names the sources there are no hints. */
export function openTurnHints() {
  let sources: HintSources | undefined;
  return {
    askTurnHints: async (turn: HintedTurn): Promise<TurnHints> => (sources ? ask(sources, turn) : {}),
    hintBy: (given: HintSources) => {
      sources = given;
    },
  };
}

async function ask(sources: HintSources, turn: HintedTurn): Promise<TurnHints> {
  const { modelCalls, routeMcpHintForTurn, skillRouter } = sources;
  const { conversation, message, signal } = turn;
  const { judge, abort } = createAppRoutingJudge(modelCalls, { conversationId: conversation.id, signal });
  try {
    const [skillHint, mcpHint] = await Promise.all([
      skillRouter.routeSkillHintForTurn(message, { judge, signal }),
      // A connector that can't be found leaves the skill.
      routeMcpHintForTurn?.(turn, judge).catch(() => ''),
    ]);
    return { skillHint, ...(mcpHint && { mcpHint }) };
  } finally {
    abort();
  }
}
