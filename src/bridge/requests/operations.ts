// What agents have left running on this computer, such as a development server.

export interface OperationRequests {
  /** Of other accounts on this device only what still runs. */
  PROCESSES_LIST: { gets: readonly AgentProcess[] };
  /** With all that it has started. */
  PROCESSES_STOP: { asks: { readonly id: string }; gets: ProcessStopResult };
}

export interface AgentProcess {
  readonly id: string;
  readonly pid: number;
  readonly command: string;
  readonly cwd?: string;
  /** Milliseconds since 1970. */
  readonly startedAt?: number;
  readonly status: 'running' | 'exited';
  /** The chat for which it was started. */
  readonly conversationId?: string;
  /** It runs, but the agent that started it is gone. */
  readonly leftover?: boolean;
  readonly otherAccount?: boolean;
}

export interface ProcessStopResult {
  readonly ok: boolean;
  /** For people. */
  readonly message?: string;
}
