// Lets the helpers of an employee share a step's work: what the engine needs for that, for one run.

import { SERVICE_PATHS } from '../../../../agent/contract.ts';
import { record } from '../../../base/loose.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { WorkflowExecutors } from '../engine/executors.ts';
import type { DynamicRunNeeds } from './needs.ts';
import { localDynamicRunSalvaged } from './salvage.ts';
import { serviceClient } from './service.ts';

/** The run whose steps are shared. What are functions is asked when helpers begin. */
export interface SharingRun {
  readonly workflow: WorkflowDefinition;
  /** The chat whose mode and rules count. */
  readonly conversationId?: (() => string | undefined) | undefined;
  /** Otherwise the chat's own. */
  readonly permissionMode?: (() => ConversationMode | undefined) | undefined;
  /** Where the helpers work: the run's own folder, and it is there. */
  readonly workFolder: () => Promise<string>;
}

export type ScaleOutMembers = Required<
  Pick<WorkflowExecutors, 'boardDrop' | 'boardRead' | 'boardWrite' | 'dynamicRun' | 'scaleOutEnabled'>
>;

export function buildScaleOutExecutors(needs: DynamicRunNeeds, run: SharingRun): ScaleOutMembers {
  const address = (board: string) => `${SERVICE_PATHS.boards}/${encodeURIComponent(board)}`;
  return {
    // One that starts, or comes back after a crash, is waited for.
    scaleOutEnabled: () => (needs.service()?.getStatus() ?? 'unavailable') !== 'unavailable',
    async dynamicRun(request) {
      const node = run.workflow.nodes.find(({ id }) => id === request.approvalContext.nodeId);
      return localDynamicRunSalvaged(needs, {
        ...request,
        approvalContext: {
          ...request.approvalContext,
          conversationId: run.conversationId?.(),
          permissionMode: run.permissionMode?.(),
        },
        roleId: node?.config?.roleId ?? GENERAL_ASSISTANT,
        folder: await run.workFolder(),
      });
    },
    boardRead: async (board) => record(record(await serviceClient(needs).getRaw(address(board))).entries),
    boardWrite: async (board, key, text) => void (await serviceClient(needs).postRaw(address(board), { key, text })),
    boardDrop: async (board) => void (await serviceClient(needs).deleteRaw(address(board))),
  };
}
