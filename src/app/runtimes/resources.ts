// What there is for employees to use, for pages and for agents, and the settings that their runtime reads.

import { agentVendorDir, resolveQuorvaneLauncherPath } from '../../core/engines/launch/installed.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { RequireLocalIdentity } from '../../core/models/settings/localIdentity.ts';
import type { PyPluginInstaller } from '../../core/provisioning/python/installer.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import { inUiLanguage } from '../../features/conversations/roles/catalogue.ts';
import type { RoleLoader } from '../../features/conversations/roles/roleLoader.ts';
import { ResourceGateway } from '../../features/resources/gateway.ts';
import { ownKinds } from '../../features/resources/ownKinds.ts';
import { registerResourceHandlers } from '../../features/resources/register.ts';
import { runtimeKinds } from '../../features/resources/runtimeKinds.ts';
import { RuntimeQuestions } from '../../features/resources/runtimeQuestions.ts';
import { toolKinds } from '../../features/resources/toolKinds.ts';
import { type RuntimeSettingsNeeds, registerYelvoApiHandlers } from '../../features/runtime-settings/register.ts';
import type { SkillLibrary } from '../../features/skills/library/installed.ts';
import type { AgentDoors } from './agentDoors.ts';
import type { Connectors } from './connectors.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface ResourceNeeds extends RuntimeNeeds, Pick<AgentDoors, 'appServer'>, Pick<Connectors, 'connectors'> {
  readonly agentHome: () => string;
  /**
   * Only `getAll` is asked of the loader, so that a small stand-alone object will do as well.
   */
  readonly conversations: { readonly roleLoader: Pick<RoleLoader, 'getAll'> };
  readonly mainModel: RuntimeSettingsNeeds['mainModel'];
  readonly modelInUse: () => string | undefined;
  readonly pyPluginInstaller: Pick<PyPluginInstaller, 'list'>;
  readonly requireLocalIdentity: RequireLocalIdentity;
  readonly skillLibrary: Pick<SkillLibrary, 'listInstalledSkills'>;
  /**
   * May be left out; the settings handlers are then given undefined.
   */
  readonly tokenTracker?: Pick<TokenTracker, 'record'>;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'activeProvider' | 'getClientIfReady'>;
  readonly yelvoApiProc: YelvoApiProc | null;
}

/**
 * Makes one gateway and gives it both to the page handlers and to the agents' server, so that both
 * get their answers from the same kinds.
 */
export function openResources(needs: ResourceNeeds): void {
  const { account, connectors, conversations, desktop, handlers, skillLibrary, yelvoApiBridge } = needs;
  const { installation, log } = desktop;
  // Asks the bridge each time, as a client that isn't ready at the start may be so later. Holding
  // on to the first answer would keep that state for good.
  const client = () => yelvoApiBridge.getClientIfReady();
  const runtime = new RuntimeQuestions({ client, log });
  // Both places are worked out at each call, so nothing is looked for on the disk before a kind
  // asks for it.
  const agent = () => ({
    folder: agentVendorDir(installation),
    launcher: resolveQuorvaneLauncherPath(installation),
  });
  // The three groups are spread into one object. If two of them had the same key, the later would
  // win: own kinds over tool kinds, and those over the runtime's.
  const gateway = new ResourceGateway(
    {
      ...runtimeKinds(runtime, client),
      ...toolKinds(runtime, {
        agentFolder: () => agent().folder,
        installedSkills: () => skillLibrary.listInstalledSkills(),
      }),
      ...ownKinds({
        agent,
        // Gives `label` the key `name` and leaves the other fields alone: `{ id: 'x', label:
        // 'Charts' }` becomes `{ id: 'x', name: 'Charts' }`. An item's own `name`, if it had one,
        // would be overwritten, since `name` comes after the spread.
        components: async () =>
          (await needs.pyPluginInstaller.list()).items.map(({ label, ...item }) => ({ ...item, name: label })),
        connectors,
        // Reads the loader at each question, so roles reloaded in the meantime and a changed
        // language show up without a new gateway.
        roles: () => conversations.roleLoader.getAll().map(inUiLanguage),
      }),
    },
    log,
  );
  registerResourceHandlers(handlers, gateway);
  needs.appServer.workWith({ resources: gateway });
  // The entries after `...needs` add to it or replace what it holds under the same key, so the
  // spread has to stay first.
  registerYelvoApiHandlers(handlers, {
    ...needs,
    // Asked at each call, because people sign in and out while these handlers stay registered.
    isSignedIn: () => account.serviceAuth.getAuthState().loggedIn,
    usualProvider: () => yelvoApiBridge.activeProvider(),
    usualModel: needs.modelInUse,
    tokenTracker: needs.tokenTracker,
    log,
  });
}
