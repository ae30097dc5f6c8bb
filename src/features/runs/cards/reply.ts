// What people give as an answer to a card, before and after it is read.

import { CodedError } from '../../../base/codedError.ts';
import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';

export interface CardAt {
  readonly runId: string;
  /** The card's id: a step's, or one of the run's own cards. */
  readonly nodeId: string;
}

export interface GivenReply {
  readonly approved: boolean;
  readonly reply?: string | undefined;
  readonly selectedOption?: string | undefined;
  /** Not yet looked at. */
  readonly targetNodeIds?: unknown;
}

/** When it isn't ok, the words are a remark like any other. */
export type ChatAnswer =
  | { readonly ok: true }
  | {
      readonly ok: false;
      /** Several cards wait: nobody can tell which one is meant. */
      readonly ambiguous?: true;
      /** The card still waits: it wants a clear yes or no. */
      readonly undecided?: true;
    };

/** Only timers say that nobody answered, so that isn't among what counts here. */
export function decisionOf({ approved, reply, selectedOption, targetNodeIds }: GivenReply, now: number): HumanDecision {
  const targets = Array.isArray(targetNodeIds) ? [...new Set(targetNodeIds)] : [];
  return present({
    approved: approved === true,
    reply: reply?.trim() || undefined,
    selectedOption: selectedOption?.trim() || undefined,
    respondedAt: now,
    targetNodeIds: targets.length > 0 ? targets : undefined,
  });
}

/** `allowed`: the steps that can be sent back from this card. */
export function assertTargets(targetNodeIds: unknown, allowed: () => readonly string[]): void {
  if (targetNodeIds === undefined) return;
  const ids = Array.isArray(targetNodeIds) ? targetNodeIds : [undefined];
  const legal = new Set<unknown>(ids.length > 0 ? allowed() : []);
  if (ids.every((id) => legal.has(id))) return;
  throw new CodedError('NOT_AN_EARLIER_STEP', t('勾选的退回目标不是这个确认环节之前的步骤，请重新勾选'));
}
