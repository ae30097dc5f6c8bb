// What the agent may do in a turn, and how hard it thinks. Read anew for every turn; never fails.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import type { ThinkingLevel } from '../../../bridge/vocabulary/thinking.ts';
import { type CompanyRules, namesIn } from '../../../core/accounts/companyRules.ts';
import { modeWithin } from '../../../core/approvals/companyModes.ts';
import { type ConversationMode, isConversationMode } from '../../../core/approvals/modes.ts';
import type { TurnOptions } from '../../../core/engines/protocol/turnFields.ts';
import { capabilitiesOf } from '../../../core/models/catalog/registry.ts';
import { clampThinkingLevel, taskThinking } from '../../../core/models/settings/thinking.ts';
import type { SettingsStore } from '../../../core/settings/settingsStore.ts';
import { isConversationId } from '../conversation.ts';
import { sandboxModeForConversationMode } from './experimental.ts';
import { approvalPolicyForMode, disabledToolsForMode, modeConstraintDirective } from './modeRules.ts';
import type { RuntimeState } from './runtimeState.ts';

/** What is known of a session's turns. */
export interface TurnSetting {
  /**
   * Once isConversationId accepts it, the conversation's own mode and chosen level hold, and
   * `permissionMode` isn't looked at.
   */
  readonly conversationId?: string;
  readonly model?: string;
  readonly provider?: string;
  /** A bare question to the model. */
  readonly plainCompletion?: boolean;
  /** What the turns are for, such as "single_chat". */
  readonly thinkingTask?: string;
  /** The mode of turns without a conversation. */
  readonly permissionMode?: string;
}

export interface TurnRuntimeOptions
  extends Pick<
    TurnOptions,
    'approvalPolicy' | 'blockedCapabilities' | 'sandboxMode' | 'disabledTools' | 'reasoningEffort' | 'maxIterations'
  > {
  /**
   * Undefined when there is no conversation and the caller named no valid mode, and for plain
   * completions; no approval policy is given then either.
   */
  readonly mode?: ConversationMode;
  readonly reasoningSource?: 'user' | 'task-default';
  /** Tells the agent what its mode means. */
  readonly modeDirective: string;
}

export interface TurnOptionsNeeds {
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState' | 'wantedThinkingLevel'>;
  readonly settings: Pick<SettingsStore, 'get'>;
  readonly company: Pick<CompanyRules, 'decisionOn'>;
  /** Tools that one conversation does without. */
  readonly hiddenTools?: (conversationId: string) => readonly string[];
  readonly log: Log;
}

export type ResolveTurnRuntimeOptions = (turn: TurnSetting) => TurnRuntimeOptions;

/** How often the agent may go back to the model in turns that only put material into words. */
const TASK_MAX_ITERATIONS: Readonly<Record<string, number>> = { pm_summary: 30, json_output: 30 };

/**
 * Binds the needs once; modes, chosen levels and company decisions are asked for inside the
 * returned function, so nothing is kept from one turn to the next.
 */
export function turnOptionsResolver(needs: TurnOptionsNeeds): ResolveTurnRuntimeOptions {
  const { runtimeState, settings, company } = needs;

  /** Where the company doesn't allow what the caller wants, the next stricter mode holds. */
  const modeWithoutConversation = (wanted: string | undefined): ConversationMode | undefined => {
    if (!isConversationMode(wanted)) return undefined;
    // Just the allowed modes are taken from this state; the mode itself comes from the caller.
    // With plan and craft allowed, a wanted expert becomes craft.
    const { allowed } = runtimeState.getConversationModeState('');
    return modeWithin(allowed, wanted);
  };

  // Shared by turns with and without a conversation. Without a mode there is no policy and the
  // sandbox is judged as for craft, but the company's closed tools still apply. The Set keeps a
  // tool that several sources name from being listed twice.
  const optionsOf = (mode: ConversationMode | undefined, hiddenTools: readonly string[]) => ({
    mode,
    ...(mode && approvalPolicyForMode(mode)),
    modeDirective: mode ? modeConstraintDirective(mode) : '',
    sandboxMode: sandboxModeForConversationMode(settings, mode ?? 'craft').sandboxMode,
    disabledTools: [
      ...new Set([
        ...(mode ? disabledToolsForMode(mode) : []),
        ...namesIn(company.decisionOn('closedTools')),
        ...hiddenTools,
      ]),
    ],
  });

  return (turn) => {
    const { conversationId, thinkingTask, permissionMode } = turn;
    // Has to come first: a plain completion may carry a conversation id too, and would otherwise
    // get that conversation's tools, policy and chosen level.
    if (turn.plainCompletion) return { modeDirective: '', ...taskEffort(thinkingTask ?? 'plain_completion', turn) };
    // Here the effort and the limit on iterations are set only if the caller names a task;
    // otherwise both are left out.
    if (!isConversationId(conversationId)) {
      return present<TurnRuntimeOptions>({
        ...optionsOf(modeWithoutConversation(permissionMode), []),
        ...(thinkingTask && { ...taskEffort(thinkingTask, turn), maxIterations: TASK_MAX_ITERATIONS[thinkingTask] }),
      });
    }
    const { mode } = runtimeState.getConversationModeState(conversationId);
    // Plan mode outranks the caller's task, for the effort and for the limit below. A json_output
    // turn gets 30 iterations in craft, but in plan it counts as 'plan_mode', which has no entry
    // in TASK_MAX_ITERATIONS.
    const task = mode === 'plan' ? 'plan_mode' : (thinkingTask ?? 'single_chat');
    // A level that the user chose replaces the task's effort, while the limit on iterations still
    // follows the task.
    const chosen = runtimeState.wantedThinkingLevel(conversationId);
    return present<TurnRuntimeOptions>({
      ...optionsOf(mode, hiddenToolsOf(conversationId, needs)),
      ...(chosen ? chosenEffort(chosen, turn) : taskEffort(task, turn)),
      maxIterations: TASK_MAX_ITERATIONS[task],
    });
  };
}

type Effort = Pick<TurnRuntimeOptions, 'reasoningEffort' | 'reasoningSource'>;

/**
 * Clamps to the model of this turn, because the stored level may have been chosen while the
 * conversation used another one.
 */
const chosenEffort = (level: ThinkingLevel, { model = '', provider = '' }: TurnSetting): Effort => ({
  reasoningEffort: clampThinkingLevel(level, capabilitiesOf(model, provider)),
  reasoningSource: 'user',
});

/**
 * A turn without a model or provider is looked up with empty names rather than refused.
 */
function taskEffort(task: string, { model = '', provider = '' }: TurnSetting): Effort {
  const { level, source } = taskThinking(task, model, provider);
  return { reasoningEffort: level, reasoningSource: source };
}

/**
 * An error costs just the conversation's own hidden tools: it is logged and an empty list
 * returned, so the turn goes on, and optionsOf still adds the tools closed by the mode and the
 * company.
 */
function hiddenToolsOf(conversationId: string, { hiddenTools, log }: TurnOptionsNeeds): readonly string[] {
  try {
    return hiddenTools?.(conversationId) ?? [];
  } catch (error) {
    log.warn('conversations', `Hidden tools not readable: ${messageOf(error)}`);
    return [];
  }
}
