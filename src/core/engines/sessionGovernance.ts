// What a caller may fix for all turns of a session: its mode, further rules read at each turn, folders to write in.

import { type ConversationMode, isConversationMode } from '../approvals/modes.ts';
import type { EngineSessionOptions } from './session.ts';

export interface SessionGovernance extends Pick<EngineSessionOptions, 'governanceFields' | 'extraWritableRoots'> {
  readonly permissionMode?: ConversationMode;
}

/** Only what is valid is there at all. */
export function sessionGovernanceAssembly(options: EngineSessionOptions): SessionGovernance {
  const { permissionMode, governanceFields, extraWritableRoots = [] } = options;
  const roots = extraWritableRoots.filter((root) => root.trim() !== '');
  return {
    ...(isConversationMode(permissionMode) && { permissionMode }),
    ...(governanceFields && { governanceFields }),
    ...(roots.length > 0 && { extraWritableRoots: roots }),
  };
}
