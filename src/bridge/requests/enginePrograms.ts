// The programs that engines run on: which versions are in use, and how another one takes their place.

export interface EngineProgramRequests {
  RUNTIME_STATUS: { gets: EngineProgramsStatus };
  /** Answered when the version is in use. Whoever asks for the same one meanwhile waits for the same download. */
  RUNTIME_NODE_DOWNLOAD: { asks: { readonly version: string }; gets: { readonly success: true } };
  RUNTIME_RUZURIDA_DOWNLOAD: { asks: { readonly version: string }; gets: { readonly success: true } };
  RUNTIME_RUZURIDA_CHECK_UPDATE: { gets: { readonly available: boolean; readonly version?: string } };
}

export interface EngineProgramPushes {
  RUNTIME_DOWNLOAD_PROGRESS: EngineProgramDownload;
}

export interface EngineProgramsStatus {
  /** The last download of each program since the application started. */
  readonly downloads: readonly EngineProgramDownload[];
  readonly nodeRuntime: EngineProgramInUse;
  readonly ruzuridaRuntime: EngineProgramInUse;
}

export interface EngineProgramInUse {
  /** "system" when only the system knows the program, by its name. */
  readonly version: string;
  /** "app-runtime": the application's own stands in. */
  readonly source: 'bundled' | 'downloaded' | 'app-runtime';
  readonly path: string;
  readonly active: boolean;
}

export interface EngineProgramDownload {
  readonly kind: 'node' | 'ruzurida';
  readonly version: string;
  readonly percent: number;
  readonly bytesDownloaded: number;
  readonly totalBytes: number;
  readonly status: 'downloading' | 'completed' | 'failed';
  /** For people. */
  readonly error?: string;
}
