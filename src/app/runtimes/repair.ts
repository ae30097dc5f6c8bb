// Repairs our own engine when it doesn't start, for whoever meets that first.

import { ENGINE_NOT_STARTED } from '../../base/errors/engineStart.ts';
import { text } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { relaunch } from '../../base/relaunch.ts';
import {
  type EngineRepairCommandNeeds,
  followEngineStarts,
  registerEngineRepairHandlers,
  reportEngineStartFailure,
} from '../../core/repair/commands.ts';
import { EngineRepairLadder } from '../../core/repair/ladder.ts';
import { mendSettings } from '../../core/repair/settings.ts';
import { repairServices } from '../../core/repair/steps.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { openConversations } from './conversations.ts';
import { retellConversations } from './engineCommands.ts';
import type { openEngines } from './engines.ts';
import type { openModelSettings } from './modelSettings.ts';
import { argumentsOfNewStart } from './runtimeBoot.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface RepairNeeds
  extends RuntimeNeeds,
    Pick<Awaited<ReturnType<typeof openEngines>>, 'engineRegistry' | 'ownEngine'>,
    Pick<ReturnType<typeof openModelSettings>, 'applyModelRuntimeChange'> {
  /**
   * A function, since the home is looked up only when settings are mended.
   */
  readonly agentHome: () => string;
  readonly conversations: Awaited<ReturnType<typeof openConversations>>;
  /**
   * Null where there is no such service. `followService` then listens to nothing and reports
   * nothing.
   */
  readonly yelvoApiProc: YelvoApiProc | null;
}

/**
 * Builds a single ladder and hands it to everything that can set off or stop a repair: the
 * handlers, the follower of engine starts, the end of the application and the follower of the
 * service.
 */
export function openEngineRepair(needs: RepairNeeds): void {
  const { agentHome, applyModelRuntimeChange, backgroundWork, desktop, handlers } = needs;
  const { runtimeInstaller, scope, settings, yelvoApiProc } = needs;
  const { host, installation, log } = desktop;
  const { appConfig, company } = settings;
  const ladder = new EngineRepairLadder(
    repairServices({
      ...needs,
      installation,
      deviceRoot: scope.deviceRoot(),
      installer: () => runtimeInstaller,
      yelvoApi: () => yelvoApiProc,
      // Read at each call, so a choice made after the start counts for the next repair.
      chosenEngine: () => text(appConfig.engines?.default),
      // Tries the change on a copy and asks the company's rules what they refuse. With `{ default:
      // 'a', x: 1 }` and the engine `b`, they compare the present settings with `{ default: 'b',
      // x: 1 }`; an empty list of refusals means yes. The spread keeps the other engine settings,
      // so that nothing but the default differs and no other change can cause a refusal.
      // `appConfig` itself stays as it is.
      mayUse: (engineId) => {
        const engines = { ...appConfig.engines, default: engineId };
        return company.refusedChanges(appConfig, { ...appConfig, engines }).length === 0;
      },
      // Not awaited: the ladder goes on while conversations are told.
      onEngineChange: () => void retellConversations(needs),
      mendSettings: () =>
        mendSettings({ agentHome: agentHome(), writeModel: () => applyModelRuntimeChange('engine-repair'), log }),
      log,
    }),
  );
  const commands: EngineRepairCommandNeeds = {
    ladder,
    isPackagedApp: installation.isPackagedApp,
    // Work in the background is asked first; if it may not be ended, nothing happens. The new
    // start gets the arguments without `--without-runtime`, so the runtime is offered again.
    restart: async () => {
      if (await backgroundWork.mayQuit()) await relaunch(host, argumentsOfNewStart());
    },
    openAddress: (address) => host.system.openAddress(address),
    log,
  };
  registerEngineRepairHandlers(handlers, commands);
  // `followEngineStarts` runs right here and begins to follow; what it gives back is kept for the
  // end of the application.
  onAppWillQuit('engine-repair', followEngineStarts(commands));
  onAppWillQuit('engine-repair-run', () => ladder.cancel());
  followService(needs, ladder);
}

/** The service is the same program: when it has given up, chats would soon fail, too. */
function followService({ ownEngine, yelvoApiProc }: RepairNeeds, ladder: EngineRepairLadder): void {
  // Goes on only if the service says `unavailable` and there is a program to run. Without a
  // service the status is undefined, which differs from `unavailable`, so it returns at once.
  const look = () => {
    // An edition without the program has nothing to repair.
    if (yelvoApiProc?.getStatus() !== 'unavailable' || !ownEngine.executablePath()) return;
    void reportEngineStartFailure(ladder, ENGINE_NOT_STARTED, 'engine:service');
  };
  // Listens first and looks once afterwards: the service may have given up before this ran, and
  // then no further status would come to tell of it.
  yelvoApiProc?.on('status', look);
  look();
}
