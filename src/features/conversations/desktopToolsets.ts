// The toolsets that an agent gets when nobody asks for fewer.

export const FULL_DESKTOP_TOOLSETS: readonly string[] = [
  'web',
  'file',
  'browser',
  'terminal',
  'memory',
  'search',
  'todo',
  'vision',
  'skills',
  'clarify',
  'email',
  'computer_use',
  'computer',
  'automation',
  'office',
  'pdf',
  'code_execution',
  'image_gen',
  'tts',
  'session_search',
  'delegation',
  'cronjob',
  'messaging',
  'dynamic_workflow',
  'cluster_orchestration',
  'kanban',
  'social_ops',
  'video',
  'data_query',
  'erp_biz',
];

/** The application's own tools, which the agent reaches as those of a connector. */
export const DESKTOP_MCP_TOOLSETS: readonly string[] = ['mcp-desktop-bridge'];
