// The machines of one team, and the hand-over of an automatic job to a workbench page.

import { ask, copied, fieldAndMore, fields, hear, type MethodGroup } from './row.ts';

export const clusterMethods = {
  clusterDispatchTask: ask('CLUSTER_DISPATCH_TASK', copied),
  onClusterStatusChanged: hear('CLUSTER_STATUS_CHANGED'),
  onClusterNodeJoined: hear('CLUSTER_NODE_JOINED'),
  onClusterNodeLeft: hear('CLUSTER_NODE_LEFT'),
  onClusterLeaderChanged: hear('CLUSTER_LEADER_CHANGED'),
  onClusterInboundTaskReceived: hear('CLUSTER_INBOUND_TASK_RECEIVED'),
  onClusterInboundTaskResult: hear('CLUSTER_INBOUND_TASK_RESULT'),
  onClusterOutboundTaskResult: hear('CLUSTER_OUTBOUND_TASK_RESULT'),
} satisfies MethodGroup;

export const legionForeground = {
  onEvent: hear('LEGION_FOREGROUND_EVENT'),
  job: ask('LEGION_FOREGROUND_JOB', fields('key')),
  progress: ask('LEGION_FOREGROUND_PROGRESS', fields('key', 'phase')),
  complete: ask('LEGION_FOREGROUND_COMPLETE', fieldAndMore('key')),
} satisfies MethodGroup;
