// Answers the page where people save the speech models of this computer in a file, or take them from one.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { askUser, pickFiles } from '../../base/dialogs/dialogParent.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { SpeechWorkers } from '../../core/provisioning/python/commands.ts';
import type { Window } from '../../host/index.ts';
import { exportVoiceModelPack, importVoiceModelPack, type ModelPackNeeds, packName } from './modelPack.ts';

export interface ModelPackCommandNeeds extends ModelPackNeeds {
  readonly speech: Pick<SpeechWorkers, 'invalidateStreamingAsr' | 'invalidateVoiceFrontend' | 'shutdownLocalAsr'>;
  readonly dialog?: typeof pickFiles;
}

/**
 * Built for each dialog, so the label is translated when it is shown.
 */
const filters = () => [{ name: t('语音模型包'), extensions: ['tar'] }];

/**
 * Both handlers answer with a result instead of throwing: `canceled` when no file was chosen, a
 * `message` when the work failed.
 */
export function registerVoiceModelPackHandlers({ handle }: Registrar, needs: ModelPackCommandNeeds): void {
  const { speech, dialog = pickFiles } = needs;
  const canceled = { ok: false, canceled: true } as const;

  handle('VOICE_MODEL_PACK_EXPORT', async ({ includeLarge }, parent) => {
    // A proposed place in the home folder; the dialog's answer decides where the pack goes.
    const at = join(homedir(), packName());
    const [path] = await dialog({ kind: 'save', title: t('导出语音模型包'), at, filters: filters(), parent });
    if (!path) return canceled;
    try {
      // Anything but a plain `true` from the page leaves the large models out.
      return { ok: true, ...(await exportVoiceModelPack(path, { includeLarge: includeLarge === true }, needs)) };
    } catch (error) {
      return { ok: false, message: userFacingError(error, t('导出失败')) };
    }
  });

  handle('VOICE_MODEL_PACK_IMPORT', async (_asked, parent) => {
    const [path] = await dialog({ kind: 'open', title: t('导入语音模型包'), filters: filters(), parent });
    if (!path) return canceled;
    try {
      // Folders and machine come from `needs`; the question and the stopping of speech are added
      // here because they depend on the window and the workers.
      const imported = await importVoiceModelPack(path, {
        ...needs,
        agreesToPackages: () => asksForPackages(parent),
        // Files in use can still be replaced on most systems.
        stopSpeech: () => speech.shutdownLocalAsr().catch(() => {}),
      });
      // Reached only after a successful import, when the files on disk are no longer those that
      // were there before.
      speech.invalidateVoiceFrontend();
      speech.invalidateStreamingAsr();
      return { ok: true, ...imported };
    } catch (error) {
      return { ok: false, message: userFacingError(error, t('导入失败')) };
    }
  });
}

/**
 * Only the first button, index 0, is a yes. `usual` and `cancel` both point to 1, so confirming
 * without a choice or closing the dialog brings the models alone.
 */
async function asksForPackages(parent: Window): Promise<boolean> {
  const chosen = await askUser({
    kind: 'choose',
    tone: 'question',
    parent,
    message: t('这个语音模型包还带有运行组件，要一起导入吗？'),
    detail: t('运行组件是程序，会在这台电脑上运行。只有信任这个文件的来源时才导入。'),
    buttons: [t('一起导入'), t('只导入模型')],
    usual: 1,
    cancel: 1,
  });
  return chosen === 0;
}
