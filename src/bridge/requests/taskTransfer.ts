// Taking super tasks to another computer or account, as a file.

export interface TaskTransferRequests {
  /** People choose where the file goes. */
  WORKSPACE_TASK_EXPORT: {
    asks: {
      readonly taskIds: readonly string[];
      readonly password?: string;
      /** The connectors that the tasks use go along, with their keys. Needs a password. */
      readonly withConnectors?: boolean;
    };
    gets: { readonly ok: boolean; readonly path?: string; readonly canceled?: true };
  };
  /** Without a path people choose the file. Nothing changes yet. */
  WORKSPACE_TASK_IMPORT_INSPECT: {
    asks: { readonly filePath?: string; readonly password?: string };
    gets: TaskFileInspection;
  };
  WORKSPACE_TASK_IMPORT: {
    asks: {
      readonly filePath: string;
      /** Of the inspection: a file that has changed since is refused. */
      readonly digest: string;
      readonly password?: string;
      /** Without one that is there, the tasks join the first one. */
      readonly departmentId?: string;
      /** Of the connectors that come along, those that people want. */
      readonly connectorIds?: readonly string[];
      /** Those among them that take the place of one with the same id. */
      readonly overwriteConnectorIds?: readonly string[];
    };
    gets: ImportedTasks;
  };
}

export interface TaskFileInspection {
  /** Empty when nothing was chosen. */
  readonly filePath: string;
  readonly needsPassword: boolean;
  readonly canceled?: true;
  /** A sentence for people. */
  readonly error?: string;
  /** Another password may help. */
  readonly passwordError?: true;
  readonly connectors?: readonly ConnectorPreview[];
  /** Once the file could be read. */
  readonly contents?: TaskFileContents;
}

export interface TaskFileContents {
  readonly digest: string;
  /** Of the tasks that follow each other. */
  readonly chainTitle?: string;
  readonly tasks: readonly { readonly name: string; readonly steps: number; readonly triggers: number }[];
  /** What the tasks need and this computer lacks, by name. */
  readonly missingRoles: readonly string[];
  readonly missingSkills: readonly string[];
  readonly missingConnectors: readonly string[];
  /** Places of the other computer that the steps name. */
  readonly localPaths: readonly string[];
}

export interface ConnectorPreview {
  readonly id: string;
  readonly name: string;
  /** What it starts or asks, with secrets masked. */
  readonly transport:
    | { readonly kind: 'stdio'; readonly command: string; readonly args: readonly string[] }
    | { readonly kind: 'http'; readonly url: string };
  readonly hasSecrets: boolean;
  readonly secretFields: readonly string[];
  readonly needsSignIn?: true;
  /** There is one with this id. */
  readonly existsLocally: boolean;
}

export interface ImportedTasks {
  readonly tasks: readonly { readonly id: string; readonly name: string }[];
  readonly connectors: readonly {
    readonly id: string;
    readonly status: 'kept' | 'installed' | 'overwritten' | 'failed';
    /** Why it failed. */
    readonly error?: string;
  }[];
}
