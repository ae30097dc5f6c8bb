// Connectors to outside services.

export const CONNECTORS_CHANNELS = {
  MCP_ROUTING_SETTINGS: 'mcp:routing-settings',

  // pushed to pages
  CONNECTORS_STATUS_CHANGED: 'connectors:status-changed',
  MCP_BRIDGE_ACTIVITY: 'mcp-bridge:activity',
} as const;
