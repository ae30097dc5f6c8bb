// What people choose for the runs of a task.

export interface TaskSettingsRequests {
  WORKSPACE_TASK_SETTINGS_GET: { asks: { readonly taskId: string }; gets: TaskSettings };
  /**
   * Folder and connectors hold for all tasks of its chain, the limit for this one. Null takes a choice back, an absent field
   * stays as it is.
   */
  WORKSPACE_TASK_SETTINGS_SET: { asks: { readonly taskId: string } & Partial<TaskSettings>; gets: TaskSettings };
}

export interface TaskSettings {
  /** The work folder that gets the results. Null: they stay where the task works. */
  readonly outputFolderId: string | null;
  /** The connectors that its employees use. Null: those of its chat. */
  readonly connectorIds: readonly string[] | null;
  /** What a run may cost, in Orvel, before a person is asked. 0 is no limit. */
  readonly spendLimitOrvel: number;
}
