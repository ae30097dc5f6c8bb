// What a call of a connector's tool needs, by the name under which the agent calls it.

import { agentToolSuffixes, sanitizeMcpComponent } from '../../base/connectorToolNames.ts';
import type { ConnectorApproval, ConnectorRuntime, ToolAccess } from './definition/connectorDef.ts';
import { effectiveToolApproval } from './definition/toolAccess.ts';
import type { Forced } from './policy.ts';

export interface ApprovalSummary {
  readonly id: string;
  readonly name: string;
  /** The id as it stands in the agent's names. */
  readonly key: string;
  /** For tools that aren't listed. */
  readonly approval: ConnectorApproval;
  /** By each ending that the agent's name of a tool may have. */
  readonly tools?: ReadonlyMap<string, ConnectorApproval>;
}

export function approvalSummary({ def, tools }: ConnectorRuntime, forced: Forced | undefined): ApprovalSummary {
  const { id, name, approval, toolApprovals = {} } = def;
  const summary = { id, name, key: sanitizeMcpComponent(id) };
  const isOff = (forced?.enabled === false && !def.enabled) || forced?.approval === 'deny';
  if (isOff) return { ...summary, approval: 'deny' };
  const levels = new Map<string, ConnectorApproval>();
  const add = (tool: string, level: ConnectorApproval) => {
    for (const suffix of agentToolSuffixes(id, tool)) if (!levels.has(suffix)) levels.set(suffix, level);
  };
  for (const tool of tools) add(tool.name, tool.approval);
  for (const tool of Object.keys(toolApprovals)) add(tool, effectiveToolApproval(def, tool).approval);
  return {
    ...summary,
    // Of an unknown tool nobody knows whether it only reads.
    approval: approval === 'ask_write' ? 'ask' : approval,
    ...(levels.size > 0 && { tools: levels }),
  };
}

export interface ToolPolicy {
  readonly connectorId: string;
  readonly connectorName: string;
  /** The tool's own name. */
  readonly tool: string;
  readonly access: ToolAccess;
  readonly decision: ConnectorApproval;
  /** Somebody decided it, for the tool or for its connector: then no mode of a chat decides otherwise. */
  readonly isChosen: boolean;
  /** It runs unasked only since it seems to read: what changes something is asked for. */
  readonly isAutoToRead: boolean;
}

/** The connector and what follows its part of the name. */
export function findConnector<C extends { readonly key: string }>(
  connectors: readonly C[],
  agentToolName: string,
): { readonly connector: C; readonly suffix: string } | undefined {
  for (const connector of connectors) {
    const prefix = agentToolName.startsWith('mcp__') ? `mcp__${connector.key}__` : `mcp_${connector.key}_`;
    const suffix = agentToolName.startsWith(prefix) ? agentToolName.slice(prefix.length) : '';
    if (suffix !== '') return { connector, suffix };
  }
  return undefined;
}
