// Reads the sessions of other assistants. Nothing fails: what can't be read isn't there.

import type { ToolId } from '../../../bridge/requests/migration.ts';
import { listClaudeCodeSessionFiles, readClaudeCodeSession } from './claudeCode.ts';
import { listHermesSessionFiles, readHermesSession } from './hermes.ts';
import { listRuzuRidaSessionFiles, readRuzuRidaSession } from './ruzurida.ts';
import { type ForeignSession, SESSION_LIMITS, type SessionLimits, type SessionRef } from './session.ts';

interface SessionReader {
  /** Newest first. */
  readonly list: (root: string) => readonly SessionRef[];
  readonly read: (ref: SessionRef, limits: SessionLimits) => ForeignSession | undefined;
}

const readers: Readonly<Record<ToolId, SessionReader>> = {
  'claude-code': { list: listClaudeCodeSessionFiles, read: readClaudeCodeSession },
  ruzurida: { list: listRuzuRidaSessionFiles, read: readRuzuRidaSession },
  hermes: { list: listHermesSessionFiles, read: readHermesSession },
};

export const listSessionFiles = (tool: ToolId, root: string): readonly SessionRef[] => readers[tool].list(root);

/** Nothing when the user never said anything in it. */
export const readSession = (
  tool: ToolId,
  ref: SessionRef,
  limits: Partial<SessionLimits> = {},
): ForeignSession | undefined => readers[tool].read(ref, { ...SESSION_LIMITS, ...limits });
