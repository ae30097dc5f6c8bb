// The repair of our own engine, when it doesn't start.

import type { BlockKind, StartFailureCause } from '../../base/errors/engineStart.ts';

export interface EngineRepairRequests {
  /**
   * Somebody met this error, or asks for a repair of their own accord. Answers once the repair has ended; not `handled`: the
   * text tells of something else than an engine that doesn't start.
   */
  ENGINE_REPAIR_RUN: {
    asks: {
      readonly raw: string;
      /** Who reports it. */
      readonly source?: string;
      /** Milliseconds since 1970. */
      readonly occurredAt?: number;
      /** Also right after another repair. */
      readonly force?: boolean;
    };
    gets: { readonly handled: boolean; readonly state: EngineRepairState };
  };
  ENGINE_REPAIR_STATE: { gets: EngineRepairState };
  ENGINE_REPAIR_CANCEL: { gets: true };
  /** The application quits and starts again, unless work is under way that the user wants to go on. */
  ENGINE_REPAIR_RESTART: { gets: true };
  /** False when there is no page from which the application can be had. */
  ENGINE_REPAIR_OPEN_DOWNLOAD: { gets: boolean };
  /** Plays a fault, in development only; without a mode it ends. Whether that was done. */
  ENGINE_REPAIR_DEV_FAULT: { asks: { readonly mode?: string }; gets: boolean };
}

export interface EngineRepairPushes {
  ENGINE_REPAIR_STATUS: EngineRepairState;
}

export type RepairStep = 'cleanup' | 'probe' | 'files' | 'retry' | 'diagnose' | 'fallback';
export type RestoreStage = 'download' | 'install' | 'verify';
export type RepairFailureReason = 'network' | 'blocked' | 'disk' | 'permission' | 'damaged' | 'persistent';

export type EngineRepairOutcome =
  | {
      readonly kind: 'repaired';
      /** The engine that works in place of our own. */
      readonly fallbackEngine?: string;
      /** Only the next start of the application uses all that was restored. */
      readonly restartRequired?: true;
    }
  | { readonly kind: 'failed'; readonly reason: RepairFailureReason };

/** Times are milliseconds since 1970. */
export interface EngineRepairState {
  /** Counts the repairs since the application started. */
  readonly episode: number;
  readonly phase: 'idle' | 'repairing' | 'repaired' | 'failed';
  readonly step?: RepairStep;
  /** Of the files that are being restored. */
  readonly stage?: RestoreStage;
  readonly percent?: number;
  readonly cause?: StartFailureCause;
  /** What keeps the system from starting the engine, and what people should do about it. */
  readonly blockKind?: BlockKind;
  readonly guidance?: string;
  /** What was lost of the engine's own settings, and where a copy lies. */
  readonly notice?: string;
  /** What was done, for whoever looks into it. */
  readonly diagnostics: string;
  readonly startedAt?: number;
  readonly finishedAt?: number;
  readonly outcome?: EngineRepairOutcome;
  /** Without a network it tries again by itself. */
  readonly nextRetryAt?: number;
  /** Where the application can be had; empty when nobody knows. */
  readonly downloadUrl: string;
}
