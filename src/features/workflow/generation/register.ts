// Writes workflows for pages. Whoever asked sees the workflow grow, may add words meanwhile, and may stop it.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { send } from '../../../bridge/pushes.ts';
import type { GenerationProgress } from '../../../bridge/requests/workflows.ts';
import type { RoleCatalogEntry } from '../../conversations/roles/relevantRoles.ts';
import { type PreflightNeeds, workflowPreflight } from '../checks/preflight.ts';
import type { WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { type GenerationNeeds, generateWorkflowDef, taskNameOf } from './generate.ts';
import { cancelGeneration, interjectGeneration, runGenerationWithInterject } from './interjection.ts';
import { randomText } from './summaryStep.ts';

/** The machines of a team that can take work. */
export interface TeamMachines {
  readonly onlineMachineIds: () => readonly string[];
}

export interface WorkflowWritingNeeds extends GenerationNeeds {
  /** All employees that a workflow may use. */
  readonly roles: () => readonly Partial<RoleCatalogEntry>[];
  readonly preflight: PreflightNeeds;
  /** Nothing while this computer works alone. */
  readonly team?: () => TeamMachines | undefined;
}

const STILL_THERE_AFTER_MS = 600;

/**
 * The last part has at most six characters, and fewer for a short fraction: with `now` 1000 and
 * `rng` giving 0.5, which is 0.i in base 36, the id is wfgen_1000_i.
 */
export const newGenerationId = (now = Date.now(), rng = Math.random): string => `wfgen_${now}_${randomText(rng, 6)}`;

export function registerWorkflowWriting({ handle }: Registrar, needs: WorkflowWritingNeeds): void {
  handle('WORKFLOW_GENERATE', async ({ requirement, mode }, window) => {
    const goal = text(requirement).trim();
    if (goal === '') throw new CodedError('EMPTY_REQUIREMENT', t('请描述要做的事'));
    // Anything but 'standard' counts as a cluster, a missing mode too.
    const isCluster = mode !== 'standard';
    const generationId = newGenerationId();
    let isSeen = false;
    const tell = (progress: Omit<GenerationProgress, 'generationId'>) => {
      // A bare `{ chars: 0 }` has one key and leaves `isSeen` false. Written characters or a
      // second key, such as `regenerating`, set it for good.
      isSeen ||= progress.chars > 0 || Object.keys(progress).length > 1;
      send(window, 'WORKFLOW_GENERATE_PROGRESS', { generationId, ...progress });
    };
    // Tells the page the id before there is any text. Interjecting and cancelling need it while
    // this handler still waits, and the workflow returned at the end carries a different id.
    tell({ chars: 0 });
    // Repeats the zero report once if nothing more was told within 600 ms. `unref` keeps the timer
    // from holding the process open.
    const timer = setTimeout(() => isSeen || tell({ chars: 0 }), STILL_THERE_AFTER_MS).unref();
    try {
      const { result, cancelled } = await runGenerationWithInterject({
        generationId,
        goal,
        // Roles, seat cap and online machines are read inside the callback, so each run gets the
        // current ones. The task name comes from `goal`, not from `merged`, so added words don't
        // change it.
        run: (merged, registerAbort) =>
          generateWorkflowDef(needs, {
            departmentDescription: isCluster ? t('集群分布式工作流') : t('通用动态工作流'),
            requirement: merged,
            quota: needs.preflight.seatCap(),
            taskName: taskNameOf(goal),
            roles: needs.roles(),
            cluster: isCluster ? teamOf(needs) : undefined,
            // Leaves the key out when there is no preview: `preview: undefined` would count as a
            // second key in `tell` and mark a report of zero characters as seen.
            onProgress: (chars, preview) => tell({ chars, ...(preview && { preview }) }),
            registerAbort,
          }),
        onRestart: () => tell({ chars: 0, regenerating: true }),
        onFailure: (error) => {
          throw error;
        },
      });
      // Checked before the result, so that a stop without a result is reported as cancelled and
      // not as failed.
      if (cancelled) throw new CodedError('GENERATION_CANCELLED', t('已停止生成'));
      if (!result) throw new CodedError('WORKFLOW_GENERATE_FAILED', t('生成失败：未能得到可用的工作流'));
      needs.llm.log.info('workflow', '自动编排并行/分发完成', { ...result.parallelStats });
      const now = Date.now();
      const id = `${isCluster ? 'cwf' : 'wf'}_gen_${randomUUID()}`;
      return { ...result.workflow, id, createdAt: now, updatedAt: now };
    } finally {
      // Runs after success, failure and cancellation alike, so no repeated zero report follows the
      // answer.
      clearTimeout(timer);
    }
  });
  handle('WORKFLOW_GENERATE_INTERJECT', ({ generationId, message }) => {
    const words = text(message).trim();
    if (words === '') throw new CodedError('EMPTY_MESSAGE', t('请写下要补充的话'));
    return interjectGeneration(text(generationId), words);
  });
  handle('WORKFLOW_GENERATE_CANCEL', ({ generationId }) => ({ ok: cancelGeneration(text(generationId)) }));
  handle('WORKFLOW_PREFLIGHT', ({ workflow }) => workflowPreflight(needs.preflight, workflowFrom(workflow)));
}

function teamOf({ team }: WorkflowWritingNeeds) {
  const machines = team?.();
  // Without a team the settings are still passed on, with `enabled` false and no machines.
  return { enabled: machines !== undefined, onlineMachineIds: machines?.onlineMachineIds() ?? [] };
}

/** The check itself says which steps can't be read. */
function workflowFrom(given: unknown): WorkflowDefinition {
  const { id, name, nodes, ...rest } = record(given);
  // Version 1 is only a default, since a given `version` is spread over it.
  return { version: 1, ...rest, id: text(id), name: text(name), nodes: list(nodes) as WorkflowNode[] };
}
