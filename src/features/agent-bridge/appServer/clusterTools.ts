// The machines of the user's team, and work for them.

import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { type AppTool, aText, type Outcome, refused } from './appTool.ts';

export interface ClusterNode {
  readonly nodeId: string;
  readonly host: string;
  readonly port: number;
  readonly roles: readonly string[];
  readonly status: string;
  readonly apiVersion: string;
}

/**
 * Missing until the cluster is ready, which the two tools treat differently: listing shows no
 * machines, dispatching refuses.
 */
export interface ClusterNeighbours {
  readonly cluster?: {
    onlineNodes(): readonly ClusterNode[];
    /** The same key twice is the same work. */
    dispatch(work: {
      readonly taskId: string;
      readonly idempotencyKey: string;
      readonly targetNodeId: string;
      readonly roleId: string;
      readonly priority: string;
      readonly payload: { readonly roleId: string; readonly prompt: string };
      readonly memoryScope?: string;
    }): Promise<Loose & { readonly status?: string }>;
  };
}

/**
 * Takes the object whole and reads cluster from it at each call. Taking cluster out here would fix
 * it at what it was when the server was made.
 */
export const clusterTools = (neighbours: ClusterNeighbours): readonly AppTool[] => [
  {
    name: 'list_cluster_nodes',
    description: "The machines of the user's team that are online.",
    properties: {},
    failure: i18nKey('读取集群节点失败'),
    run: () => {
      // Names each field, so that anything else a node carries stays out of the answer.
      const nodes = (neighbours.cluster?.onlineNodes() ?? []).map(
        ({ apiVersion, host, nodeId, port, roles, status }) => ({ nodeId, host, port, roles, status, apiVersion }),
      );
      return { answer: { ok: true, nodes }, summary: t('IM 查询了集群节点（{p0} 台在线）', { p0: nodes.length }) };
    },
  },
  {
    name: 'dispatch_cluster',
    description: 'Gives an employee on another machine of the team something to do.',
    properties: {
      targetNodeId: aText('As list_cluster_nodes gives it'),
      roleId: aText('The employee'),
      prompt: aText('What is to be done'),
      priority: { type: 'string', enum: ['low', 'normal', 'high'] },
      memoryScope: aText('Whose memory counts there'),
    },
    required: ['targetNodeId', 'roleId', 'prompt'],
    failure: i18nKey('派发失败'),
    run: (input) => dispatch(neighbours, input),
  },
];

/**
 * Gives a machine one piece of work and tells people how it went, in both cases with the machine
 * and the employee.
 */
async function dispatch({ cluster }: ClusterNeighbours, input: Loose): Promise<Outcome> {
  // The agent gets a fixed code here, and with no summary people hear nothing of it.
  if (!cluster) return refused('cluster_not_ready');
  const [targetNodeId, roleId, prompt] = [text(input.targetNodeId), text(input.roleId), text(input.prompt)];
  const memoryScope = text(input.memoryScope);
  // One new id serves as the key as well. Two calls of the tool are therefore two pieces of work,
  // even with the same arguments; only a repeat of this one dispatch would count as the same.
  const taskId = randomUUID();
  try {
    // Without a priority the work is sent as normal, and an empty memoryScope is left out
    // altogether rather than sent as an empty text.
    const sent = await cluster.dispatch({
      taskId,
      idempotencyKey: taskId,
      targetNodeId,
      roleId,
      priority: text(input.priority) || 'normal',
      payload: { roleId, prompt },
      ...(memoryScope && { memoryScope }),
    });
    // The fields of the cluster's reply become part of the answer; of these, people's detail has
    // only the status.
    return {
      answer: { ok: true, ...sent },
      summary: t('IM 派活到集群：{targetNodeId} / {roleId}', { targetNodeId, roleId }),
      detail: { targetNodeId, roleId, status: sent.status },
    };
  } catch (failure) {
    // Caught here although answerOf would catch it too: from there the refusal would have no
    // summary, and people would not learn that the dispatch failed.
    const error = messageOf(failure) || t('派发失败');
    const summary = t('IM 派活到集群失败：{targetNodeId} / {roleId}', { targetNodeId, roleId });
    return { ...refused(error), summary, detail: { targetNodeId, roleId, error } };
  }
}
