// Skills, connectors, and the packages that bring them.

import { ask, copied, fields, hear, type MethodGroup, onlyFields, unchanged } from './row.ts';

/**
 * `routingStatus` serves two uses. Without an argument it sends undefined; with one it sends just
 * the two switches, so { enabled: true, judge: false, x: 1 } loses `x`. `connectorRoutingSettings`
 * works the same way but lets only `judge` through. `setEnabled('a', false)` sends { name: 'a',
 * enabled: false }.
 */
export const skillSync = {
  getStatus: ask('SKILL_SYNC_GET_STATUS'),
  trigger: ask('SKILL_SYNC_TRIGGER'),
  onStatusChanged: hear('SKILL_SYNC_STATUS_CHANGED'),
  list: ask('SKILL_LIST_INSTALLED'),
  onMarketStatsChanged: hear('SKILL_MARKET_STATS_CHANGED'),
  read: ask('SKILL_READ_CONTENT', unchanged),
  setEnabled: ask('SETTINGS_SKILL_SWITCH', fields('name', 'enabled')),
  source: ask('SETTINGS_SKILL_SOURCE_GET'),
  pickSource: ask('SETTINGS_SKILL_SOURCE_PICK'),
  setSource: ask('SETTINGS_SKILL_SOURCE_SET', fields('raw', 'branch')),
  routingStatus: ask('SKILL_ROUTING_STATUS', onlyFields('enabled', 'judge')),
  connectorRoutingSettings: ask('MCP_ROUTING_SETTINGS', onlyFields('judge')),
} satisfies MethodGroup;

/**
 * `download` and `remove` take one id, `ensure` a list under `ids`. The list is cloned, so the
 * page may go on changing its own.
 */
export const packageHub = {
  catalog: ask('PACKAGE_HUB_CATALOG', fields('kind', 'force')),
  listInstalled: ask('PACKAGE_HUB_LIST_INSTALLED', unchanged),
  download: ask('PACKAGE_HUB_DOWNLOAD', fields('kind', 'id')),
  remove: ask('PACKAGE_HUB_REMOVE', fields('kind', 'id')),
  ensure: ask('PACKAGE_HUB_ENSURE', fields('kind', 'ids')),
  onProgress: hear('PACKAGE_HUB_PROGRESS'),
} satisfies MethodGroup;

/**
 * Approval exists at two levels: `setApproval('c', a)` sends { id: 'c', approval: a }, while
 * `setToolApproval('c', 't', a)` puts the tool between them. `save` takes the secrets as a second
 * argument, so they stand beside the connector in the payload, not inside it. The four requests
 * that read lists, texts or market entries use CONNECTORS channels, the others SETTINGS_CONNECTORS
 * channels.
 */
export const connectors = {
  list: ask('CONNECTORS_LIST'),
  toolTexts: ask('CONNECTORS_TOOL_TEXTS', fields('id')),
  market: ask('CONNECTORS_MARKET', fields('how')),
  marketEntry: ask('CONNECTORS_MARKET_ENTRY', fields('id')),
  add: ask('SETTINGS_CONNECTORS_ADD', fields('id', 'values')),
  save: ask('SETTINGS_CONNECTORS_SAVE', fields('connector', 'secrets')),
  remove: ask('SETTINGS_CONNECTORS_REMOVE', fields('id')),
  setEnabled: ask('SETTINGS_CONNECTORS_SWITCH', fields('id', 'enabled')),
  setApproval: ask('SETTINGS_CONNECTORS_APPROVAL', fields('id', 'approval')),
  setToolApproval: ask('SETTINGS_CONNECTORS_TOOL_APPROVAL', fields('id', 'tool', 'approval')),
  setToolAccess: ask('SETTINGS_CONNECTORS_TOOL_ACCESS', fields('id', 'tool', 'access')),
  test: ask('SETTINGS_CONNECTORS_TEST', fields('id')),
  signIn: ask('SETTINGS_CONNECTORS_SIGN_IN', fields('id')),
  reopenSignIn: ask('SETTINGS_CONNECTORS_SIGN_IN_PAGE', fields('id')),
  signOut: ask('SETTINGS_CONNECTORS_SIGN_OUT', fields('id')),
  onStatusChanged: hear('CONNECTORS_STATUS_CHANGED'),
} satisfies MethodGroup;

/**
 * `install` carries nothing, so the page can't say which bundle it means; `uninstall` names one by
 * id.
 */
export const pluginBundles = {
  list: ask('PLUGIN_BUNDLES_LIST'),
  contents: ask('PLUGIN_BUNDLES_CONTENTS'),
  install: ask('SETTINGS_PLUGIN_BUNDLES_INSTALL'),
  uninstall: ask('SETTINGS_PLUGIN_BUNDLES_UNINSTALL', fields('id')),
  export: ask('SETTINGS_PLUGIN_BUNDLES_EXPORT', copied),
} satisfies MethodGroup;

export const connectorsMethods = {
  onMcpBridgeActivity: hear('MCP_BRIDGE_ACTIVITY'),
} satisfies MethodGroup;
