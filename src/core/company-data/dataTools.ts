// Notes what AI employees read and change of the company's data while they talk with people.

import type { Loose } from '../../base/loose.ts';
import { text } from '../../base/loose.ts';
import type { AccessContext, DataAccessLog } from './accessLog.ts';
import type { DataSourceRef } from './grants.ts';

/** What is used of an agent's session. */
export interface ToolSession {
  readonly sessionId: string;
  on(
    event: 'toolUse',
    hear: (use: { readonly toolUseId: string; readonly toolName: string; readonly toolInput: Loose }) => void,
  ): unknown;
  on(
    event: 'toolResult',
    hear: (result: { readonly toolUseId: string; readonly output: unknown; readonly isError: boolean }) => void,
  ): unknown;
}

/** The agent's own tool for databases, whose input holds a bare name. */
const DATABASE_TOOL = 'db_query';

interface ToolCall {
  readonly toolName: string;
  readonly toolInput?: Loose;
}

/** Nothing for a call that asks no database, or only which there are. */
export function databaseAskedBy({ toolName, toolInput }: ToolCall): DataSourceRef | undefined {
  const name = toolName === DATABASE_TOOL ? text(toolInput?.source).trim().replace(/^db:/, '') : '';
  return name ? `db:${name}` : undefined;
}

/** `stepOf` tells for which step of a run the session works, if for any. */
export function watchDataTools(
  session: ToolSession,
  accessLog: Pick<DataAccessLog, 'recordAgentDataTool'>,
  stepOf: (sessionId: string) => AccessContext | undefined = () => undefined,
): void {
  const calls = new Map<string, { readonly toolName: string; readonly toolInput: Loose }>();
  session.on('toolUse', ({ toolUseId, ...call }) => calls.set(toolUseId, call));
  session.on('toolResult', ({ toolUseId, output, isError }) => {
    const call = calls.get(toolUseId);
    if (!call) return;
    calls.delete(toolUseId);
    const { toolName, toolInput } = call;
    const database = databaseAskedBy(call);
    const declared = database ? { access: 'read', data_source: database } : undefined;
    const error = isError ? text(output) : undefined;
    // A chat's agent has its id.
    const context = stepOf(session.sessionId) ?? { conversationId: session.sessionId };
    accessLog.recordAgentDataTool(toolName, toolInput, !isError, context, error, declared);
  });
}
