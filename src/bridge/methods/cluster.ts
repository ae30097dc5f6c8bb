// The machines of one team, and the hand-over of an automatic job to a workbench page.

import { copied, fieldAndMore, fields, type MethodGroup, planned } from './row.ts';

/**
 * Covers the machines of a team with one request, clusterDispatchTask, and seven messages to
 * listen for. Results have two listeners, one for inbound and one for outbound tasks, so a page
 * that watches both directions needs both.
 */
export const clusterMethods = {
  clusterDispatchTask: planned.ask('CLUSTER_DISPATCH_TASK', copied),
  onClusterStatusChanged: planned.hear('CLUSTER_STATUS_CHANGED'),
  onClusterNodeJoined: planned.hear('CLUSTER_NODE_JOINED'),
  onClusterNodeLeft: planned.hear('CLUSTER_NODE_LEFT'),
  onClusterLeaderChanged: planned.hear('CLUSTER_LEADER_CHANGED'),
  onClusterInboundTaskReceived: planned.hear('CLUSTER_INBOUND_TASK_RECEIVED'),
  onClusterInboundTaskResult: planned.hear('CLUSTER_INBOUND_TASK_RESULT'),
  onClusterOutboundTaskResult: planned.hear('CLUSTER_OUTBOUND_TASK_RESULT'),
} satisfies MethodGroup;

/**
 * Calls about a job carry its key, which joins job, progress and complete. progress adds a phase;
 * complete uses fieldAndMore in place of fields, so its request is not limited to a fixed list of
 * names.
 */
export const legionForeground = {
  onEvent: planned.hear('LEGION_FOREGROUND_EVENT'),
  job: planned.ask('LEGION_FOREGROUND_JOB', fields('key')),
  progress: planned.ask('LEGION_FOREGROUND_PROGRESS', fields('key', 'phase')),
  complete: planned.ask('LEGION_FOREGROUND_COMPLETE', fieldAndMore('key')),
} satisfies MethodGroup;
