// What people may know of their computer: the system's permissions, whether it is strong enough, and whether AI employees
// can operate other applications on it.

import { relaunch } from '../../base/relaunch.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import { PERMISSION_IDS } from '../../bridge/requests/machine.ts';
import { agentVendorDir } from '../../core/engines/launch/installed.ts';
import { computerUseStatus } from '../machine/computerUse.ts';
import { tryLocalNetwork } from '../machine/localNetwork.ts';
import { AppPermissions } from '../machine/permissions.ts';
import { checkSystemRequirements } from '../machine/requirements.ts';
import { systemAccess } from '../machine/systemAccess.ts';
import { argumentsOfNewStart } from './runtimeBoot.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/**
 * Registers the handlers for questions about this computer. They share one `AppPermissions`, so
 * the permissions page and the computer-use status get their answers from the same place.
 */
export function answerMachineQuestions({ backgroundWork, desktop, handlers, mainWindow }: RuntimeNeeds): void {
  const { host, installation } = desktop;
  const permissions = new AppPermissions({
    access: systemAccess(() => mainWindow.current()),
    openAddress: (address) => host.system.openAddress(address),
    tryLocalNetwork,
  });
  handlers.handle('APP_PERMISSIONS_CHECK', () => permissions.check());
  handlers.handle('APP_PERMISSIONS_OPEN', async (id) => {
    // The id comes in with the request, so it goes through `oneOf` with the known ids before it
    // can choose a page of the system's settings.
    await permissions.openSystemPreference(oneOf(PERMISSION_IDS, id));
    return undefined;
  });
  handlers.handle('APP_PERMISSIONS_TEST_NETWORK', () => permissions.testLocalNetwork());
  handlers.handle('APP_PERMISSIONS_REQUEST_MICROPHONE', () => permissions.requestMicrophone());
  handlers.handle('APP_PERMISSIONS_REQUEST_ACCESSIBILITY', () => permissions.requestAccessibility());
  handlers.handle('APP_PERMISSIONS_RESTART', async () => {
    // Restarts only if the background work lets the application quit. The answer is `undefined`
    // either way.
    if (await backgroundWork.mayQuit()) await relaunch(host, argumentsOfNewStart());
    return undefined;
  });
  handlers.handle('SYSTEM_REQUIREMENTS_CHECK', () => checkSystemRequirements(installation.userDataDir));
  handlers.handle('COMPUTER_USE_STATUS', () =>
    computerUseStatus({
      agentDir: agentVendorDir(installation),
      // Screens are read at each status request, so one plugged in later counts too. Only size and
      // scale are passed on, with `scale` under the name `scaleFactor`; the position is left out.
      displays: () =>
        host.system.screens().map(({ bounds, scale }) => ({
          width: bounds.width,
          height: bounds.height,
          scaleFactor: scale,
        })),
      permissions: () => permissions.check(),
    }),
  );
}
