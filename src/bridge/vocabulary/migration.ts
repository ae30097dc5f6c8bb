// What can be brought over from other assistants on this computer, in the order in which it comes.

export const MIGRATION_SCOPES = ['skills', 'memory', 'spaces', 'tasks', 'connectors'] as const;
export type MigrationScope = (typeof MIGRATION_SCOPES)[number];
