// Calls of connectors' tools: whose they are, and what people decided about them.

import type { CheckedAsk } from './ask.ts';

/** What is known of a connector's tool. */
export interface ConnectorToolPolicy {
  readonly connectorId: string;
  readonly connectorName: string;
  /** Its own name. */
  readonly tool: string;
  readonly decision: 'auto' | 'ask' | 'ask_write' | 'deny';
  /** Otherwise the conversation's mode decides. */
  readonly isChosen: boolean;
}

/** By the agent's name of a tool; nothing for tools of no connector. */
export type FindToolPolicy = (toolName: string) => ConnectorToolPolicy | undefined;

export function withConnector(ask: CheckedAsk, find: FindToolPolicy | undefined): CheckedAsk {
  const policy = find?.(ask.toolName);
  if (!policy) return ask;
  const { connectorId: id, connectorName: name, decision, isChosen, tool } = policy;
  const level = decision === 'ask_write' ? 'ask' : decision;
  return {
    ...ask,
    connector: { id, name, tool },
    ...(isChosen && { connectorLevel: level }),
    ...(isChosen && level === 'ask' && { source: 'connector-ask' }),
  };
}
