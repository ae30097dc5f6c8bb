// The checklists of tasks: what their goals demand, and which step sees to what.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import { recheckChecklistAfterRegenerate } from '../../features/tasks/requirements/recheck.ts';
import { registerLongTaskRequirementsHandlers } from '../../features/tasks/requirements/register.ts';
import type { TaskRequirementNeeds } from '../../features/tasks/requirements/taskRequirements.ts';
import type { WorkflowDefinition } from '../../features/workflow/document/definition.ts';
import { requirementsLlm } from '../../features/workflow/requirements/askModel.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface TaskChecklistNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers'>,
    Omit<TaskRequirementNeeds, 'log'> {
  readonly modelCalls: LlmNeeds;
}

/**
 * What is left in `places` after taking out the three named members goes on to the requirements
 * unchanged; `modelCalls` reaches them only wrapped, as `llm`.
 */
export function answerTaskRequirements({ desktop, handlers, modelCalls, ...places }: TaskChecklistNeeds) {
  const { log } = desktop;
  // The handlers and the recheck share this object, so both work on the same places and ask the
  // same model.
  const needs = { ...places, log, llm: requirementsLlm(modelCalls) };
  registerLongTaskRequirementsHandlers(handlers, needs);
  return {
    // A recheck that rejects is logged and resolves to 'cleared', so a caller can await it without
    // a catch of its own.
    recheckChecklist: (taskId: string, workflow: WorkflowDefinition) =>
      recheckChecklistAfterRegenerate(needs, taskId, workflow).catch((error: unknown) => {
        // The task has its new steps all the same.
        log.warn('longTask', '换了工作流，但没能核对需求清单', { taskId, error: messageOf(error) });
        // `as const` keeps the type at the literal 'cleared' instead of widening it to string.
        return 'cleared' as const;
      }),
  };
}
