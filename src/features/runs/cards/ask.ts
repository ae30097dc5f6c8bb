// Puts a card with fixed options before a person, and reads any answer as one of them: a click, a yes or no, or words.

import type { HumanConfirmRequest } from '../../../bridge/requests/tasks.ts';
import { GOVERNANCE_OPTION_APPROVES, type GovernanceOption } from '../../../bridge/vocabulary/longTaskCards.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import type { CardIo } from './cardIo.ts';
import { raiseCard } from './raise.ts';

export interface CardSpec<Option extends GovernanceOption = GovernanceOption> {
  /** A step's id, or one of the run's own cards. */
  readonly cardId: string;
  readonly nodeName: string;
  readonly source: 'acceptance_failed' | 'breaker' | 'upstream_skipped';
  readonly question: string;
  readonly detail?: string | undefined;
  /** In the order in which they are offered. */
  readonly options: readonly Option[];
  /** What a plain yes and a plain no stand for. */
  readonly approveChoice: Option;
  readonly rejectChoice: Option;
  /** What words without an option stand for, when they come with this kind of answer. */
  readonly textChoice?: Option | undefined;
  readonly textWhenApproved?: boolean | undefined;
  /** What counts when nobody answers. */
  readonly unattended?: { readonly choice: Option; readonly label: string; readonly action?: string } | undefined;
  /** Stops the run, and with it the waiting. */
  readonly signal?: AbortSignal | undefined;
}

export interface CardAnswer<Option extends GovernanceOption = GovernanceOption> {
  readonly choice: Option;
  /** Empty when nothing was written. */
  readonly reply: string;
  /** Nobody answered. */
  readonly unattended?: true;
}

/** A run that is stopped meanwhile counts as a no. */
export async function askCard<Option extends GovernanceOption>(
  io: CardIo,
  spec: CardSpec<Option>,
): Promise<CardAnswer<Option>> {
  const { cardId, nodeName, signal } = spec;
  return interpretAnswer(spec, await raiseCard(io, { cardId, nodeName, card: faceOf(spec), signal }));
}

function faceOf({ question, detail, options, source, unattended }: CardSpec): Omit<HumanConfirmRequest, 'nodeId'> {
  return {
    question,
    ...(detail && { detail }),
    options: [...options],
    source,
    ...(unattended && {
      unattended: {
        approved: GOVERNANCE_OPTION_APPROVES[unattended.choice],
        selectedOption: unattended.choice,
        label: unattended.label,
        ...(unattended.action && { action: unattended.action }),
      },
    }),
  };
}

export function interpretAnswer<Option extends GovernanceOption>(
  spec: Pick<CardSpec<Option>, 'options' | 'approveChoice' | 'rejectChoice' | 'textChoice' | 'textWhenApproved'>,
  answer: boolean | HumanDecision | undefined,
): CardAnswer<Option> {
  const decision = typeof answer === 'object' ? answer : { approved: answer === true };
  const approved = decision.approved === true;
  const reply = decision.reply?.trim() ?? '';
  const selected = spec.options.find((option) => option === decision.selectedOption?.trim());
  if (selected) return { choice: selected, reply, ...(decision.unattended && { unattended: true }) };
  if (reply && spec.textChoice && approved === spec.textWhenApproved) return { choice: spec.textChoice, reply };
  return { choice: approved ? spec.approveChoice : spec.rejectChoice, reply };
}
