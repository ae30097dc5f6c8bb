// The program that reads text in pictures, as one folder: the program with its libraries and languages, a picture to try it
// with, and a manifest with the digest of each file. Windows has none of its own.

import { existsSync, readFileSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

/** Names the make of the whole folder; another one is installed anew. */
export const OCR_RUNTIME_VERSION = '5.5.0-1';

export const SELF_TEST_PICTURE = 'self-test.png';
export const OCR_PROGRAM = 'tesseract.exe';
export const OCR_LANGUAGES = ['chi_sim', 'eng', 'ara'] as const;

const requiredFiles = [
  OCR_PROGRAM,
  ...OCR_LANGUAGES.map((language) => `tessdata/${language}.traineddata`),
  SELF_TEST_PICTURE,
];

export interface OcrManifest {
  readonly version: string;
  /** Digests by path, with "/". */
  readonly files: Readonly<Record<string, string>>;
}

function readManifest(folder: string): OcrManifest {
  const { version, files } = record(jsonIn(readFileSync(join(folder, 'runtime.json'), 'utf8')));
  const digests = Object.entries(record(files)).map(([path, digest]) => [path, text(digest)]);
  return { version: text(version), files: Object.fromEntries(digests) };
}

/** Whether all of it is there; what the files hold isn't looked at. */
export function nativeOcrReady(folder: string): boolean {
  try {
    const { version, files } = readManifest(folder);
    const paths = Object.keys(files);
    return (
      version === OCR_RUNTIME_VERSION &&
      requiredFiles.every((path) => statSync(join(folder, path)).size > 0) &&
      paths.some((path) => path.endsWith('.dll')) &&
      paths.every((path) => existsSync(join(folder, path)))
    );
  } catch {
    return false;
  }
}

export async function verifyNativeOcrFiles(folder: string): Promise<OcrManifest> {
  if (!nativeOcrReady(folder)) throw new CodedError('OCR_INCOMPLETE', t('OCR 原生程序、语言包或清单缺失'));
  const manifest = readManifest(folder);
  for (const [path, digest] of Object.entries(manifest.files)) {
    const leadsElsewhere = path.includes('..') || path.includes(':') || /^[\\/]/.test(path);
    if (leadsElsewhere || sha256Hex(await readFile(join(folder, path))) !== digest.toLowerCase()) {
      throw new CodedError('OCR_DAMAGED', t('OCR 文件校验失败：{p0}', { p0: path }));
    }
  }
  return manifest;
}
