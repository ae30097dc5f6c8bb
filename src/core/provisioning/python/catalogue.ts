// What people can have installed. Only what something here uses stands in it: models that understand speech, and Python
// packages that run them. A model whose files nobody can prove isn't offered, but is shown where it is there anyway.

import { i18nKey } from '../../../base/texts/translate.ts';
import { type KeywordModel, KWS_RUNTIME_SPECS } from '../models/keywords.ts';
import type { PinnedModels } from '../models/pinned.ts';
import type { SpeakerModel } from '../models/speakers.ts';
import type { StreamingModel } from '../models/streaming.ts';
import { WHISPER_SIZE_ORDER, type WhisperSize, whisperModelId } from '../models/whisper.ts';

export interface PythonPackage {
  /** As a package tool takes it: "sherpa-onnx>=1.12,<2". */
  readonly spec: string;
  /** What Python imports of it. */
  readonly module: string;
  readonly postInstall?: {
    /** The text of a Python program. It gets the folder of packages and what to put before addresses of the code host. */
    readonly program: string;
    /** In the folder of packages; they prove that it was done. */
    readonly readyFiles: readonly string[];
  };
}

export type Model =
  | { readonly family: 'whisper'; readonly size: WhisperSize }
  | { readonly family: 'keywords'; readonly model: KeywordModel }
  | { readonly family: 'streaming'; readonly model: StreamingModel }
  | { readonly family: 'speaker'; readonly model: SpeakerModel };

export interface CatalogueEntry {
  readonly id: string;
  /** The name of a model, or a source text. */
  readonly label: string;
  /** A source text: what it is good for. */
  readonly purpose: string;
  readonly sizeMb: number;
  readonly isOffered: boolean;
  readonly model: Model;
  /** What runs it. */
  readonly packages: readonly PythonPackage[];
}

const [speechToolkit = { spec: 'sherpa-onnx>=1.12,<2', module: 'sherpa_onnx' }] = KWS_RUNTIME_SPECS;
const whisperToolkit: PythonPackage = { spec: 'faster-whisper>=1.1,<2', module: 'faster_whisper' };

const whisperSizes: Readonly<Record<WhisperSize, { sizeMb: number; purpose: string; isOffered?: false }>> = {
  'large-v3': { sizeMb: 2950, purpose: i18nKey('听写最准确，需要性能好的电脑') },
  'large-v2': { sizeMb: 2950, purpose: i18nKey('听写准确，已有更新的版本'), isOffered: false },
  medium: { sizeMb: 1460, purpose: i18nKey('听写准确，速度适中') },
  small: { sizeMb: 465, purpose: i18nKey('听写较快，适合多数电脑') },
  base: { sizeMb: 140, purpose: i18nKey('听写很快，有时会听错') },
  tiny: { sizeMb: 75, purpose: i18nKey('听写最快，常会听错'), isOffered: false },
};

const streamingNames: Readonly<Record<string, string>> = {
  'asr-stream-zh': i18nKey('边说边写（中文）'),
  'asr-stream-zh-en': i18nKey('边说边写（中文和英文）'),
  'asr-stream-ar': i18nKey('边说边写（阿拉伯文）'),
};

const speakerNames: Readonly<Record<string, { label: string; purpose: string }>> = {
  'speaker-campplus': { label: i18nKey('声纹识别'), purpose: i18nKey('只听你一个人的声音') },
  'speaker-eres2netv2': { label: i18nKey('声纹识别（更准确）'), purpose: i18nKey('只听你一个人的声音') },
  'speaker-overlap-seg3': { label: i18nKey('多人同时说话'), purpose: i18nKey('听出有几个人在同时说话') },
};

const keywordNames: Readonly<Record<string, string>> = {
  'wake-kws-zh-en': i18nKey('语音唤醒（中文和英文）'),
  'wake-kws-zh': i18nKey('语音唤醒（中文）'),
  'wake-kws-en': i18nKey('语音唤醒（英文）'),
};

const megabytes = (bytes: number) => Math.ceil(bytes / 1024 / 1024);

export function catalogueOf({ keywords, speakers, streaming }: PinnedModels): readonly CatalogueEntry[] {
  return [
    ...WHISPER_SIZE_ORDER.map(
      (size): CatalogueEntry => ({
        id: whisperModelId(size),
        label: `Whisper ${size}`,
        isOffered: true,
        ...whisperSizes[size],
        model: { family: 'whisper', size },
        packages: [whisperToolkit],
      }),
    ),
    ...streaming.map(
      (model): CatalogueEntry => ({
        id: model.id,
        label: streamingNames[model.id] ?? model.id,
        purpose: streamingNames[model.id] ? i18nKey('你说话时文字就出现') : i18nKey('说完后再听一遍，改正文字'),
        sizeMb: megabytes(model.files.reduce((sum, { bytes }) => sum + bytes, 0)),
        isOffered: true,
        model: { family: 'streaming', model },
        packages: [speechToolkit],
      }),
    ),
    ...keywords.map(
      (model): CatalogueEntry => ({
        id: model.id,
        label: keywordNames[model.id] ?? model.id,
        purpose: i18nKey('说一句话就能叫醒助手'),
        sizeMb: model.sizeMb,
        isOffered: model.sha256 !== undefined,
        model: { family: 'keywords', model },
        packages: KWS_RUNTIME_SPECS,
      }),
    ),
    ...speakers.map(
      (model): CatalogueEntry => ({
        id: model.id,
        ...(speakerNames[model.id] ?? { label: model.id, purpose: '' }),
        sizeMb: megabytes(model.bytes),
        isOffered: model.sha256 !== undefined,
        model: { family: 'speaker', model },
        packages: [speechToolkit],
      }),
    ),
  ];
}
