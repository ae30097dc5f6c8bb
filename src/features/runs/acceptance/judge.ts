// The whole judgement of a step's result by a model. Whether it is due says `modelAcceptanceEnabled`; what it came to,
// `statusOf` and `makeVerdict`.

import { type AcceptanceOptions, confirmFailure, type ParsedAcceptance, runAcceptance } from './acceptance.ts';
import { acceptanceEvidence, type JudgedStep } from './evidence.ts';
import { groundUnusedInputs, presumedOnlyAsNotes } from './grounding.ts';

/** Nothing when no model could tell: the step counts as not checked. */
export async function judgeStep(
  chat: (prompt: string) => Promise<string>,
  step: JudgedStep,
  options?: AcceptanceOptions,
): Promise<ParsedAcceptance | undefined> {
  const evidence = await acceptanceEvidence(step);
  const judge = async () => {
    const parsed = await runAcceptance(chat, evidence, options);
    const grounded = parsed && groundUnusedInputs(parsed, step.upstreamFiles);
    return grounded && presumedOnlyAsNotes(grounded, step.checklist?.items ?? []);
  };
  const first = await judge();
  return first && confirmFailure(first, judge);
}
