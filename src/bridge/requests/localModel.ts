// The small model that runs on this computer, 智脑: its versions, its models' files and the server that answers chats. Every
// answer is a record; a refusal has `ok` false and a sentence for people.

export interface LocalModelRequests {
  /** With `refresh` the vendor is asked what is new; else what is known counts. */
  CEREBELLUM_STATUS: { asks: { readonly refresh?: boolean }; gets: LocalModelAnswer<LocalModelState> };
  /** Without a version, to the newest. */
  CEREBELLUM_UPGRADE: { asks: { readonly version?: string }; gets: LocalModelAnswer };
  CEREBELLUM_ROLLBACK: { gets: LocalModelAnswer };
  CEREBELLUM_UNINSTALL: { gets: LocalModelAnswer };
  CEREBELLUM_MODELS: {
    asks: { readonly refresh?: boolean };
    gets: LocalModelAnswer<{ readonly models: readonly LocalModel[] }>;
  };
  CEREBELLUM_MODEL_DOWNLOAD: { asks: { readonly id: string }; gets: LocalModelAnswer };
  /** From then on chats can choose the model, as the channel `LOCAL_MODEL_CHANNEL`. */
  CEREBELLUM_SERVER_START: { asks: { readonly id: string }; gets: LocalModelAnswer };
  CEREBELLUM_SERVER_STOP: { gets: LocalModelAnswer };
}

export interface LocalModelPushes {
  /** To the window that asked. */
  CEREBELLUM_PROGRESS: LocalModelProgress;
}

/** Among the user's own channels. */
export const LOCAL_MODEL_CHANNEL = 'custom:10ca1a1b';

export type LocalModelAnswer<Done = unknown> =
  | ({ readonly ok: true } & Done)
  | { readonly ok: false; readonly error: string };

/** Versions are empty where there is none. */
export interface LocalModelState {
  readonly version: string;
  readonly previous_version: string;
  readonly latest_version: string;
  readonly running: boolean;
  /** Of the server that runs. */
  readonly model_id?: string;
  /** Whether this account may change anything here. */
  readonly canWrite: boolean;
}

export interface LocalModel {
  readonly id: string;
  readonly name: string;
  /** In bytes. */
  readonly size: number;
  readonly downloaded: boolean;
}

export type LocalModelProgress =
  /** In bytes. */
  | { readonly id: string; readonly done: number; readonly total: number }
  /** What is being installed so that models can run. */
  | { readonly id: string; readonly line: string };
