// What people are told when this computer couldn't understand them. Where only a model is missing, they are offered it.

import { t } from '../../base/texts/translate.ts';
import type { LocalComponent } from '../../bridge/requests/localComponents.ts';

export interface FailedRecognition {
  /** Recognition couldn't even start. */
  readonly unavailable?: boolean;
  readonly error?: string;
}

export type RecognitionNotice =
  | { readonly ok: false; readonly message: string }
  | {
      readonly ok: false;
      readonly message: string;
      readonly needModelDownload: true;
      readonly modelId: string;
      readonly modelLabel: string;
      readonly modelSizeMb: number;
    };

const MODEL_MISSING = /模型未缓存|local_files_only|no such file|not.*cached/is;

/** `models` are those that write down speech, the most suitable first. Nothing when none of them would help. */
export function buildLocalFailure(
  { unavailable, error }: FailedRecognition,
  models: readonly Pick<LocalComponent, 'id' | 'label' | 'sizeMb' | 'installed'>[],
): RecognitionNotice | undefined {
  if (!unavailable) return { ok: false, message: error || t('语音识别失败') };
  const missing = models.find(({ installed }) => !installed);
  if (!missing || !MODEL_MISSING.test(error ?? '')) return undefined;
  return {
    ok: false,
    message: t('首次使用语音输入需要下载识别模型'),
    needModelDownload: true,
    modelId: missing.id,
    modelLabel: missing.label,
    modelSizeMb: missing.sizeMb,
  };
}
