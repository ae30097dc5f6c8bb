// The agent's local service: starts beside the application's windows and goes with the account when it signs out.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import type { AgentReport } from '../../core/engines/agentReport.ts';
import { resolveAgentLaunch } from '../../core/engines/launch/forms.ts';
import { agentVendorDir } from '../../core/engines/launch/installed.ts';
import { recordAgentFeaturesFromHealth } from '../../core/engines/worker/features.ts';
import { readAutomationChoiceFiles } from '../../core/runtime/automationChoice.ts';
import { YelvoApiProc } from '../../core/runtime/service.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface RuntimeServiceNeeds extends RuntimeNeeds {
  readonly agentHome: () => string;
  readonly agentReport: AgentReport;
}

export function startRuntimeService(needs: RuntimeServiceNeeds): YelvoApiProc {
  const { account, agentHome, agentReport, desktop, scope } = needs;
  const { installation, log } = desktop;
  const service = new YelvoApiProc({
    vendorDir: agentVendorDir(installation),
    stateDir: scope.accountPath('yelvo-api'),
    deviceRoot: scope.deviceRoot(),
    packaged: installation.isPackagedApp,
    log,
    findLaunch: (options) => resolveAgentLaunch('server', options),
    agentHome,
    readAutomationChoices: () => readAutomationChoiceFiles(scope.privateRoot()),
    onHealth: (answer) => {
      recordAgentFeaturesFromHealth(answer);
      agentReport.noteAgentSandboxFromHealth(record(answer));
    },
  });
  account.services.add('yelvo', {
    // Also one that had given up: a new sign-in gives it another chance.
    isRunning: () => true,
    start: () => service.restart('relogin'),
    stop: () => service.stop(),
  });
  onAppWillQuit('yelvo-api', () => service.stop());
  // Nobody waits for it: whoever needs the service asks whether it is ready.
  service.start().catch((error) => log.warn('yelvo-api', '[yelvo-api] 启动失败', { error: messageOf(error) }));
  return service;
}
