// Brings over what people have in other assistants on this computer, and hands each thing to whoever keeps it.

import { homedir } from 'node:os';
import { broadcast } from '../../bridge/pushes.ts';
import type { ConversationStore } from '../../features/conversations/conversationStore.ts';
import type { RuntimeState } from '../../features/conversations/settings/runtimeState.ts';
import type { TranscriptStore } from '../../features/conversations/transcripts/transcriptStore.ts';
import { AgentMigrationProc } from '../../features/migration/agentMigration.ts';
import { registerMigrationHandlers } from '../../features/migration/register.ts';
import { MigrationTargets } from '../../features/migration/targets.ts';
import { skillInstallBlockReason } from '../../features/skills/scanner/refusal.ts';
import { skillCacheFolder } from '../../features/skills/sync/sync.ts';
import type { WorkFolderStore } from '../../features/work-folders/workFolderStore.ts';
import type { Connectors } from './connectors.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface MigrationNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope'>,
    Pick<Connectors, 'connectors'> {
  readonly agentHome: () => string;
  readonly conversations: ConversationStore;
  readonly runtimeState: RuntimeState;
  readonly transcripts: TranscriptStore;
  readonly workFolders: WorkFolderStore;
}

/**
 * Builds the migration and registers its handlers; nothing is brought over until one of them is
 * called. The stores in `needs` go to `MigrationTargets`, which gets the agent's home as the same
 * function as the migration itself.
 */
export function openMigration(needs: MigrationNeeds): void {
  const { agentHome, desktop, handlers, scope } = needs;
  const { log } = desktop;
  // The agent's home is handed over as a function and can be looked up anew, while the user's home
  // and `APPDATA` are read once, here. `APPDATA` is a variable of Windows and usually `undefined`
  // elsewhere.
  const migration = new AgentMigrationProc({
    quorvaneHome: agentHome,
    homeDir: homedir(),
    appData: process.env.APPDATA,
    targets: new MigrationTargets({ ...needs, quorvaneHome: agentHome }),
    // Judges a skill's folder by the same check that skill installation uses. The cache folder is
    // worked out at each call, so it follows `scope`, and the check's own messages are logged as
    // warnings with a prefix that tells them apart.
    blockReason: (folder) =>
      skillInstallBlockReason(folder, {
        repository: skillCacheFolder(scope),
        log: (message, details) => log.warn('migration', `[skill-doctor] ${message}`, details),
      }),
    // Progress is pushed out as it comes, apart from the answer to the request that began the
    // migration.
    onProgress: (progress) => broadcast('MIGRATION_PROGRESS', progress),
    log,
  });
  registerMigrationHandlers(handlers, migration);
  log.info('migration', '迁移 IPC handler 已注册', { procStatus: 'ready' });
}
