// What tools of connectors are called among the agent's tools: "mcp__github__list_issues". Agent and application make the
// names here, so that a rule for a tool holds for its calls. "__" always separates, since no part holds it.

import { createHash } from 'node:crypto';

export const MAX_AGENT_TOOL_NAME = 128;
export const NAME_HASH_CHARS = 8;
const KEPT_OF_LONG_NAME = MAX_AGENT_TOOL_NAME - NAME_HASH_CHARS - 1;

export const nameHash = (text: string): string =>
  createHash('sha1').update(text).digest('hex').slice(0, NAME_HASH_CHARS);

/** An id or a tool's name as a part of such a name. Names without any Latin letter or digit become their hash. */
export const sanitizeMcpComponent = (text: string): string =>
  text.replace(/[^A-Za-z0-9-]+/g, '_').replace(/^_|_$/g, '') || nameHash(text);

export const agentToolPrefix = (connectorId: string): string => `mcp__${sanitizeMcpComponent(connectorId)}__`;

const shortened = (name: string, hashed: string) => `${name.slice(0, KEPT_OF_LONG_NAME)}_${nameHash(hashed)}`;

export function agentToolName(connectorId: string, tool: string): string {
  const name = agentToolPrefix(connectorId) + sanitizeMcpComponent(tool);
  return name.length <= MAX_AGENT_TOOL_NAME ? name : shortened(name, name);
}

/** Still found in rules and records of earlier agents. */
export const legacyAgentToolName = (connectorId: string, tool: string): string =>
  `mcp_${sanitizeMcpComponent(connectorId)}_${sanitizeMcpComponent(tool)}`;

/** For two tools of one connector whose names would be the same: the later one is called so. */
export const uniqueAgentToolName = (connectorId: string, tool: string): string =>
  shortened(agentToolName(connectorId, tool), `${connectorId}\0${tool}`);

/** Every name by which the agent may call the tool is the connector's prefix and one of these. */
export function agentToolSuffixes(connectorId: string, tool: string): readonly string[] {
  const { length } = agentToolPrefix(connectorId);
  const names = [agentToolName(connectorId, tool), uniqueAgentToolName(connectorId, tool)];
  return [...new Set([sanitizeMcpComponent(tool), ...names.map((name) => name.slice(length))])];
}
