// Tries whether the program really reads, Chinese and digits, with nothing around it but its own folder: what works only
// beside other programs of this computer won't work on the next one.

import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { CodedError } from '../../../base/codedError.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { t } from '../../../base/texts/translate.ts';
import { ocrEntries } from './binding.ts';
import { OCR_LANGUAGES, OCR_PROGRAM, SELF_TEST_PICTURE, verifyNativeOcrFiles } from './runtimeFolder.ts';

/**
 * For each run of the program, so the two runs together may take up to twice as long.
 */
const PROGRAM_MS = 30_000;
const MOST_OUTPUT_BYTES = 1024 * 1024;
/** What stands in the picture. */
const WRITTEN = ['4827', '中文识别测试'];

const runProgram = promisify(execFile);

/**
 * There is no `ok: false`: what fails is thrown as a CodedError, so whoever holds this value knows
 * that all three checks passed.
 */
export interface OcrSmoke {
  readonly ok: true;
  readonly checks: readonly ['english_digits', 'simplified_chinese', 'isolated_path'];
}

/**
 * Builds the environment from nothing instead of copying the present one, so a library found
 * through the usual PATH can't make the trial succeed. Places for user files lead to the temporary
 * folder. SystemRoot and WINDIR are carried over because Windows programs need them; where they
 * are undefined, Node leaves them out. The entries of ocrEntries come last and win over the rest.
 */
export async function cleanEnv(
  folder: string,
  temporary: string,
  env: Readonly<Environment> = process.env,
): Promise<Environment> {
  const { SystemRoot, WINDIR } = env;
  const places = ['TEMP', 'TMP', 'HOME', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA'];
  return {
    ...{ SystemRoot, WINDIR, PATH: folder },
    ...Object.fromEntries(places.map((name) => [name, temporary])),
    ...{ PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8' },
    ...(await ocrEntries(folder, env)),
  };
}

/** Fails with what is wrong, for people. */
export async function smokeNativeOcr(
  folder: string,
  run: (file: string, args: string[], options: object) => Promise<{ readonly stdout: string }> = runProgram,
): Promise<OcrSmoke> {
  // Comes before the first run, so a program whose digest is wrong isn't started, and before the
  // temporary folder is made, so a failure here leaves nothing to remove.
  await verifyNativeOcrFiles(folder);
  const temporary = await mkdtemp(join(tmpdir(), 'quorvane-ocr-probe-'));
  try {
    const options = {
      ...{ cwd: temporary, env: await cleanEnv(folder, temporary), timeout: PROGRAM_MS },
      ...{ maxBuffer: MOST_OUTPUT_BYTES, windowsHide: true, encoding: 'utf8' },
    };
    const program = join(folder, OCR_PROGRAM);
    // Whole trimmed lines are compared, so a heading above the list or "\r\n" endings do no harm.
    const languages = (await run(program, ['--list-langs'], options)).stdout.split(/\r?\n/).map((line) => line.trim());
    if (!OCR_LANGUAGES.every((language) => languages.includes(language))) {
      throw new CodedError('OCR_LANGUAGES_MISSING', t('OCR 默认业务语言包未就绪'));
    }
    // "stdout" stands where the name of an output file would, and makes the program print the
    // text. Arabic isn't tried on the picture; it just has to be listed.
    const picture = [join(folder, SELF_TEST_PICTURE), 'stdout', '-l', 'chi_sim+eng', '--psm', '6'];
    // Spaces between Chinese characters are common in what is read. "4 8 2 7\n中文 识别 测试" becomes
    // "4827中文识别测试", which contains both texts.
    const read = (await run(program, picture, options)).stdout.replace(/\s/g, '');
    if (!WRITTEN.every((words) => read.includes(words))) {
      throw new CodedError('OCR_READS_WRONG', t('OCR 实测未识别出预期中英文内容'));
    }
    return { ok: true, checks: ['english_digits', 'simplified_chinese', 'isolated_path'] };
  } finally {
    // A failure to remove the folder is swallowed, or it would replace the result or the error
    // that matters.
    await rm(temporary, { recursive: true, force: true, maxRetries: 3 }).catch(() => {}); // the system clears it away
  }
}
