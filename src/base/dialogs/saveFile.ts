// Asks people where to save a file. Whatever name they type, the file keeps an extension that opens it.

import { existsSync, realpathSync, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { FileFilter, FileQuestion, Window } from '../../host/index.ts';
import { writeFileAtomic } from '../files/atomicWrite.ts';
import { t } from '../texts/translate.ts';
import { pickFiles } from './dialogParent.ts';

const MAX_COPIES = 999;
/** The system takes away what the user's own settings keep from others. */
const USUAL_MODE = 0o666;

const labels: readonly (readonly [string, () => string])[] = [
  ['xlsx xls xlsm', () => t('Excel 表格')],
  ['docx doc', () => t('Word 文档')],
  ['pptx ppt', () => t('PPT 演示文稿')],
  ['pdf', () => t('PDF 文档')],
  ['md', () => 'Markdown'],
  ['txt', () => t('纯文本')],
  ['html htm', () => t('网页文件')],
  ['png jpg jpeg gif webp bmp svg', () => t('图片')],
  ['mp3 wav m4a aac ogg flac', () => t('音频文件')],
  ['mp4 mov webm mkv avi', () => t('视频文件')],
];

export interface SaveDependencies {
  readonly title: string;
  readonly defaultDir?: string;
  readonly win?: Window;
  readonly dialog?: (question: FileQuestion) => Promise<readonly string[]>;
  readonly exists?: (path: string) => boolean;
  readonly writeFile?: (path: string, bytes: Uint8Array) => Promise<void>;
}

/** Takes the extension in lower case, without its dot. */
export function fileTypeLabel(extension: string): string {
  const label = labels.find(([extensions]) => extensions.split(' ').includes(extension))?.[1];
  return label?.() ?? t('{p0} 文件', { p0: extension.toUpperCase() });
}

export function fileFiltersForName(name: string): FileFilter[] {
  const extension = extensionOf(name).toLowerCase();
  return extension ? [{ name: fileTypeLabel(extension), extensions: [extension] }] : [];
}

/** A name that gets its extension here was never confirmed for overwriting, so an existing file is passed by. */
export function ensureSaveExtension(
  chosen: string,
  offeredName: string,
  exists: (path: string) => boolean = () => false,
): string {
  const extension = extensionOf(offeredName);
  if (!extension || !chosen) return chosen;
  const path = chosen.replace(/[. ]+$/, '');
  const name = path.split(/[\\/]/).at(-1) ?? '';
  if (!name) return chosen;
  if (extensionOf(name)) return path;
  if (!exists(`${path}.${extension}`)) return `${path}.${extension}`;
  for (let copy = 1; copy <= MAX_COPIES; copy++) {
    if (!exists(`${path} (${copy}).${extension}`)) return `${path} (${copy}).${extension}`;
  }
  return `${path} (${Date.now()}).${extension}`;
}

/** The path written, or nothing when the user cancelled. */
export async function saveBufferViaDialog(
  name: string,
  bytes: Uint8Array,
  { title, defaultDir, win, dialog = pickFiles, exists = existsSync, writeFile = writeWhole }: SaveDependencies,
): Promise<string | undefined> {
  const [chosen] = await dialog({
    kind: 'save',
    title,
    at: defaultDir ? join(defaultDir, name) : name,
    filters: fileFiltersForName(name),
    ...(win?.alive && { parent: win }),
  });
  if (!chosen) return undefined;
  const path = ensureSaveExtension(chosen, name, exists);
  await writeFile(path, bytes);
  return path;
}

/** "v1.2" and "2024.12.31 report" have none. */
const extensionOf = (name: string) => /^\.((?=.*\p{L})[\p{L}\p{N}]+)$/u.exec(extname(name))?.[1] ?? '';

/** What can't be saved whole leaves the file before it as it was. */
async function writeWhole(path: string, bytes: Uint8Array): Promise<void> {
  const target = existsSync(path) ? realpathSync.native(path) : path;
  const mode = statSync(target, { throwIfNoEntry: false })?.mode ?? USUAL_MODE;
  await writeFileAtomic(target, bytes, { mode: mode & 0o777 });
}
