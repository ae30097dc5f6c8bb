// Connectors to outside services.

export const CONNECTORS_CHANNELS = {
  MCP_ROUTING_SETTINGS: 'mcp:routing-settings',
  CONNECTORS_LIST: 'connectors:list',
  CONNECTORS_TOOL_TEXTS: 'connectors:tool-texts',
  CONNECTORS_MARKET: 'connectors:market',
  CONNECTORS_MARKET_ENTRY: 'connectors:market-entry',
  // What starts programs, takes secrets or changes how often people are asked is no business of solutions.
  SETTINGS_CONNECTORS_SAVE: 'settings:connectors-save',
  SETTINGS_CONNECTORS_ADD: 'settings:connectors-add',
  SETTINGS_CONNECTORS_REMOVE: 'settings:connectors-remove',
  SETTINGS_CONNECTORS_SWITCH: 'settings:connectors-switch',
  SETTINGS_CONNECTORS_APPROVAL: 'settings:connectors-approval',
  SETTINGS_CONNECTORS_TOOL_APPROVAL: 'settings:connectors-tool-approval',
  SETTINGS_CONNECTORS_TOOL_ACCESS: 'settings:connectors-tool-access',
  SETTINGS_CONNECTORS_TEST: 'settings:connectors-test',
  SETTINGS_CONNECTORS_SIGN_IN: 'settings:connectors-sign-in',
  SETTINGS_CONNECTORS_SIGN_IN_PAGE: 'settings:connectors-sign-in-page',
  SETTINGS_CONNECTORS_SIGN_OUT: 'settings:connectors-sign-out',
  PLUGIN_BUNDLES_LIST: 'plugin-bundles:list',
  PLUGIN_BUNDLES_CONTENTS: 'plugin-bundles:contents',
  SETTINGS_PLUGIN_BUNDLES_INSTALL: 'settings:plugin-bundles-install',
  SETTINGS_PLUGIN_BUNDLES_UNINSTALL: 'settings:plugin-bundles-uninstall',
  SETTINGS_PLUGIN_BUNDLES_EXPORT: 'settings:plugin-bundles-export',

  // pushed to pages
  CONNECTORS_STATUS_CHANGED: 'connectors:status-changed',
  MCP_BRIDGE_ACTIVITY: 'mcp-bridge:activity',
} as const;
