// Hooks: agents find them in their settings, chats ask for their own.

import { messageOf } from '../../base/errors/messageOf.ts';
import { withoutDebugger, withoutNpm } from '../../core/engines/environment.ts';
import type { ScriptRuntime } from '../../core/engines/outside/scriptRuntime.ts';
import type { ConversationHooks } from '../../features/conversations/context/hooks.ts';
import { chatHooks } from '../../features/hooks/chatHooks.ts';
import { HooksService } from '../../features/hooks/hooksService.ts';
import { ManagedHooks, managedConfigDir, managedFileTrust } from '../../features/hooks/managedHooks.ts';
import { registerHooks } from '../../features/hooks/register.ts';
import { hooksManagedOnly } from './agentPolicy.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface HookRuntimeNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope' | 'settings'> {
  readonly agentHome: () => string;
  /**
   * Finds the program that runs hook scripts. It may throw, which `runtime` below turns into a
   * fallback.
   */
  readonly nodeRuntime: Pick<ScriptRuntime, 'resolveExecutable'>;
  readonly conversations: { readonly hooks: Pick<ConversationHooks, 'install'> };
}

export function openHooks(needs: HookRuntimeNeeds): { readonly hooks: HooksService } {
  const { agentHome, conversations, desktop, handlers, nodeRuntime, scope, settings } = needs;
  const { installation, log } = desktop;
  const { governance, settingsStore } = settings;
  const folder = managedConfigDir(process, installation.isPackagedApp);
  // True only if `managedConfigDir` settled on exactly the folder that the variable names, blanks
  // around it removed.
  const isOwnFolder = folder === process.env.QUORVANE_MANAGED_CONFIG_DIR?.trim();
  let isDue = false;
  // Changes often come together.
  const tellAgents = () => {
    // Of three changes in one go, the first queues a sync and the other two return here, so the
    // agents are told once.
    if (isDue) return;
    isDue = true;
    // Waiting for a later turn of the event loop also means that `hooks`, declared below, is
    // assigned by then, even if `tellAgents` is called while the service is still being
    // constructed.
    setImmediate(() => {
      // Cleared before the sync, so that a change arriving during it queues another round, and a
      // sync that throws doesn't block later ones.
      isDue = false;
      hooks.syncAgent();
    });
  };
  const hooks: HooksService = new HooksService({
    scope,
    governance,
    // A developer who names another folder means it.
    managed: new ManagedHooks({ folder, trust: isOwnFolder ? () => undefined : managedFileTrust(tellAgents), log }),
    // Asked at each use, so a change of policy or setting counts without building the service
    // again.
    runsOnlyManaged: () => hooksManagedOnly(governance),
    runsChatHooks: () => settingsStore.get('experimental.lifecycle_hooks'),
    agentHome,
    // Without a usable Node the hooks still run, on the application's own executable. The search
    // is repeated on each call, so a runtime that turns up later is used.
    runtime() {
      try {
        return nodeRuntime.resolveExecutable();
      } catch (error) {
        log.warn('hooks', 'Hooks run on the Node of the application', { error: messageOf(error) });
        return process.execPath;
      }
    },
    // A chat's agent has its id.
    conversationOf: (sessionKey) => (sessionKey.startsWith('conv') ? sessionKey : undefined),
    environment: () => withoutNpm(withoutDebugger(process.env)),
    log,
  });
  registerHooks(handlers, hooks);
  conversations.hooks.install(chatHooks(hooks));
  // The first sync is only queued here, so it runs after the three listeners below are in place.
  tellAgents();
  governance.onChange(tellAgents);
  scope.onAccountKeyChange(tellAgents);
  // They speak the language of the window.
  settingsStore.onChange(tellAgents);
  return { hooks };
}
