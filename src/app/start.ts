// The start-up chain: what starts, in which order. A step that the application can do without takes care of its own
// failures; any other error ends the chain, and people still get their window.

import { homedir } from 'node:os';
import { installDialogParentGuard } from '../base/dialogs/dialogParent.ts';
import { openAuditTrail } from '../base/log/auditTrail.ts';
import { record } from '../base/loose.ts';
import { codeVersion } from '../base/places/resources.ts';
import { installIpcHandlerRegistry } from '../bridge/handlers.ts';
import { AccountScope } from '../core/accounts/accountScope.ts';
import { registerDataMoves } from '../core/accounts/commands/dataMoves.ts';
import { registerAuthHandlers } from '../core/accounts/commands/index.ts';
import { SealedFields } from '../core/accounts/sealedFields.ts';
import { ResidencyPolicies } from '../core/company-data/residency.ts';
import { shutUntilKeysArrive } from '../core/models/settings/startupKey.ts';
import { registerSettings } from '../core/settings/register.ts';
import { AgentLanguage } from './agentLanguage.ts';
import { registerAppMenu } from './appMenu.ts';
import { bootSteps } from './bootSteps.ts';
import { ClusterIdentity } from './clusterIdentity.ts';
import type { Desktop } from './desktop.ts';
import { startIdentityPoll } from './identityPoll.ts';
import { startEventLoopLagMonitor } from './lagMonitor.ts';
import { openLoginItem } from './loginItem.ts';
import { tellOfLostKeys } from './lostKeys.ts';
import { BackgroundWork } from './mainWindow/backgroundWork.ts';
import { MainWindow } from './mainWindow/mainWindow.ts';
import { openOfflineEdition } from './offlineEdition.ts';
import { tellOfPolicyProblem } from './policyProblem.ts';
import { initRuntimes, type RuntimeContext } from './runtimes/initRuntimes.ts';
import { bootRuntime } from './runtimes/runtimeBoot.ts';
import { openUpdates } from './runtimes/updates.ts';
import { watchStart } from './startTrouble.ts';
import { checkBuild } from './steps/checkBuild.ts';
import { openAccount } from './steps/openAccount.ts';
import { openSettings } from './steps/openSettings.ts';
import { resolveAccount } from './steps/resolveAccount.ts';
import { tellOfStuckItems } from './stuckItems.ts';
import { openTestChannel } from './testChannel.ts';
import { createTray } from './tray.ts';
import { openUiLanguage } from './uiLanguage.ts';

export async function start(desktop: Desktop): Promise<void> {
  const { installation, host, log } = desktop;
  const backgroundWork = new BackgroundWork({ log });
  // The guard is handed over before there is any window, so that the main window can have it from
  // its first opening.
  const mainWindow = new MainWindow(desktop, { opened: backgroundWork.installBackgroundCloseGuard });
  // For the menu and the tray: a person who quits there may be held back by work in the
  // background. When the last window closes without a crash, the application quits without this
  // question.
  const quitByHand = async () => {
    if (await backgroundWork.mayQuit()) await host.quit();
  };
  // The countdown to showing a window anyway begins here, before the first step that could hang or
  // fail.
  const watch = watchStart(desktop, mainWindow);
  // It may show for minutes what the application still lacks. Without a window the splash says that it is coming.
  const raiseEarly = host.on('started-again', () => mainWindow.current()?.show());
  const done = bootSteps(log);
  // The function is passed and not its result, since there is no window yet and it may be another
  // one later.
  installDialogParentGuard(host, mainWindow.current);
  // After a crash the window is brought back, and if that fails too, it is treated like a failed
  // start.
  host.on('closed-all', (crashed) => (crashed ? mainWindow.comeBack().catch(watch.failed) : host.quit()));
  try {
    // Without a manifest the preset is null, and region and policyKey are undefined. An error
    // thrown here skips all later steps, and watch.failed says why.
    const { preset = null, region, policyKey } = checkBuild(desktop) ?? {};
    const scope = new AccountScope(installation.userDataDir);
    const residency = new ResidencyPolicies(scope);
    // Reads the policy at each call, so the offline edition isn't tied to the hosts of this
    // moment.
    const privateHosts = () => residency.readResidencyPolicy().privateModelHosts;
    const offline = openOfflineEdition({ preset, userDataDir: installation.userDataDir, privateHosts, log });
    // Has to be finished before the first path within the account is asked for, which the audit
    // trail does right below.
    await resolveAccount(scope, log);
    const openTrail = () => void openAuditTrail(scope.accountPath('audit'));
    openTrail();
    // Each change of account opens the trail again, at the path that the scope gives then.
    scope.onAccountKeyChange(openTrail);
    done('账号');

    // The settings and the account client both take these sealed fields, so the system's secrets
    // are awaited before either is opened.
    const sealedFields = new SealedFields({ folder: scope.deviceRoot(), secrets: await host.system.secrets, log });
    const settings = openSettings(desktop, scope, sealedFields, preset);
    done('配置');

    const account = openAccount({ desktop, mainWindow, scope, settings, sealedFields });
    const environmentRole = process.env.DEPLOYMENT_ROLE;
    // Built before the identity poll, which needs it together with the account.
    const clusterIdentity = new ClusterIdentity({ scope, log, preset, environmentRole });
    startIdentityPoll({ ...account, mainWindow, clusterIdentity });
    done('账号服务');

    // Looked up once: the handlers go by this record. A module is off only if it says false, so
    // with { a: false } "a" is off, while "b", which isn't mentioned, is on.
    const modules = record(settings.appConfig.modules);
    const handlers = installIpcHandlerRegistry(host, {
      isModuleEnabled: (name) => modules[name] !== false,
      onSlow: (channel, report) => log.warn('ipc', `处理 ${channel} 时主进程停顿`, report),
    });
    // From here on, each registration needs the handlers installed just above.
    desktop.logPush.open(handlers, mainWindow.current);
    registerSettings(handlers, settings.settingsStore);
    registerAppMenu(handlers, quitByHand, log);
    const agentLanguage = new AgentLanguage({ preferredLanguages: () => host.system.languages(), log });
    openUiLanguage(handlers, { ...account, ...settings, syncAgentLocale: agentLanguage.sync });
    // Declared ahead of its value because the data moves are registered before the runtimes exist.
    // Until initRuntimes is done, places() gives undefined as the work folder.
    let runtimes: RuntimeContext | undefined;
    registerDataMoves(handlers, {
      ...{ ...account, sealedFields, appVersion: codeVersion(installation) },
      places: () => ({ data: scope.deviceRoot(), work: runtimes?.conversations.defaultFolder(), home: homedir() }),
    });
    const company = { policyKey, offline, residency };
    const needs = {
      agentLanguage,
      desktop,
      region,
      ...company,
      mainWindow,
      backgroundWork,
      scope,
      sealedFields,
      settings,
      account,
      handlers,
    };
    // Comes before the runtime boots, which has to know of the updates' startWaits. There may be
    // no updates at all, hence the question marks here and below.
    const updates = openUpdates(needs);
    const runtimeInstaller = await bootRuntime({ ...needs, startWaits: updates?.startWaits });
    // Fills the variable that places() reads, so from now on data moves know the work folder too.
    runtimes = await initRuntimes({ ...needs, runtimeInstaller });
    // Signing in needs the runtimes' account models, so these handlers can't be registered with
    // the others above.
    shutUntilKeysArrive(registerAuthHandlers(handlers, { ...account, models: runtimes.accountModels }));
    done('运行时');

    // The order counts: first the page is shown, then the watch stops its countdown, and only then
    // is the start reported as healthy to the updates.
    await mainWindow.showPage();
    await watch.succeeded();
    void updates?.confirmHealthyStartup();
    void openLoginItem({ system: host.system, scope, settingsStore: settings.settingsStore, log });
    const { appConfig } = settings;
    // Nobody waits for the tray. Until it has been created, backgroundWork doesn't count on one.
    void createTray({ desktop, mainWindow, appConfig, quitByHand }).then((isThere) => {
      backgroundWork.hasTray = isThere;
    });
    // This notice and the two after it run on their own, so a box left open doesn't keep the start
    // from finishing.
    void tellOfStuckItems(host, scope);
    void tellOfLostKeys(host, settings.userSettings);
    void tellOfPolicyProblem(host, settings.governance);
    done('主窗口');
  } catch (error) {
    // Tries to show the main window all the same, or else a box with the reason. Afterwards the
    // lines below run as after a good start.
    await watch.failed(error);
  }
  // Takes away the early listener before the lasting one is added, so a second launch isn't
  // answered twice. The early one did nothing without a window, while the lasting one asks the
  // main window itself to show.
  raiseEarly();
  host.on('started-again', () => mainWindow.show());
  openTestChannel(mainWindow.current);
  startEventLoopLagMonitor((lag) => log.warn('startup', '主线程停顿', lag));
}
