// Makes tasks of a goal for pages. Whoever asked sees the steps grow; other windows learn of it too, for people may close one
// meanwhile.

import { CodedError } from '../../../base/codedError.ts';
import { list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { broadcast, send } from '../../../bridge/pushes.ts';
import type { GenerationProgress } from '../../../bridge/requests/workflows.ts';
import { newGenerationId } from '../../workflow/generation/register.ts';
import { createTaskFromGoal, type GoalNeeds } from './createTasks.ts';

/**
 * Answers one request with the finished tasks, and meanwhile pushes on two channels: detailed
 * progress to the window that asked, and coarse stages to the windows at large.
 */
export function registerTasksFromGoal({ handle }: Registrar, needs: GoalNeeds): void {
  handle('WORKSPACE_TASK_CREATE_FROM_GOAL', async (asked, window) => {
    const goal = text(asked.goal).trim();
    if (goal === '') throw new CodedError('EMPTY_REQUIREMENT', t('请描述要做的事'));
    // An id that the page sent is kept, so the page can match pushes to its own request; an empty
    // one gets a new id.
    const generationId = text(asked.generationId) || newGenerationId();
    const request = {
      ...{ goal, generationId },
      additions: list(asked.additions).filter((words) => typeof words === 'string'),
      departmentId: text(asked.departmentId),
      regenerate: asked.regenerate === true,
    };
    const tell = (progress: Omit<GenerationProgress, 'generationId'>) =>
      send(window, 'WORKFLOW_GENERATE_PROGRESS', { generationId, ...progress });
    const stage = { generationId, goal };
    // Requirements arrive without a count of their own, so they repeat the last one: after steps
    // with 1200 characters, their progress says 1200 too.
    let chars = 0;
    const made = await createTaskFromGoal(needs, request, {
      onSteps(task, written, preview) {
        chars = written;
        tell({ chars, task, ...(preview && { preview }) });
        // Without a node there is nothing to draw, so the design stage is held back while the
        // asking window already hears the count.
        if (!preview?.nodes.length) return;
        broadcast('CONVERSATION_HANDOFF_STAGE', { ...stage, stage: 'design', chars, task, preview });
      },
      onRequirements: (requirements) => tell({ chars, requirements }),
      onRestart: () => tell({ chars: 0, regenerating: true }),
      onFailure: (error) => broadcast('CONVERSATION_HANDOFF_STAGE', { ...stage, stage: 'failed', error }),
      onCancel: () => broadcast('CONVERSATION_HANDOFF_STAGE', { ...stage, stage: 'cancelled' }),
    });
    // Reached only when the creation resolves; if it rejects, the error goes to the caller and no
    // created stage is sent.
    broadcast('CONVERSATION_HANDOFF_STAGE', { ...stage, stage: 'created', made });
    return made;
  });
}
