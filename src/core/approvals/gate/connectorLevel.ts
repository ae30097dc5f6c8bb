// Calls of connectors' tools: whose they are, and what people decided about them.

import type { Loose } from '../../../base/loose.ts';
import { changesDatabase } from '../call/subjects.ts';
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
  /** People want to be asked before changes, and the tool's name says that it only reads. */
  readonly isAutoToRead?: boolean;
}

/** By the agent's name of a tool; nothing for tools of no connector. */
export type FindToolPolicy = (toolName: string) => ConnectorToolPolicy | undefined;

export function withConnector(
  ask: CheckedAsk,
  toolInput: Loose | undefined,
  find: FindToolPolicy | undefined,
): CheckedAsk {
  const policy = find?.(ask.toolName);
  if (!policy) return ask;
  const { connectorId: id, connectorName: name, decision, isAutoToRead, isChosen, tool } = policy;
  // A tool called "query" also takes statements that change something.
  const isChange = isAutoToRead && changesDatabase(ask.toolName, toolInput);
  const level = decision === 'ask_write' || isChange ? 'ask' : decision;
  return {
    ...ask,
    connector: { id, name, tool },
    ...(isChosen && { connectorLevel: level }),
    ...(isChosen && level === 'ask' && { source: 'connector-ask' }),
  };
}
