// What a turn is told of the company's papers, and of skills and connectors that may help. All are looked for at the same
// moment, so that one question to a model serves skills and connectors.

import { withoutAttachments } from '../../bridge/vocabulary/attachments.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { HintedTurn, TurnHints } from '../../features/conversations/turns/message/turnHints.ts';
import type { KnowledgeService } from '../../features/knowledge/service.ts';
import { createAppRoutingJudge } from '../../features/skills/routing/appJudge.ts';
import type { Judge } from '../../features/skills/routing/judge.ts';
import type { SkillRouter } from '../../features/skills/routing/router.ts';
import type { ChatMemory } from './memory.ts';

export interface HintSources {
  readonly modelCalls: LlmNeeds;
  readonly knowledge: Pick<KnowledgeService, 'turnReference'>;
  readonly chatMemory: ChatMemory;
  readonly skillRouter: Pick<SkillRouter, 'routeSkillHintForTurn'>;
  readonly routeMcpHintForTurn?: (turn: HintedTurn, judge: Judge) => Promise<string>;
}

/** Conversations come before all that knows of skills, papers and models: until `hintBy` names the sources there are no hints. */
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
  const { chatMemory, knowledge, modelCalls, routeMcpHintForTurn, skillRouter } = sources;
  const { conversation, message, signal } = turn;
  const { judge, abort } = createAppRoutingJudge(modelCalls, { conversationId: conversation.id, signal });
  try {
    const [knowledgeReference, skillHint, mcpHint] = await Promise.all([
      knowledge.turnReference(withoutAttachments(message).text),
      // What can't be found leaves the others.
      skillRouter.routeSkillHintForTurn(message, { judge, signal }).catch(() => ''),
      routeMcpHintForTurn?.(turn, judge).catch(() => ''),
    ]);
    const memoryReference = chatMemory.reference(conversation);
    return {
      memoryReference,
      skillHint,
      ...(knowledgeReference && { knowledgeReference }),
      ...(mcpHint && { mcpHint }),
    };
  } finally {
    abort();
  }
}
