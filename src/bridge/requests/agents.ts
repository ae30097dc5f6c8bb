// AI employees, and stopping what they do.

export interface AgentRequests {
  /** In the current language, the general assistant first. */
  EXPERT_LIST: { gets: readonly ListedExpert[] };
  EXPERT_CREATE: {
    asks: ExpertDraft & {
      /** The business direction. */
      readonly department?: string;
    };
    gets: ExpertAnswer;
  };
  /** Only those that the user made. What isn't given stays. */
  EXPERT_UPDATE: { asks: Partial<ExpertDraft> & { readonly roleId: string }; gets: ExpertAnswer };
  /** Chats with the employee stay. */
  EXPERT_DELETE: {
    asks: { readonly roleId: string };
    gets: { readonly ok: boolean; readonly deletedId?: string; readonly message?: string };
  };
  /** Running replies may end first. Answered when the service is there again, or isn't. */
  AGENT_SERVICE_RESTART: { asks: AgentRestartRequest; gets: AgentRestartResult };
  /** Also fine when nothing ran. */
  CONTROL_CANCEL: { asks: ControlTarget; gets: ControlResult };
  CONTROL_PAUSE: { asks: ControlTarget; gets: ControlResult };
  CONTROL_RESUME: { asks: ControlTarget; gets: ControlResult };
  /** The step that is at work begins anew. */
  CONTROL_RETRY: { asks: ControlTarget; gets: ControlResult };
  /** A session like this one that knows nothing yet. */
  CONTROL_FORK: { asks: { readonly target: ControlTarget; readonly newRoleId?: string }; gets: ControlResult };
  /** Says something to a run that goes on, or answers its card. */
  CONTROL_INTERJECT: { asks: { readonly target: ControlTarget; readonly message: string }; gets: ControlResult };
}

export interface AgentPushes {
  AGENT_SERVICE_PHASE: AgentServicePhase;
  /** Whatever changed them: a page, a file, an import. */
  EXPERTS_CHANGED: undefined;
}

/** How far a restart of the agents' service has come. */
export type AgentServicePhase =
  | {
      readonly phase: 'draining';
      /** The conversations whose replies it waits for. */
      readonly waiting: readonly string[];
      /** Milliseconds since 1970. */
      readonly at: number;
    }
  | {
      readonly phase: 'restarting' | 'ready';
      /** The conversations whose replies it cut off. */
      readonly interrupted: readonly string[];
      readonly at: number;
    }
  | {
      readonly phase: 'failed';
      readonly interrupted: readonly string[];
      readonly message: string;
      readonly at: number;
    };

export interface AgentRestartRequest {
  /** Waits for nobody. */
  readonly force?: boolean;
  /** At most so long it waits for running replies. */
  readonly drainTimeoutMs?: number;
  /** For the log. */
  readonly reason?: string;
}

export interface AgentRestartResult {
  readonly ok: boolean;
  /** Every reply could end before. */
  readonly drained: boolean;
  /** The conversations whose replies it cut off. */
  readonly interrupted: readonly string[];
  /** For people, after a failure. */
  readonly message?: string;
}

export interface ExpertDraft {
  readonly name: string;
  /** In one sentence. */
  readonly description: string;
  /** What the employee knows and how it works. */
  readonly systemPrompt: string;
  /** An emoji. */
  readonly icon?: string;
  /** Names of skills; absent or empty means all. */
  readonly skillWhitelist?: readonly string[];
}

export interface ExpertAnswer {
  readonly ok: boolean;
  readonly id?: string;
  /** As it is known from now on. */
  readonly role?: ListedExpert | null;
  /** For people, when it was refused. */
  readonly message?: string;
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
  /** Absent where it can't be copied. */
  readonly systemPrompt?: string;
  /** Names of skills; empty means all. */
  readonly skillWhitelist?: readonly string[];
  /** The model that it alone talks with: a brain profile or one of the user's own channels. */
  readonly profileId?: string;
}

export interface ControlTarget {
  /** "node" stands for its run. */
  readonly kind: 'conversation' | 'run' | 'node' | 'session';
  readonly conversationId?: string;
  readonly runId?: string;
  readonly sessionId?: string;
}

export interface ControlResult {
  readonly ok: boolean;
  readonly code?: string;
  /** For people. */
  readonly message?: string;
  readonly newSessionId?: string;
}
