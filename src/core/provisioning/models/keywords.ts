// Models that hear a keyword, such as the one that wakes the assistant. They come as archives of the speech toolkit.

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelFolders } from './folders.ts';

export interface KeywordModel {
  readonly id: string;
  /** The archive, and the folder in it. */
  readonly release: string;
  readonly sizeMb: number;
  readonly bytes: number;
  readonly languages: readonly string[];
  readonly recommended: boolean;
  /** Of the archive. Without it the model can't be downloaded (`readPinnedModels`). */
  readonly sha256?: string;
}

/** The release of the speech toolkit that has the archives. */
export const KWS_RELEASE_TAG = 'kws-models';

export const KWS_MODELS: readonly KeywordModel[] = [
  {
    id: 'wake-kws-zh-en',
    release: 'sherpa-onnx-kws-zipformer-zh-en-3M-2025-12-20',
    sizeMb: 32,
    bytes: 32_885_699,
    languages: ['zh', 'en'],
    recommended: true,
  },
  {
    id: 'wake-kws-zh',
    release: 'sherpa-onnx-kws-zipformer-wenetspeech-3.3M-2024-01-01',
    sizeMb: 32,
    bytes: 32_654_866,
    languages: ['zh'],
    recommended: false,
  },
  {
    id: 'wake-kws-en',
    release: 'sherpa-onnx-kws-zipformer-gigaspeech-3.3M-2024-01-01',
    sizeMb: 17,
    bytes: 17_626_723,
    languages: ['en'],
    recommended: false,
  },
];

/** Python packages that hear keywords with these models. */
export const KWS_RUNTIME_SPECS: readonly { readonly spec: string; readonly module: string }[] = [
  { spec: 'sherpa-onnx>=1.12,<2', module: 'sherpa_onnx' },
  { spec: 'sentencepiece>=0.2', module: 'sentencepiece' },
  { spec: 'pypinyin>=0.50', module: 'pypinyin' },
];

/** The worker that listens for keywords. */
export const VOICE_FRONTEND_MODEL = 'voice-frontend';

export const kwsModelDir = ({ own }: Pick<ModelFolders, 'own'>, model: KeywordModel): string =>
  join(own, 'sherpa-onnx', model.release);

export function kwsModelReady(folders: ModelFolders, model: KeywordModel): boolean {
  if (folders.removing.has(model.id)) return false;
  let names: readonly string[];
  try {
    names = readdirSync(kwsModelDir(folders, model));
  } catch {
    return false;
  }
  const hasPart = (part: string) => names.some((name) => name.startsWith(part) && name.endsWith('.onnx'));
  return names.includes('tokens.txt') && ['encoder', 'decoder', 'joiner'].every(hasPart);
}
