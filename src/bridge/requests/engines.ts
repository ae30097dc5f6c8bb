// The engines that employees run on, and what the application's own engine does without a chat.

export interface EngineRequests {
  /** Each is looked at anew. */
  ENGINE_LIST: { gets: readonly EngineRow[] };
  /** It serves whoever isn't bound to another; null when there is none. */
  ENGINE_GET_ACTIVE: { gets: ActiveEngine | null };
  /** Another maker's agent, which people may have installed themselves. */
  CLAUDE_CODE_STATUS: { gets: { readonly installed: boolean } };
  ENGINE_SET_ACTIVE: {
    asks: { readonly engineId: string };
    gets: { readonly ok: true; readonly engineId: string; readonly previous?: string | undefined };
  };
  ENGINE_HEALTH: { asks: { readonly engineId: string }; gets: EngineHealth };
  /** What an engine adds to the window; without an id, the active one. */
  ENGINE_GET_UI_COMPONENTS: {
    asks: { readonly engineId?: string };
    gets: readonly Readonly<Record<string, unknown>>[];
  };

  /** Lets several employees work as a document in YAML describes. */
  QUORVANE_COLLAB_RUN: {
    asks: {
      readonly yaml: string;
      /** How the steps' results become one. */
      readonly reducer?: string;
      readonly stopOnError?: boolean;
      readonly maxWorkers?: number;
      readonly workingDirectory?: string;
    };
    gets: CollabResult;
  };
  QUORVANE_COLLAB_VALIDATE: {
    asks: { readonly yaml: string };
    gets: { readonly valid: boolean; readonly errors?: readonly string[] };
  };
  /** Hands one goal to an employee. */
  QUORVANE_DELEGATE: {
    asks: {
      readonly goal: string;
      readonly context?: string;
      readonly role?: string;
      /** An empty list means no tools. */
      readonly toolsets?: readonly string[];
      readonly maxIterations?: number;
      readonly contextMode?: string;
      readonly model?: string;
      readonly workingDirectory?: string;
    };
    gets: DelegationResult;
  };

  /** Those of the paths in a reply that are files of the conversation's folder. */
  OUTPUT_FILES_INSPECT: {
    asks: { readonly conversationId: string; readonly paths: readonly string[] };
    gets: readonly OutputFile[];
  };
}

export interface EngineHealth {
  readonly healthy: boolean;
  /** For people. */
  readonly message: string;
  readonly latencyMs?: number;
  /** Milliseconds since 1970; 0 before the first check. */
  readonly lastCheckedAt: number;
}

export interface ActiveEngine {
  readonly engineId: string;
  readonly displayName: string;
  readonly capabilities: Readonly<Record<string, unknown>>;
}

export interface EngineRow extends ActiveEngine {
  /** "agent", or what else it is: then it only gives access to models. */
  readonly kind: string;
  readonly health: EngineHealth;
}

export interface CollabResult {
  readonly runnerType: string;
  readonly steps: readonly CollabStep[];
  readonly finalOutput: string;
  readonly totalDurationSeconds: number;
  readonly successCount: number;
  readonly errorCount: number;
}

export interface CollabStep extends StepFigures {
  readonly taskIndex: number;
  readonly stepName: string;
  readonly status: 'ok' | 'skipped' | 'error';
  readonly summary: string;
  readonly durationSeconds?: number;
  readonly toolTrace?: unknown;
}

/** As the engine gives them. */
export interface StepFigures {
  readonly apiCalls?: number;
  readonly exitReason?: unknown;
  readonly model?: unknown;
  readonly tokens?: unknown;
}

export interface DelegationResult extends StepFigures {
  readonly status: 'ok' | 'error';
  readonly summary: string;
  readonly durationSeconds?: number;
  /** For people. */
  readonly errorMessage?: string;
}

export interface OutputFile {
  readonly path: string;
  /** In bytes. */
  readonly size: number;
  /** Milliseconds since 1970. */
  readonly mtimeMs: number;
}
