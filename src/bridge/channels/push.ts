// What the main process tells every window about running conversations and long jobs.

export const PUSH_CHANNELS = {
  EXPERT_FLOWS_UPDATED: 'expert-flows:updated',
  MIGRATION_DONE: 'migration:done',
  MIGRATION_FAILED: 'migration:failed',
  CONVERSATION_STREAM_TOKEN: 'conversation:stream-token',
  CONVERSATION_PROGRESS: 'conversation:progress',
  CONVERSATION_WARNING: 'conversation:warning',
  CONVERSATION_TOOL_CALLS: 'conversation:tool-calls',
  CONVERSATION_TYPING: 'conversation:typing',
  CONVERSATION_WAITING: 'conversation:waiting',
  CONVERSATION_PROMPT_DRAFT: 'conversation:prompt-draft',
  CONVERSATION_HANDOFF_STAGE: 'conversation:handoff-stage',
} as const;
