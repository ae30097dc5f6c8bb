// What AI employees are doing at the moment, in whatever feature.

export interface ActivityRequests {
  AGENT_ACTIVITY_GET: { gets: ActivityStatus };
}

export interface ActivityPushes {
  /** Whenever something that people see of it has changed. */
  AGENT_ACTIVITY_CHANGED: ActivityStatus;
}

export type ActivityPhase = 'waiting' | 'working' | 'thinking' | 'done' | 'error';
export type ActivitySource = 'conv' | 'task' | 'wf' | 'studio' | 'approval';

export interface ActivityStatus {
  readonly phase: 'waiting' | 'working' | 'done' | 'idle';
  /** How many think or work. */
  readonly activeCount: number;
  /** How many answers people owe. */
  readonly waitingCount: number;
  /** Of what was touched last among those that wait, or that work. */
  readonly label?: string;
  readonly updatedAt: number;
  /** In the order in which they began. */
  readonly sessions: readonly ActivityEntry[];
}

export interface ActivityEntry {
  readonly key: string;
  readonly phase: ActivityPhase;
  readonly source: ActivitySource;
  readonly updatedAt: number;
  /** For people; absent when only an id is known. */
  readonly name?: string;
  readonly detail?: string;
  /** `ref` leads to its place. */
  readonly navigable?: true;
  readonly ref: ActivityRef;
}

/** Where it goes on. */
export interface ActivityRef {
  readonly conversationId?: string;
  readonly sessionId?: string;
  readonly runId?: string;
  readonly groupSessionId?: string;
  readonly workspaceId?: string;
  readonly departmentId?: string;
  readonly taskId?: string;
  readonly workflowId?: string;
  readonly draftId?: string;
}
