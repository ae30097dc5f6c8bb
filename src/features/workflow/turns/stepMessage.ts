// The text with which a step goes to its agent: the task, behind what governance has to say this once. The task alone has to fit
// into what the model takes in one piece.

import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import { fitOversizeInput } from '../../../core/models/calls/oversizeInput.ts';
import type { ComingTurns, ComposedTurnMessage } from '../../conversations/context/comingTurns.ts';
import type { TurnTag } from './turn.ts';
import type { TurnBlock, TurnGovernanceHooks } from './turnHooks.ts';

/** It follows the message; all others go before it. */
const SKILL_HINT = 'skill_hint';

export interface StepMessageNeeds {
  readonly comingTurns: Pick<ComingTurns, 'composeTurnMessage' | 'clearTurnEphemeralContext'>;
  readonly log: Pick<Log, 'warn'>;
}

export interface StepMessageOptions {
  readonly sessionId: string;
  readonly roleId: string;
  readonly tag: TurnTag;
  readonly hooks: TurnGovernanceHooks | undefined;
  /** In estimated tokens. */
  readonly inputBudget: number;
}

/**
 * StepWork composes one message per round with the same instance. What a message registered under
 * the session stays until the next compose or the disposal takes it back, so context from one
 * round doesn't reach the next.
 */
export class StepMessages {
  readonly #needs: StepMessageNeeds;
  readonly #options: StepMessageOptions;
  /**
   * Undefined before the first message, after a disposal, and when the last message had no blocks.
   */
  #registered: ComposedTurnMessage['registered'];

  constructor(needs: StepMessageNeeds, options: StepMessageOptions) {
    this.#needs = needs;
    this.#options = options;
  }

  async compose(task: string): Promise<string> {
    const blocks = await this.#blocks();
    // The last round's context goes only after the hook has answered. From here to the end nothing
    // is awaited, so no other code runs between clearing and registering.
    this[Symbol.dispose]();
    // Fitted before the blocks are added, so their length doesn't count against the budget.
    const fitted = this.#fitted(task);
    if (blocks.length === 0) return fitted;
    // A missing or blank hint gives a falsy value here, and the spread below then adds no
    // skillHint.
    const hint = blocks.find(({ id }) => id === SKILL_HINT)?.content.trim();
    const { message, registered } = this.#needs.comingTurns.composeTurnMessage(this.#options.sessionId, fitted, {
      governanceBlocks: blocks.filter(({ id }) => id !== SKILL_HINT),
      ...(hint && { skillHint: `\n\n${hint}` }),
    });
    this.#registered = registered;
    return message;
  }

  [Symbol.dispose](): void {
    this.#needs.comingTurns.clearTurnEphemeralContext(this.#options.sessionId, this.#registered);
    this.#registered = undefined;
  }

  /**
   * Yields an empty list when there are no hooks, the hook returns nothing, or it fails; blank
   * blocks are dropped, so compose can return the bare task.
   */
  async #blocks(): Promise<readonly TurnBlock[]> {
    try {
      const blocks = (await this.#options.hooks?.ephemeralBlocks?.()) ?? [];
      return blocks.filter(({ content }) => content.trim() !== '');
    } catch {
      return []; // the step can do without
    }
  }

  #fitted(task: string): string {
    const { inputBudget: budgetChars, roleId, tag } = this.#options;
    const { nodeId, runId, workingDirectory: spillDir } = tag;
    // A turn without a node gets the label "node-input-turn".
    const label = `node-input-${nodeId ?? 'turn'}`;
    const { spilled, text } = fitOversizeInput(task, { budgetChars, label, ...present({ spillDir }) });
    if (spilled) {
      const { path, totalChars } = spilled;
      const facts = { runId, nodeId, roleId, totalChars, budgetChars, path };
      this.#needs.log.warn('groupRelay', '节点输入超出模型一次能接收的量，全文已另存、只发头尾', facts);
    }
    return text;
  }
}
