// What people choose for the runs of a task.

export interface TaskSettingsRequests {
  WORKSPACE_TASK_SETTINGS_GET: { asks: { readonly taskId: string }; gets: TaskSettings };
  /** For all tasks of its chain. Null takes a choice back, an absent field stays as it is. */
  WORKSPACE_TASK_SETTINGS_SET: { asks: { readonly taskId: string } & Partial<TaskSettings>; gets: TaskSettings };
}

export interface TaskSettings {
  /** The work folder that gets the results. Null: they stay where the task works. */
  readonly outputFolderId: string | null;
  /** The connectors that its employees use. Null: those of its chat. */
  readonly connectorIds: readonly string[] | null;
}
