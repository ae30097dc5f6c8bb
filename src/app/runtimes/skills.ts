// The skills of the account, its library, which follows its source, and the market of skills and employees.

import { text } from '../../base/loose.ts';
import { codeVersion, shellResource } from '../../base/places/resources.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { mainSiteUrl } from '../../core/accounts/cloudAddresses.ts';
import type { AgentVariables } from '../../core/engines/agentVariables.ts';
import { agentProcessEnv } from '../../core/engines/environment.ts';
import { startAgentProcess } from '../../core/engines/launch/agentProcess.ts';
import { resolveAgentLaunch } from '../../core/engines/launch/forms.ts';
import type { QuorvaneAgentEngine } from '../../core/engines/own/ownEngine.ts';
import { addDepartment } from '../../features/conversations/roles/marketRole.ts';
import { onDemandFolder, SkillLibrary } from '../../features/skills/library/installed.ts';
import { PackageHub } from '../../features/skills/market/packageHub.ts';
import { registerPackageHubHandlers } from '../../features/skills/market/register.ts';
import { marketTransport } from '../../features/skills/market/transport.ts';
import { registerSkills } from '../../features/skills/register.ts';
import { builtinSource, ChosenSource } from '../../features/skills/source/source.ts';
import { MarketStatistics } from '../../features/skills/sync/marketStatistics.ts';
import { SkillSync, skillCacheFolder } from '../../features/skills/sync/sync.ts';
import type { openConversations } from './conversations.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** The start has enough to do. */
const SYNC_AFTER_MS = 10_000;

export interface SkillNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope' | 'settings'> {
  readonly agentHome: () => string;
  readonly agentVariables: Pick<AgentVariables, 'agentBridgeEnv'>;
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'executablePath'>;
  readonly conversations: Pick<Awaited<ReturnType<typeof openConversations>>, 'installRolesFrom' | 'roleLoader'>;
}

/**
 * Builds the library and its sync first, since the market's callbacks use both, then the market,
 * and starts the first sync last, when all handlers are registered.
 */
export function openSkills(needs: SkillNeeds) {
  const { agentHome, desktop, handlers, scope, settings } = needs;
  const { host, installation, log } = desktop;
  const { fetch } = host.system;
  // The base address is read from the settings at each call. `published('hub')`, for example,
  // gives the main site's address followed by `/cdn/hub`. Those who need it later get a function,
  // not a finished string.
  const published = (path: string) => `${mainSiteUrl(text(settings.appConfig.auth?.api?.baseUrl))}/cdn/${path}`;
  const skillLibrary = new SkillLibrary(scope);
  const source = new ChosenSource(scope, () => builtinSource(published('skills.tar.gz')));
  const skillSync = new SkillSync({
    ...{ agentHome, fetch, log, scope, source },
    library: skillLibrary,
    agent: agentCommand(needs),
    shipped: shellResource(installation, 'bundled-skills'),
    version: codeVersion(installation),
    onStatus: (status) => broadcast('SKILL_SYNC_STATUS_CHANGED', status),
  });
  const marketStatistics = new MarketStatistics({
    file: scope.devicePath('package-hub', 'skill-statistics.json'),
    // Worked out when it is asked for, so it goes by the settings of that moment.
    address: () => published('skill-statistics.json'),
    fetch,
    onFresh: () => broadcast('SKILL_MARKET_STATS_CHANGED', {}),
  });
  registerSkills(handlers, { agentHome, library: skillLibrary, marketStatistics, skillSync, source });

  const { installRolesFrom, roleLoader } = needs.conversations;
  // The loader is told to read before the event goes out, so that listeners who then ask it for
  // the role do not get the state from before the change.
  const readRolesAnew = (roleId: string, filePath: string) => {
    roleLoader.loadAll();
    roleLoader.emit('role:updated', { roleId, filePath });
  };
  // Worked out once, when the skills are opened. The folder for roles below is worked out at each
  // call instead.
  const onDemand = onDemandFolder(scope);
  const packageHub = new PackageHub({
    kinds: {
      skill: {
        installDir: () => onDemand,
        catalogSourceDir: skillCacheFolder(scope),
        // The sync has to know the folder before the cached list is dropped; without dropping it
        // the library could go on showing the list from before the installation.
        onInstalled: () => {
          skillSync.registerExternalSkillsDir(onDemand);
          skillLibrary.invalidateListCache();
        },
        onRemoved: () => skillLibrary.invalidateListCache(),
      },
      role: {
        installDir: () => scope.accountPath('roles', 'custom', 'market'),
        // The department is written into the folder and awaited before the roles are read,
        // otherwise they would be loaded without it. A role with no department gets its category:
        // category 'sales' and no department gives 'sales'. If writing fails, the roles are not
        // read anew.
        async onInstalled({ category, department, id }, folder) {
          await addDepartment(folder, text(department) || category);
          readRolesAnew(id, folder);
        },
        // The folder is gone by then, so the event carries an empty path.
        onRemoved: (id) => readRolesAnew(id, ''),
      },
    },
    transport: marketTransport(() => published('hub')),
    cacheFolder: scope.devicePath('package-hub'),
    onProgress: (progress) => broadcast('PACKAGE_HUB_PROGRESS', progress),
    log,
  });
  registerPackageHubHandlers(handlers, { library: skillLibrary, packageHub });
  // The conversations were opened before there was a market, so they are handed it here.
  installRolesFrom(packageHub);

  // What is on this device is there at once; the source is asked when the start is over.
  void skillSync.sync({ offline: true });
  // `unref` lets the process end without waiting for this timer.
  setTimeout(() => {
    void skillSync.sync();
    void packageHub.purgeInstalledSkills();
  }, SYNC_AFTER_MS).unref();
  // The same two steps as at the start, but without the delay: the sync with the source begins
  // only once the offline one has succeeded.
  scope.onAccountKeyChange(() => void skillSync.sync({ offline: true }).then(() => skillSync.sync()));
  return {
    packageHub,
    skillLibrary,
    skillSync,
    // Reads the cached catalog only. Without one it returns the same empty list each time, so it
    // does not look like a newly fetched one.
    marketSkills: () => packageHub.cachedCatalog('skill')?.items ?? noSkills,
  };
}

const noSkills: readonly never[] = [];

/**
 * How the sync starts the agent's command line. Program, home and environment are worked out at
 * each start, not when the sync is built. Variables of the bridge win over those of the process
 * where names clash. Only stderr can be read: stdin and stdout are ignored.
 */
const agentCommand = ({ agentHome, agentVariables, desktop, ownEngine }: SkillNeeds) => ({
  executable: () => ownEngine.executablePath(),
  start: (args: readonly string[]) =>
    startAgentProcess(resolveAgentLaunch('cli', { launcher: ownEngine.executablePath() ?? '' }), args, {
      env: { ...agentProcessEnv(agentHome()), ...agentVariables.agentBridgeEnv() },
      stdio: ['ignore', 'ignore', 'pipe'],
      agentHome: agentHome(),
      log: desktop.log,
    }),
});
