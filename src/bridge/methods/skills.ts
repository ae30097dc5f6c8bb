// Skills, connectors, and the packages that bring them.

import { ask, fields, hear, type MethodGroup, onlyFields, unchanged } from './row.ts';

export const skillSync = {
  getStatus: ask('SKILL_SYNC_GET_STATUS'),
  trigger: ask('SKILL_SYNC_TRIGGER'),
  onStatusChanged: hear('SKILL_SYNC_STATUS_CHANGED'),
  list: ask('SKILL_LIST_INSTALLED'),
  onMarketStatsChanged: hear('SKILL_MARKET_STATS_CHANGED'),
  read: ask('SKILL_READ_CONTENT', unchanged),
  routingStatus: ask('SKILL_ROUTING_STATUS', onlyFields('enabled', 'judge')),
  connectorRoutingSettings: ask('MCP_ROUTING_SETTINGS', onlyFields('judge')),
} satisfies MethodGroup;

export const packageHub = {
  catalog: ask('PACKAGE_HUB_CATALOG', fields('kind', 'force')),
  listInstalled: ask('PACKAGE_HUB_LIST_INSTALLED', unchanged),
  download: ask('PACKAGE_HUB_DOWNLOAD', fields('kind', 'id')),
  remove: ask('PACKAGE_HUB_REMOVE', fields('kind', 'id')),
  ensure: ask('PACKAGE_HUB_ENSURE', fields('kind', 'ids')),
} satisfies MethodGroup;

export const connectors = {
  onStatusChanged: hear('CONNECTORS_STATUS_CHANGED'),
} satisfies MethodGroup;

export const connectorsMethods = {
  onMcpBridgeActivity: hear('MCP_BRIDGE_ACTIVITY'),
} satisfies MethodGroup;
