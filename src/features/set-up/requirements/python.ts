// Installs Python packages that a skill's scripts import.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { neutralFolder } from '../../../base/processes/neutralFolder.ts';
import { t } from '../../../base/texts/translate.ts';

/**
 * When the time is up the child is killed and the promise rejects, so a stuck install ends in the
 * catch below.
 */
const TIMEOUT_MS = 5 * 60_000;
/**
 * Has to start with a letter or digit, so a name can't be read by pip as an option. Version marks
 * such as "==" don't pass either.
 */
const SPEC = /^[A-Za-z\d][\w.-]{0,80}$/;
const runProgram = promisify(execFile);

/** Gives what went wrong, for people. */
export async function installPythonPackage(
  python: string | undefined,
  spec: string,
  log: Log,
): Promise<string | undefined> {
  if (!python) return t('这台电脑上没有可用的 Python，请先安装 Python 3');
  if (!SPEC.test(spec)) return t('「{name}」不是有效的包名', { name: spec });
  try {
    // With `--no-input` pip doesn't wait for an answer that nobody could give.
    await runProgram(python, ['-m', 'pip', 'install', '--disable-pip-version-check', '--no-input', spec], {
      cwd: neutralFolder,
      timeout: TIMEOUT_MS,
      windowsHide: true,
    });
    return undefined;
  } catch (error) {
    // pip explains itself on stderr; when the program couldn't even start there is none, and the
    // error's own message serves.
    const said = text(record(error).stderr) || messageOf(error);
    log.warn('set-up', 'pip install failed', { spec, error: said.slice(-500) });
    if (/externally-managed-environment/.test(said)) {
      return t('系统不让自动安装 Python 包，请用系统的软件包管理器安装 {name}', { name: spec });
    }
    return t('没有装上 {name}，请检查网络后重试', { name: spec });
  }
}
