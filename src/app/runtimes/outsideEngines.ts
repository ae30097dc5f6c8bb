// The engines of others, with the programs that they need. Nothing of them starts before somebody talks with one.

import { dirname, join } from 'node:path';
import { type Loose, record, text } from '../../base/loose.ts';
import { engineManifest, runtimeResourcesPath } from '../../base/places/resources.ts';
import {
  ClaudeCodeEngine,
  HermesEngine,
  RUZURIDA_COMMAND,
  RUZURIDA_EXCLUDED_EXEC_PATH,
  RuzuRidaAdapter,
} from '../../core/engines/outside/engines.ts';
import { RuzuRidaRuntime } from '../../core/engines/outside/ruzuridaRuntime.ts';
import { ScriptRuntime } from '../../core/engines/outside/scriptRuntime.ts';
import { probeScriptRuntime } from '../../core/engines/outside/scriptRuntimeChoice.ts';
import { brainsOfRoles } from '../../core/models/settings/roleBrain.ts';
import { GENERAL_ASSISTANT } from '../../features/conversations/conversation.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface OutsideEngineNeeds
  extends Pick<RuntimeNeeds, 'account' | 'desktop' | 'offline' | 'scope' | 'settings'> {
  readonly agentHome: () => string;
}

export function openOutsideEngines({ account, agentHome, desktop, offline, scope, settings }: OutsideEngineNeeds) {
  const { installation, log } = desktop;
  const configOf = (engineId: string): Loose => record(settings.appConfig.engines?.[engineId]);
  const brainOf = brainsOfRoles({
    appConfig: settings.appConfig,
    agentHome,
    lockBrainToBrandChannel: account.brandChannel?.lockBrainToBrandChannel,
  });
  const usualBrain = () => brainOf(GENERAL_ASSISTANT);
  const nodeRuntime = new ScriptRuntime({
    // The application itself runs on the Node that it ships with.
    bundledPath: dirname(process.execPath),
    userDataPath: scope.devicePath('runtimes', 'node'),
    activeVersionFile: scope.devicePath('runtimes', 'node.json'),
    useDownloadedForExecution: true,
    log,
  });
  const ruzuridaRuntime = new RuzuRidaRuntime({
    bundledPath: join(runtimeResourcesPath(installation), 'vendor', 'ruzurida'),
    downloadsPath: scope.devicePath('runtimes', 'ruzurida'),
    activeVersionFile: scope.devicePath('runtimes', 'ruzurida.json'),
    manifestUrl: text(configOf('ruzurida').manifestUrl),
    allowOnlineDownload: !offline,
    log,
  });
  const isExcluded = record(engineManifest(installation).ruzurida).include === false;
  const ruzuridaAdapter = new RuzuRidaAdapter({
    executablePath: () =>
      isExcluded ? RUZURIDA_EXCLUDED_EXEC_PATH : (ruzuridaRuntime.findActivation()?.executablePath ?? RUZURIDA_COMMAND),
    scriptRuntime: () => probeScriptRuntime(() => nodeRuntime.resolveExecutable(), log),
    usualBrain,
    answersQuestions: process.env.QUORVANE_RUZURIDA_BIDIRECTIONAL === '1',
    log,
  });
  const hermes = new HermesEngine(configOf('hermes'), log);
  return {
    nodeRuntime,
    ruzuridaRuntime,
    ruzuridaAdapter,
    outsideEngines: [ruzuridaAdapter, hermes, new ClaudeCodeEngine(usualBrain, log)],
  };
}
