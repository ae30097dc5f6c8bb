// What may help with what was just asked: skills, connectors, and what the company's papers say. It is looked for while the
// turn gets ready, and a turn goes out without it rather than late or not at all.

import type { TurnMessageParts } from '../../context/turnMessage.ts';
import type { Conversation } from '../../conversation.ts';

export interface HintedTurn {
  readonly conversation: Conversation;
  /** As the model gets it. */
  readonly message: string;
  /** Ends with the turn. */
  readonly signal: AbortSignal;
}

export type TurnHints = Pick<TurnMessageParts, 'memoryReference' | 'knowledgeReference' | 'skillHint' | 'mcpHint'>;

export interface TurnHintNeeds {
  readonly askTurnHints?: (turn: HintedTurn) => Promise<TurnHints>;
}

/** Never fails. */
export async function turnHints({ askTurnHints }: TurnHintNeeds, turn: HintedTurn): Promise<TurnHints> {
  try {
    return (await askTurnHints?.(turn)) ?? {};
  } catch {
    return {};
  }
}
