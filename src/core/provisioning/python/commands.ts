// Answers the page where people install and remove what runs on this computer.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { send } from '../../../bridge/pushes.ts';
import { DOWNLOAD_SOURCES } from '../../../bridge/requests/localComponents.ts';
import type { PyPluginInstaller } from './installer.ts';

/** Whoever listens to people on this computer has models open. */
export interface SpeechWorkers {
  /** Ends the worker of the model with this id, and waits until it has let go of the files. */
  unloadLocalAsrModel(id: string): Promise<void>;
  shutdownLocalAsr(): Promise<void>;
  /** Looks anew for models that hear keywords. */
  invalidateVoiceFrontend(): void;
  /** Looks anew for models that write along. */
  invalidateStreamingAsr(): void;
}

export function registerPyExtHandlers(
  { handle }: Registrar,
  installer: PyPluginInstaller | undefined,
  speech: Pick<SpeechWorkers, 'invalidateStreamingAsr' | 'invalidateVoiceFrontend'>,
): void {
  const notReady = () => t('依赖安装器未就绪');
  const tellSpeech = (id: string) => {
    if (id.startsWith('wake-kws-')) speech.invalidateVoiceFrontend();
    if (id.startsWith('asr-stream-')) speech.invalidateStreamingAsr();
  };

  handle('PY_EXT_LIST', async () => {
    const nothing = { ok: false, items: [], pluginsDir: '', uvAvailable: false };
    if (!installer) return { ...nothing, message: notReady() };
    return installer.list().catch((error) => ({ ...nothing, message: userFacingError(error, t('加载失败')) }));
  });

  handle('PY_EXT_INSTALL', async (asked, from) => {
    const id = text(asked.id);
    const failed = (error: string) => ({ ok: false, id, installed: false, error });
    if (!installer) return failed(notReady());
    const source = DOWNLOAD_SOURCES.find((known) => known === (asked.source ?? 'auto'));
    if (!source) return failed(t('无效的下载通道'));
    const result = await installer.install(id, (progress) => send(from, 'PY_EXT_INSTALL_PROGRESS', progress), source);
    if (result.ok) tellSpeech(id);
    return result;
  });

  handle('PY_EXT_REMOVE', async (asked) => {
    const id = text(asked.id);
    if (!installer) return { ok: false, id, error: notReady() };
    const result = await installer.remove(id);
    if (result.ok) tellSpeech(id);
    return result;
  });
}
