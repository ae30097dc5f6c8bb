// Tells the agent where the program lies that reads text in pictures. A program that the user named stays.

import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Environment } from '../../../base/processes/environment.ts';
import { readAgentEnv, upsertEnv } from '../../models/agentHome/envFile.ts';
import { tesseractDataDir } from './languageData.ts';
import { nativeOcrReady, OCR_PROGRAM, SELF_TEST_PICTURE } from './runtimeFolder.ts';

/** As the agent's tools and the program itself look for it. */
interface OcrEntries {
  readonly QUORVANE_TESSERACT_BIN: string;
  readonly TESSDATA_PREFIX: string;
}

type System = Pick<NodeJS.Process, 'platform' | 'arch' | 'env'>;

/** Where it is installed when it didn't come with the application. */
export const installedOcrFolder = (agentHome: string): string => join(agentHome, 'native-ocr');

/** For a folder on Windows. */
export const ocrEntries = async (folder: string, env: Readonly<Environment>): Promise<OcrEntries> => ({
  QUORVANE_TESSERACT_BIN: join(folder, OCR_PROGRAM),
  TESSDATA_PREFIX: await tesseractDataDir(join(folder, 'tessdata'), { env }),
});

/** `vendorDir` is the agent runtime's. True when the agent is told something new. */
export async function bindOcrRuntime(
  vendorDir: string,
  agentHome: string,
  { platform, arch, env }: System = process,
): Promise<boolean> {
  const named = readAgentEnv(agentHome).QUORVANE_TESSERACT_BIN;
  const isThere = named !== undefined && existsSync(named);
  if (platform === 'darwin') {
    const folder = join(vendorDir, 'dist', `darwin-${arch}`, 'native');
    if (isThere || !existsSync(join(folder, 'runtime.json'))) return false;
    const program = join(folder, 'bin', 'tesseract');
    return upsertEnv(agentHome, { QUORVANE_TESSERACT_BIN: program, TESSDATA_PREFIX: join(folder, 'tessdata') });
  }
  if (platform !== 'win32' || arch !== 'x64') return false;
  // Only our own folders have the picture.
  if (isThere && !existsSync(join(dirname(named), SELF_TEST_PICTURE))) return false;
  const folders = [join(vendorDir, 'dist', 'win32-x64', 'ocr'), installedOcrFolder(agentHome)];
  const ready = folders.find(nativeOcrReady);
  return ready !== undefined && upsertEnv(agentHome, { ...(await ocrEntries(ready, env)) });
}
