// What pages ask of a task's checklist.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import { checklistOfTask, readSourceText, updateChecklist } from './files.ts';
import { keepChecklistRef, requirementsRootForTask, type TaskRequirementNeeds } from './taskRequirements.ts';

/** More than anybody reads in a window. */
const SOURCE_TEXT_MAX_CHARS = 400_000;
/**
 * Characters a page gets at most of an error's text.
 */
const ERROR_MAX = 300;

export function registerLongTaskRequirementsHandlers({ handle }: Registrar, needs: TaskRequirementNeeds): void {
  const { tasks, log } = needs;

  handle('WORKSPACE_TASK_REQUIREMENTS_GET', (payload) => {
    validatePayload(payload, 'WORKSPACE_TASK_REQUIREMENTS_GET', { taskId: 'string' });
    const checklist = checklistOfTask(tasks.findTaskLocation(payload.taskId)?.task);
    if (!checklist) return null;
    // Only a literal true reads the source text, so a page that leaves includeSource out gets the
    // checklist alone. It gets the same when no text can be had.
    const source = payload.includeSource === true ? readSourceText(checklist) : undefined;
    return source === undefined ? checklist : { ...checklist, sourceText: headOf(source, SOURCE_TEXT_MAX_CHARS) };
  });

  handle('WORKSPACE_TASK_REQUIREMENTS_UPDATE', async (payload) => {
    const required = { taskId: 'string', baseVersion: 'number' } as const;
    validatePayload(payload, 'WORKSPACE_TASK_REQUIREMENTS_UPDATE', required);
    const { taskId, baseVersion, items } = payload;
    const missing = { ok: false, error: t('找不到该任务') } as const;
    // This lookup serves an early refusal and the search for the folder. The task may be deleted
    // or changed during the wait for that folder, so nothing is written on the strength of this
    // result.
    const asked = tasks.findTaskLocation(taskId);
    if (!asked) return missing;
    try {
      const root = await requirementsRootForTask(needs, asked.task);
      // From here on without a wait: of two edits of one version, one wins and the other one hears of it.
      const location = tasks.findTaskLocation(taskId);
      if (!location) return missing;
      // A task without a workflow gives an empty set here, since new Set(undefined) has no
      // members.
      const nodeIds = new Set(location.task.workflowDef?.nodes.map(({ id }) => id));
      const edited = updateChecklist(root, checklistOfTask(location.task), { baseVersion, items }, nodeIds);
      if (!edited.ok) return edited;
      // The edit is written before the task points at it. When updateChecklist refuses or throws,
      // this line isn't reached, and the version that counted before goes on counting.
      keepChecklistRef(needs, location, edited);
      const { version, itemCount } = edited.ref;
      log.info('longTask', '需求清单已改（新版本）', { taskId, version, itemCount });
      return { ok: true, version };
    } catch (error) {
      return { ok: false, error: headOf(userFacingError(error, t('保存失败')), ERROR_MAX) };
    }
  });
}
