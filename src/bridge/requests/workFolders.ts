// The folders that people register so that chats work in them.

export interface WorkFolderRequests {
  /** Last used first. */
  WORK_FOLDER_LIST: { gets: { readonly folders: readonly WorkFolder[]; readonly activeId: string | null } };
  WORK_FOLDER_GET_ACTIVE: { gets: WorkFolder | null };
  /** New chats begin there. An empty id: in none. */
  WORK_FOLDER_SET_ACTIVE: { asks: { readonly id: string }; gets: WorkFolder | null };
  /** The user chooses a folder. Unless `setActive` is false, new chats begin there. */
  WORK_FOLDER_PICK: {
    asks: { readonly name?: string; readonly setActive?: boolean };
    gets: FolderAnswer;
  };
  /** Without `parentPath` the user chooses where it is made. */
  WORK_FOLDER_CREATE: { asks: { readonly name: string; readonly parentPath?: string }; gets: FolderAnswer };
  WORK_FOLDER_REGISTER: { asks: { readonly path: string; readonly name?: string }; gets: WorkFolder };
  /** The user chooses another folder on disk in its place. No file moves. */
  WORK_FOLDER_REBIND: { asks: { readonly id: string }; gets: FolderAnswer };
  /** The folder on disk keeps its name. */
  WORK_FOLDER_RENAME: { asks: { readonly id: string; readonly name: string }; gets: WorkFolder | null };
  /** The user chooses files, which are copied there. */
  WORK_FOLDER_IMPORT_FILES: { asks: { readonly id: string }; gets: ImportResult | NoFolder };
  /** Nothing on disk is deleted. */
  WORK_FOLDER_REMOVE: {
    asks: { readonly id: string; readonly conversations?: 'unclassify' | 'delete' };
    gets: { readonly ok: boolean };
  };
  WORK_FOLDER_REVEAL: { asks: { readonly id: string }; gets: { readonly ok: true } };
  /** Null: the chat works in the account's own folder again. */
  WORK_FOLDER_BIND: {
    asks: { readonly conversationId: string; readonly workFolderId: string | null };
    gets:
      | { readonly ok: true; readonly workFolderId: string | null }
      | { readonly ok: false; readonly message: string };
  };
}

export interface WorkFolderPushes {
  /** To be read anew. */
  WORK_FOLDER_CHANGED: undefined;
}

export interface WorkFolder {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  /** ISO 8601, as `lastUsedAt`. */
  readonly createdAt: string;
  readonly lastUsedAt: string;
}

export type NoFolder =
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly message: string };
export type FolderAnswer = { readonly ok: true; readonly folder: WorkFolder } | NoFolder;

export interface ImportResult {
  /** Nothing failed. */
  readonly ok: boolean;
  /** Where the copies lie. */
  readonly imported: readonly string[];
  readonly failed: readonly { readonly name: string; readonly message: string }[];
}
