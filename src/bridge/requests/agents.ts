// AI employees, and stopping what they do.

export interface AgentRequests {
  /** In the current language, the general assistant first. */
  EXPERT_LIST: { gets: readonly ListedExpert[] };
  /** Also fine when nothing ran. */
  CONTROL_CANCEL: { asks: ControlTarget; gets: ControlResult };
}

export interface ListedExpert {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  /** The business direction. */
  readonly department: string;
  readonly icon?: string;
  /** Made or installed by the user. */
  readonly custom: boolean;
}

export interface ControlTarget {
  readonly kind: 'conversation';
  readonly conversationId: string;
}

export interface ControlResult {
  readonly ok: boolean;
  readonly code?: string;
  /** For people. */
  readonly message?: string;
}
