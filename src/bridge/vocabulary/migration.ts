// What can be brought over from another agent on this machine.

export const MIGRATION_SCOPES = ['skills', 'memory', 'spaces', 'tasks', 'connectors'] as const;
