// Taking an account's data to another computer, in one sealed file.

export interface DataMoveRequests {
  DATA_MIGRATION_CATEGORIES: { gets: readonly DataCategory[] };
  /** People choose where the file goes. Only the answer ever tells the migration key. */
  DATA_MIGRATION_EXPORT: {
    asks: { readonly categoryIds: readonly string[] };
    gets: DataExport;
  };
  /** People choose the file. Nothing changes yet. */
  DATA_MIGRATION_INSPECT: { gets: DataFileInspection };
  /** To the phone or the e-mail address of whoever is signed in. */
  DATA_MIGRATION_SEND_VERIFY_CODE: {
    gets: {
      readonly ok: boolean;
      readonly target?: string;
      readonly requestId?: string;
      /** The service asks for no code. */
      readonly unsupported?: true;
      readonly message?: string;
    };
  };
  /** The data joins what is there at the next start. */
  DATA_MIGRATION_IMPORT: {
    asks: {
      readonly file: string;
      readonly migrationKey: string;
      readonly verifyCode: string;
      readonly verifyRequestId: string;
    };
    gets: { readonly ok: boolean; readonly needsRestart?: true; readonly message?: string };
  };
  DATA_MIGRATION_HISTORY: { gets: readonly DataMove[] };
  DATA_MIGRATION_RESTART: { gets: undefined };
}

export interface DataMovePushes {
  /** Of an export or an import, from 0 to 100. */
  DATA_MIGRATION_PROGRESS: { readonly percent: number };
}

export interface DataCategory {
  readonly id: string;
  readonly label: string;
  readonly preselected: boolean;
}

export type DataExport =
  | { readonly ok: true; readonly path: string; readonly migrationKey: string }
  | { readonly ok: false; readonly canceled: true };

export type DataFileInspection =
  | {
      readonly ok: true;
      readonly file: string;
      readonly sizeBytes: number;
      readonly header: {
        /** ISO time. */
        readonly createdAt: string;
        readonly appVersion: string;
        readonly binding: 'account' | 'none';
        /** Their names, for people. */
        readonly categories: readonly string[];
      };
      /** Whether it belongs to whoever is signed in; absent when it belongs to nobody. */
      readonly accountMatch?: boolean;
    }
  | { readonly ok: false; readonly message: string; readonly canceled?: true };

export interface DataMove {
  readonly id: string;
  readonly type: 'export' | 'import';
  /** ISO time. */
  readonly at: string;
  readonly file: string;
  readonly binding: 'account' | 'none';
  readonly categories: readonly string[];
  /** "staged" joins the account's data at the next start; of "partly" something could not be taken over. */
  readonly status: 'staged' | 'done' | 'partly' | 'failed';
}
