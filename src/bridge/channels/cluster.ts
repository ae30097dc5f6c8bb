// The machines of one team, and jobs that they hand to a page.

export const CLUSTER_CHANNELS = {
  CLUSTER_DISPATCH_TASK: 'cluster:dispatch-task',
  LEGION_FOREGROUND_JOB: 'legion-foreground:job',
  LEGION_FOREGROUND_PROGRESS: 'legion-foreground:progress',
  LEGION_FOREGROUND_COMPLETE: 'legion-foreground:complete',

  // pushed to pages
  CLUSTER_STATUS_CHANGED: 'cluster:status-changed',
  CLUSTER_NODE_JOINED: 'cluster:node-joined',
  CLUSTER_NODE_LEFT: 'cluster:node-left',
  CLUSTER_LEADER_CHANGED: 'cluster:leader-changed',
  CLUSTER_INBOUND_TASK_RECEIVED: 'cluster:inbound-task-received',
  CLUSTER_INBOUND_TASK_RESULT: 'cluster:inbound-task-result',
  CLUSTER_OUTBOUND_TASK_RESULT: 'cluster:outbound-task-result',
  LEGION_FOREGROUND_EVENT: 'legion-foreground:event',
} as const;
