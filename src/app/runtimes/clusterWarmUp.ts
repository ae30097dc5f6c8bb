// A machine that joins the cluster gets a trifle to do, so that its first real work doesn't wait for its start.

import { randomUUID } from 'node:crypto';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { GENERAL_ASSISTANT } from '../../features/conversations/conversation.ts';

interface JoinedNode {
  readonly nodeId: string;
  readonly roles: readonly string[];
}

export interface WarmUpNeeds {
  readonly cluster: {
    getSelf(): { readonly nodeId: string; readonly deploymentRole?: string };
    dispatchTask(dispatch: object): Promise<unknown>;
  };
  readonly shouldPrewarmClusterNode: (ownRole: string | undefined, roles: readonly string[]) => boolean;
  readonly log: Log;
}

/** Gives what hears of each machine that joins. None gets it twice, not even when it failed. */
export function warmUpJoinedNodes({ cluster, log, shouldPrewarmClusterNode }: WarmUpNeeds) {
  const warmed = new Set<string>();
  return async ({ nodeId, roles }: JoinedNode): Promise<void> => {
    const self = cluster.getSelf();
    if (!nodeId || nodeId === self.nodeId || warmed.has(nodeId)) return;
    if (!shouldPrewarmClusterNode(self.deploymentRole, roles)) return;
    warmed.add(nodeId);
    try {
      await cluster.dispatchTask({
        taskId: randomUUID(),
        idempotencyKey: randomUUID(),
        targetNodeId: nodeId,
        roleId: 'cluster.warmup',
        priority: 'low',
        // Older machines take it for ordinary work.
        payload: { roleId: GENERAL_ASSISTANT, prompt: '预热,只回复 ok' },
      });
      log.info('cluster', '新员工节点已预热', { nodeId });
    } catch (error) {
      log.warn('cluster', '预热派发失败(非阻塞)', { nodeId, error: messageOf(error) });
    }
  };
}
