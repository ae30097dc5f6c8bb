// The agent's runtime: its installation at the first start, and what is there of the programs that the application brings.

export interface RuntimeBootRequests {
  RUNTIME_BOOT_STATE: { gets: RuntimeInstallState };
  /** Ends a countdown, or begins anew after a failure. False when neither can be. */
  RUNTIME_BOOT_RETRY_NOW: { gets: boolean };
  /** The application opens without what is missing. */
  RUNTIME_BOOT_CANCEL: { gets: undefined };
  VENDOR_HEALTH_GET: { gets: VendorHealthReport };
}

export interface RuntimeBootPushes {
  RUNTIME_BOOT_STATE_CHANGED: RuntimeInstallState;
}

export interface RuntimeInstallState {
  /** "ready": nothing is left to install. */
  readonly status: 'checking' | 'downloading' | 'installing' | 'failed' | 'ready';
  readonly bytesDownloaded: number;
  readonly totalBytes: number;
  /** Of the download. */
  readonly percent: number;
  /** What is being done with the files, for people. */
  readonly detail?: string;
  readonly processedBytes?: number;
  readonly stageTotalBytes?: number;
  readonly stagePercent?: number;
  readonly filesProcessed?: number;
  /** The next attempt begins by itself in so many seconds. */
  readonly retry?: { readonly attempt: number; readonly max: number; readonly seconds: number };
  /** Why the last attempt failed for good, for people. */
  readonly error?: string;
}

export interface VendorComponent {
  readonly id: string;
  /** For people, like `detail` and `impacts`. */
  readonly label: string;
  readonly status: 'ok' | 'missing' | 'mismatch';
  readonly path?: string;
  readonly detail?: string;
  /** This edition comes without it, so that nobody misses it. */
  readonly isLeftOut?: true;
  /** What doesn't work without it. */
  readonly impacts?: readonly string[];
}

export interface VendorHealthReport {
  /** The system and its processor, as "linux-x64". */
  readonly hostPlatform: string;
  readonly packaged: boolean;
  readonly components: readonly VendorComponent[];
  readonly allOk: boolean;
}
