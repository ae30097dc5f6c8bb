// Connectors to outside services.

export const CONNECTORS_CHANNELS = {
  MCP_ROUTING_SETTINGS: 'mcp:routing-settings',
  CONNECTORS_LIST: 'connectors:list',
  CONNECTORS_TOOL_TEXTS: 'connectors:tool-texts',
  // What starts programs, takes secrets or changes how often people are asked is no business of solutions.
  SETTINGS_CONNECTORS_SAVE: 'settings:connectors-save',
  SETTINGS_CONNECTORS_REMOVE: 'settings:connectors-remove',
  SETTINGS_CONNECTORS_SWITCH: 'settings:connectors-switch',
  SETTINGS_CONNECTORS_APPROVAL: 'settings:connectors-approval',
  SETTINGS_CONNECTORS_TOOL_APPROVAL: 'settings:connectors-tool-approval',
  SETTINGS_CONNECTORS_TOOL_ACCESS: 'settings:connectors-tool-access',
  SETTINGS_CONNECTORS_TEST: 'settings:connectors-test',
  SETTINGS_CONNECTORS_SIGN_IN: 'settings:connectors-sign-in',
  SETTINGS_CONNECTORS_SIGN_IN_PAGE: 'settings:connectors-sign-in-page',
  SETTINGS_CONNECTORS_SIGN_OUT: 'settings:connectors-sign-out',

  // pushed to pages
  CONNECTORS_STATUS_CHANGED: 'connectors:status-changed',
  MCP_BRIDGE_ACTIVITY: 'mcp-bridge:activity',
} as const;
