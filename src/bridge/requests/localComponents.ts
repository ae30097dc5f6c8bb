// What people can have on this computer beside the application itself: models that understand speech, and what runs them.

export const DOWNLOAD_SOURCES = ['auto', 'cn', 'global'] as const;
/** "auto" follows where the user is. */
export type DownloadSource = (typeof DOWNLOAD_SOURCES)[number];

export interface LocalComponentRequests {
  PY_EXT_LIST: { gets: LocalComponents };
  /** Answers at the end; meanwhile the window hears how far it is. */
  PY_EXT_INSTALL: { asks: { readonly id: string; readonly source?: DownloadSource }; gets: InstallResult };
  /** An installation that is under way only ends; what was there before stays. */
  PY_EXT_REMOVE: { asks: { readonly id: string }; gets: RemovalResult };
  /** Asks where to save all speech models of this computer in one file. Large ones go along only with `includeLarge`. */
  VOICE_MODEL_PACK_EXPORT: { asks: { readonly includeLarge?: boolean }; gets: PackAnswer<PackExport> };
  VOICE_MODEL_PACK_IMPORT: { gets: PackAnswer<PackImport> };
}

export interface LocalComponentPushes {
  PY_EXT_INSTALL_PROGRESS: InstallProgress;
}

export interface LocalComponents {
  readonly ok: boolean;
  /** Why nothing is known, for people. */
  readonly message?: string;
  readonly items: readonly LocalComponent[];
  readonly pluginsDir: string;
  /** Whether this computer has a tool that installs what runs the models. */
  readonly uvAvailable: boolean;
  /** Which models are used for a wake word and for dictation, given what is there. */
  readonly asr?: { readonly wake: SpeechModelChoice; readonly accurate: SpeechModelChoice };
}

export interface SpeechModelChoice {
  readonly model: string;
  /** The better one, which isn't there. */
  readonly downgradedFrom?: string;
}

export interface LocalComponent {
  readonly id: string;
  readonly label: string;
  /** What it is good for. */
  readonly purpose: string;
  readonly sizeMb: number;
  readonly installed: boolean;
  /** The last that was heard of its installation. */
  readonly progress?: InstallProgress;
}

export type InstallPhase = 'start' | 'resolving' | 'downloading' | 'installing' | 'done' | 'error';

export interface InstallProgress {
  readonly id: string;
  readonly phase: InstallPhase;
  /** For people. */
  readonly line: string;
  readonly bytes?: number;
  readonly totalBytes?: number;
  readonly percent?: number;
  /** The name of the computer from which it comes. */
  readonly source?: string;
}

export interface InstallResult {
  readonly ok: boolean;
  readonly id: string;
  readonly installed: boolean;
  /** For people. */
  readonly error?: string;
  /** The tool that installs packages couldn't be started. */
  readonly spawnFailed?: true;
}

export interface RemovalResult {
  readonly ok: boolean;
  readonly id: string;
  readonly error?: string;
}

export type PackAnswer<Done> =
  | ({ readonly ok: true } & Done)
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly message: string };

export interface PackExport {
  readonly path: string;
  readonly bytes: number;
  readonly models: readonly string[];
}

export interface PackImport {
  readonly models: readonly string[];
  /** Whether what runs the models came along. */
  readonly runtimeImported: boolean;
  /** Why not, for people. */
  readonly runtimeSkipped?: string;
}
