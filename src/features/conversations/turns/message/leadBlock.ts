// What goes in front of a user's message: the output of commands that the user ran since, and what the agent has to know
// of the conversation so far. It never takes the room that the message itself needs.

import { fitOversizeInput } from '../../../../core/models/calls/oversizeInput.ts';

const SHARE_OF_BUDGET = 0.6;
/** Begins the names of files with what was too long. */
export const CONTEXT_LABEL = 'context';

export interface LeadBlockLimits {
  /** What the model takes in one piece, in estimated tokens. */
  readonly inputBudget: number;
  readonly workFolder: string;
  readonly conversationId: string;
}

export function leadBlock(
  commandContext: string,
  leadIn: string,
  { inputBudget, workFolder, conversationId }: LeadBlockLimits,
): string {
  const block = (commandContext && `${commandContext}\n\n`) + (leadIn && `${leadIn}\n`);
  const budgetChars = Math.floor(inputBudget * SHARE_OF_BUDGET);
  return fitOversizeInput(block, { budgetChars, label: CONTEXT_LABEL, spillDir: workFolder, scope: conversationId })
    .text;
}
