// Whether the commands of a conversation run in a sandbox: where the user wants it, and only in the mode that runs commands
// and asks about them.

import type { ConversationMode } from '../../../core/approvals/modes.ts';
import type { SettingsStore } from '../../../core/settings/settingsStore.ts';

export interface SandboxDecision {
  /** Absent in modes that run no commands. */
  readonly sandboxMode?: 'workspace_write' | 'off';
  readonly applies: boolean;
  readonly offReason?: 'expert' | 'read-only-mode' | 'disabled';
}

export function sandboxModeForConversationMode(
  settings: Pick<SettingsStore, 'get'>,
  mode: ConversationMode,
): SandboxDecision {
  if (mode === 'expert') return { sandboxMode: 'off', applies: false, offReason: 'expert' };
  if (mode !== 'craft') return { applies: false, offReason: 'read-only-mode' };
  return settings.get('experimental.exec_sandbox')
    ? { sandboxMode: 'workspace_write', applies: true }
    : { sandboxMode: 'off', applies: false, offReason: 'disabled' };
}
