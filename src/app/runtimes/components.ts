// What people can have on this computer beside the application: speech models and what runs them.

import { askUser } from '../../base/dialogs/dialogParent.ts';
import { runtimeResourcesPath, shellResource } from '../../base/places/resources.ts';
import { t } from '../../base/texts/translate.ts';
import { agentVendorDir } from '../../core/engines/launch/installed.ts';
import { resolveAgentPython } from '../../core/engines/launch/python.ts';
import { openModelFolders } from '../../core/provisioning/models/folders.ts';
import { readPinnedModels } from '../../core/provisioning/models/pinned.ts';
import { catalogueOf } from '../../core/provisioning/python/catalogue.ts';
import { registerPyExtHandlers, type SpeechWorkers } from '../../core/provisioning/python/commands.ts';
import { dependencyHealer } from '../../core/provisioning/python/healing.ts';
import { PyPluginInstaller } from '../../core/provisioning/python/installer.ts';
import { generalInterpreter } from '../../core/provisioning/python/interpreters.ts';
import { installAutoHeal } from '../../core/runtime/heal.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { installPythonPackage } from '../../features/set-up/requirements/python.ts';
import { registerVoiceModelPackHandlers } from '../../features/voice/modelPackCommands.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** Nobody listens yet, so no model is in use. */
const noSpeech: SpeechWorkers = {
  // These do nothing but fulfil the type. The installer calls the unloading through unloadModel,
  // so it must be there and resolve even while no speech runs.
  unloadLocalAsrModel: async () => {},
  shutdownLocalAsr: async () => {},
  invalidateVoiceFrontend: () => {},
  invalidateStreamingAsr: () => {},
};

export interface ComponentNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'scope'> {
  readonly yelvoApiProc: YelvoApiProc | null;
  /**
   * When left out, noSpeech takes its place in openLocalComponents, so the installer and both
   * groups of handlers share the same object either way.
   */
  readonly speech?: SpeechWorkers;
}

/**
 * Builds one installer and hands it to the Python handlers, the voice handlers and the healing, so
 * that all of them work on the same folders and catalogue. Callers get it back with the folders
 * and the pinned models.
 */
export function openLocalComponents({ desktop, handlers, scope, speech = noSpeech, yelvoApiProc }: ComponentNeeds) {
  const { installation, log } = desktop;
  const modelFolders = openModelFolders(installation.userDataDir);
  const pinnedModels = readPinnedModels(shellResource(installation, 'config'));
  const pyPluginInstaller = new PyPluginInstaller({
    // This folder, the private root and the interpreter are given as functions, so they are looked
    // up when the installer needs them and not fixed at the start.
    vendorDir: () => agentVendorDir(installation),
    privateRoot: () => scope.privateRoot(),
    python: () => generalInterpreter(installation),
    log,
    catalogue: catalogueOf(pinnedModels),
    folders: modelFolders,
    resourcesDir: () => runtimeResourcesPath(installation),
    unloadModel: speech.unloadLocalAsrModel,
  });
  registerPyExtHandlers(handlers, pyPluginInstaller, speech);
  registerVoiceModelPackHandlers(handlers, {
    folders: modelFolders,
    // Wrapped in an arrow so that the method keeps its installer as `this`. Handing over the bare
    // method would lose it.
    packagesFolder: () => pyPluginInstaller.packagesFolder(),
    speech,
  });
  // Healing ends in a restart of the service. Without a service process there is nothing to
  // restart, so none is installed.
  if (yelvoApiProc) {
    const heal = dependencyHealer({
      installer: pyPluginInstaller,
      confirm: agreesToPackage,
      // Packages for scripts go into the agents' Python, which is resolved anew for each
      // installation. It is found in another way than the interpreter that the installer above
      // works with.
      installForScripts: async (spec) => installPythonPackage(await resolveAgentPython(installation), spec, log),
    });
    // The order matters: a package is of use to the service only after a restart, and the answer
    // is whether it is ready after that. If heal gives false, for instance because nothing was
    // installed, the running service is left alone.
    installAutoHeal(async (error) => {
      if (!(await heal(error))) return false;
      await yelvoApiProc.restart('package-installed');
      return yelvoApiProc.isReady();
    });
  }
  return { modelFolders, pinnedModels, pyPluginInstaller };
}

async function agreesToPackage(spec: string): Promise<boolean> {
  // The answer is the index of the button. The second one, index 1, also stands for cancelling, so
  // a dialog that is dismissed counts as a refusal.
  const chosen = await askUser({
    kind: 'choose',
    tone: 'question',
    message: t('还缺 Python 包「{name}」，要安装吗？', { name: spec }),
    detail: t('它会从网上下载，装到 AI 员工运行脚本用的 Python 里。'),
    buttons: [t('安装'), t('暂不安装')],
    cancel: 1,
  });
  // Only index 0, the first button, agrees. If the buttons change places, this number and `cancel`
  // have to change with them.
  return chosen === 0;
}
