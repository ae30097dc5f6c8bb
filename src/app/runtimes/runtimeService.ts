// The agent's local service: starts beside the application's windows once somebody is signed in, and goes with the account.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import type { ChosenMode } from '../../core/approvals/chosenMode.ts';
import type { AgentReport } from '../../core/engines/agentReport.ts';
import type { AgentVariables } from '../../core/engines/agentVariables.ts';
import { explainBlockedStart } from '../../core/engines/launch/blocked.ts';
import { resolveAgentLaunch } from '../../core/engines/launch/forms.ts';
import { agentVendorDir } from '../../core/engines/launch/installed.ts';
import type { QuorvaneAgentEngine } from '../../core/engines/own/ownEngine.ts';
import { recordAgentFeaturesFromHealth } from '../../core/engines/worker/features.ts';
import { withdrawAccountKey } from '../../core/models/agentHome/accountKey.ts';
import { YelvoApiProc } from '../../core/runtime/service.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface RuntimeServiceNeeds extends RuntimeNeeds {
  readonly agentHome: () => string;
  readonly agentReport: AgentReport;
  readonly agentVariables: AgentVariables;
  readonly approvals: { readonly chosenMode: Pick<ChosenMode, 'mode'> };
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'useService'>;
}

export function startRuntimeService(needs: RuntimeServiceNeeds): YelvoApiProc {
  const { account, agentHome, agentReport, agentVariables, approvals, desktop, ownEngine, scope } = needs;
  const { installation, log } = desktop;
  const service = new YelvoApiProc({
    // Asked at each start: a repair may have put another one in force.
    get vendorDir() {
      return agentVendorDir(installation);
    },
    stateDir: scope.accountPath('yelvo-api'),
    deviceRoot: scope.deviceRoot(),
    packaged: installation.isPackagedApp,
    log,
    findLaunch: (options) => resolveAgentLaunch('server', options),
    explainBlockedStart,
    agentHome,
    environment: () => ({ ...agentVariables.agentEnvDefaults(), ...agentVariables.sessionDynamicEnv() }),
    readAutomationChoices: () => ({ mode: { value: approvals.chosenMode.mode(), at: 0 } }),
    onHealth: (answer) => {
      recordAgentFeaturesFromHealth(answer);
      agentReport.noteAgentSandboxFromHealth(record(answer));
    },
  });
  ownEngine.useService(service);
  needs.agentLanguage.follow(service);
  const withdrawKey = () => {
    try {
      withdrawAccountKey(agentHome());
    } catch (error) {
      log.warn('auth', '未能从智能体目录中移除账号的模型密钥', { error: messageOf(error) });
    }
  };
  account.services.add('yelvo', {
    // Also one that had given up: a new sign-in gives it another chance.
    isRunning: () => true,
    start: () => service.restart('relogin'),
    stop: () => {
      withdrawKey();
      return service.stop();
    },
  });
  onAppWillQuit('yelvo-api', () => service.stop());
  if (!account.serviceAuth.getAuthState().loggedIn) {
    withdrawKey(); // the last run may have ended before it could
    account.services.startAtSignIn('yelvo');
    return service;
  }
  // Nobody waits for it: whoever needs the service asks whether it is ready.
  service.start().catch((error) => log.warn('yelvo-api', '[yelvo-api] 启动失败', { error: messageOf(error) }));
  return service;
}
