// The engines that agents run on, ready to be used or with the reason why not, and what every agent is told at its start.

import { record, text } from '../../base/loose.ts';
import { engineManifest } from '../../base/places/resources.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { t } from '../../base/texts/translate.ts';
import { AgentReport } from '../../core/engines/agentReport.ts';
import { AgentVariables } from '../../core/engines/agentVariables.ts';
import { PowerGuard } from '../../core/engines/keepAwake.ts';
import { resolveQuorvaneLauncherPath } from '../../core/engines/launch/installed.ts';
import { resolveAgentNetworkRegion } from '../../core/engines/networkRegion.ts';
import { QuorvaneAgentEngine } from '../../core/engines/own/ownEngine.ts';
import { EngineRegistry } from '../../core/engines/registry.ts';
import { AgentRuntimeFlagStore } from '../../core/engines/runtimeFlags.ts';
import { SessionRegistry } from '../../core/engines/sessionRegistry.ts';
import { DB_ALLOW_LOOPBACK_ENV, LocalDatabases } from '../../core/governance/localDatabases.ts';
import { defaultModelRef } from '../../core/models/settings/modelSettings.ts';
import { buildBrainConfigPatch } from '../../core/models/settings/patch.ts';
import { connectorSecretVariables } from '../../features/connectors/connectorSecrets.ts';
import type { AgentDoors } from './agentDoors.ts';
import type { openApprovals } from './approvals.ts';
import type { Connectors } from './connectors.ts';
import { openOutsideEngines } from './outsideEngines.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/**
 * Each collaborator is narrowed to the members read here, so `initRuntimes` can spread whole
 * objects into one argument and a test would need only these few.
 */
export interface EngineNeeds extends RuntimeNeeds, Pick<Connectors, 'connectorGuard' | 'connectorSecrets'> {
  readonly approvals: Pick<ReturnType<typeof openApprovals>, 'execPolicy'>;
  /**
   * A function that tells the folder. It is called once below, when the engines are initialized.
   */
  readonly agentHome: () => string;
  /**
   * Only the bridge's `address` is needed. It is read through a function, when the agents'
   * variables are put together.
   */
  readonly workflowBridge: Pick<AgentDoors['workflowBridge'], 'address'>;
}

/**
 * Works in a fixed order: register the engines, choose the active one, hand out the model
 * configuration, then initialize. Each step relies on the one before. `initRuntimes` spreads the
 * result into most of its later steps, so a new member here becomes visible to all of those.
 */
export async function openEngines(needs: EngineNeeds) {
  const { account, agentHome, approvals, connectorGuard, connectorSecrets, desktop, offline, region, scope, settings } =
    needs;
  const { installation, log } = desktop;
  const { appConfig } = settings;
  const { workflowBridge } = needs;
  const engineRegistry = new EngineRegistry();
  const agentReport = new AgentReport({ log });
  // The text is worked out when somebody asks. Before the first report the optional chain gives
  // undefined, which is not 'none', so no explanation appears until the engine has really reported
  // that it has no sandbox.
  settings.settingsStore.explain('experimental.exec_sandbox', () =>
    agentReport.getAgentSandboxReport()?.backend === 'none'
      ? t('这台电脑上没有可用的沙箱，开启后命令仍不受限制')
      : undefined,
  );
  const agentRuntimeFlags = new AgentRuntimeFlagStore(scope);
  // Asked anew on each call, so that after a change of account both the databases and the agents'
  // identity follow the new user.
  const currentUser = () => record(account.serviceAuth.getAuthState().user);
  const localDatabases = new LocalDatabases({ scope, currentUser });
  // Agents inherit the application's variables, and whoever starts it must not decide this.
  delete process.env[DB_ALLOW_LOOPBACK_ENV];
  // Most members are functions, so values such as the bridge's address or the approval timeout are
  // read late. The folder and the awaited `connectorGuard` are settled here once. `offline` and
  // `region` become keys only if the needs have them, because spreading undefined adds nothing.
  const agentVariables = new AgentVariables({
    dataFolder: installation.userDataDir,
    flags: agentRuntimeFlags,
    bridge: () => workflowBridge.address,
    identity: () => ({
      user: currentUser(),
      sharedDir: scope.devicePath('shared-credentials'),
    }),
    connectorTokens: () => connectorSecretVariables(connectorSecrets),
    connectorGuard: await connectorGuard(),
    approvalTimeoutSeconds: () => approvals.execPolicy.getApprovalTimeoutSeconds(),
    databaseSwitch: () => localDatabases.variables(),
    ...(offline && { offline }),
    ...(region && { region: () => resolveAgentNetworkRegion(region) }),
  });
  const ownEngine = new QuorvaneAgentEngine({
    excludedByPackaging: record(engineManifest(installation)['quorvane-agent']).include === false,
    childEnv: () => agentVariables.agentBridgeEnv(),
    oneShotEnv: () => agentVariables.sessionDynamicEnv(),
    // The report is stored before the settings announce a change: whoever then asks for the
    // sandbox explanation above must find the new report, not the earlier one.
    onReady: (report) => {
      agentReport.noteAgentReady(report);
      settings.settingsStore.noteChange();
    },
    log,
  });
  // The engines themselves are taken out for registration. Whatever else was opened with them goes
  // on to the callers through the return value.
  const { outsideEngines, ...outside } = openOutsideEngines(needs);
  for (const engine of [ownEngine, ...outsideEngines]) engineRegistry.register(engine);
  // Attached before `initializeAll`, so that a failure during it is logged.
  engineRegistry.on('engine:init_failed', (failure) => log.warn('engine', '引擎初始化失败', failure));

  const chosen = text(appConfig.engines?.default);
  // All engines must be registered by now. If the settings name an id that the registry doesn't
  // have, `get` yields nothing and the own engine becomes the active one.
  engineRegistry.setActive(engineRegistry.get(chosen)?.engineId ?? ownEngine.engineId);
  await engineRegistry.broadcastConfigPatch(buildBrainConfigPatch(appConfig));
  // Options are keyed by engine id. For the own engine the entry from the settings is spread last,
  // so a `defaultProvider` written there wins over the one from `defaultModelRef`.
  await engineRegistry.initializeAll({
    [ownEngine.engineId]: {
      executablePath: resolveQuorvaneLauncherPath(installation),
      quorvaneHome: agentHome(),
      defaultProvider: defaultModelRef(appConfig).provider,
      ...record(appConfig.engines?.[ownEngine.engineId]),
    },
    // They need no preparation, and a look at them would start programs.
    ...Object.fromEntries(outsideEngines.map(({ engineId }) => [engineId, { enabled: false }])),
  });
  // The registry is read at the call. All engines begin to stop at once, and one that fails
  // rejects the whole without holding back the others.
  const shutdown = () => Promise.all(engineRegistry.getAll().map((engine) => engine.shutdown()));
  settings.accountResets.onAccountReset(shutdown);
  // Sessions that are closed before their processes end don't take that for a crash.
  onAppWillQuit('engines', shutdown);
  return {
    ...outside,
    engineRegistry,
    sessionRegistry: new SessionRegistry(log),
    ownEngine,
    agentReport,
    agentRuntimeFlags,
    agentVariables,
    localDatabases,
    powerGuard: new PowerGuard(log),
  };
}
