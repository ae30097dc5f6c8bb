// Lets a person act on the turn of an employee in a workflow: add something to it, or break it off and have it run again
// with their feedback. What the turn doesn't take itself is kept for the prompt of the next one.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import { normalizeSteerText } from '../../../core/engines/protocol/warnings.ts';
import type { EngineSession } from '../../../core/engines/session.ts';

/** Ends a turn that is to run again. The marks tell the engine of the workflow. */
export class RerunError extends CodedError {
  readonly __workflowRerun = true;
  readonly __workflowFeedback: string;
  /** "redo": the words are about this step alone; later ones follow all others. */
  readonly __workflowRerunReason: 'interject' | 'redo';

  constructor(feedback: string, reason: RerunError['__workflowRerunReason'] = 'interject') {
    super('TURN_RERUN', t('这一步会按你的意见重新执行'));
    this.__workflowFeedback = feedback;
    this.__workflowRerunReason = reason;
  }
}

export interface ControlledTurn {
  readonly stop: (reason: RerunError) => void;
  readonly session?: Pick<EngineSession, 'steer'>;
  readonly cancel: () => unknown;
}

export interface TurnHandle {
  /** False when the turn is over. */
  abort(feedback: string, reason?: RerunError['__workflowRerunReason']): boolean;
  /** "queued": the text stands in the next prompt. */
  steer(text: string): Promise<'steered' | 'queued' | 'unavailable'>;
}

export interface TurnControl {
  readonly handle: TurnHandle;
  /** To be called once the turn has its session. */
  bind(turn: ControlledTurn): void;
  markSettled(): void;
  /** The agent's receipts. */
  onSteerApplied(text: string): void;
  onSteerNotApplied(text: string): void;
  /** The texts that no turn has taken, each given out once. */
  takeUnmerged(): readonly string[];
}

interface Addition {
  readonly key: string;
  state: 'queued' | 'sending' | 'delivered' | 'applied' | 'consumed';
}

const isPending = ({ state }: Addition): boolean => state !== 'applied' && state !== 'consumed';

export function createTurnControl(): TurnControl {
  const additions: Addition[] = [];
  let turn: ControlledTurn | undefined;
  let isSettled = false;
  let feedback: string | undefined;
  let why: RerunError['__workflowRerunReason'] = 'redo';

  function stopAborted(): void {
    if (!turn || isSettled || feedback === undefined) return;
    turn.stop(new RerunError(feedback, why));
    try {
      turn.cancel();
    } catch {
      // The turn has ended for its workflow already.
    }
  }

  async function offer(addition: Addition, session: Pick<EngineSession, 'steer'>) {
    addition.state = 'sending';
    const outcome = await session.steer(addition.key).catch(() => 'failed' as const);
    // Receipts and the next prompt may have been faster.
    const { state } = addition as Addition;
    if (state === 'applied') return 'steered';
    if (state === 'consumed') return 'queued';
    if (isSettled) return 'unavailable';
    const isTaken = state === 'sending' && (outcome === 'merged' || outcome === 'delivered');
    addition.state = !isTaken ? 'queued' : outcome === 'merged' ? 'applied' : 'delivered';
    return isTaken ? 'steered' : 'queued';
  }

  return {
    handle: {
      abort(given, reason = 'interject') {
        if (isSettled) return false;
        if (reason === 'interject') why = reason;
        feedback = [feedback, given].filter(Boolean).join('\n');
        stopAborted();
        return true;
      },
      async steer(text) {
        const key = normalizeSteerText(text);
        if (!key || isSettled || feedback !== undefined) return 'unavailable';
        const addition: Addition = { key, state: 'queued' };
        additions.push(addition);
        return turn?.session ? offer(addition, turn.session) : 'queued';
      },
    },
    bind(bound) {
      turn = bound;
      stopAborted();
    },
    markSettled() {
      isSettled = true;
    },
    onSteerApplied(text) {
      const applied = normalizeSteerText(text);
      for (const addition of additions) {
        if (isPending(addition) && applied.includes(addition.key)) addition.state = 'applied';
      }
    },
    onSteerNotApplied(text) {
      const refused = normalizeSteerText(text);
      const addition = additions.find((each) => isPending(each) && each.key === refused);
      if (addition) addition.state = 'queued';
    },
    takeUnmerged() {
      const unmerged = additions.filter(isPending);
      for (const addition of unmerged) addition.state = 'consumed';
      return unmerged.map(({ key }) => key);
    },
  };
}
