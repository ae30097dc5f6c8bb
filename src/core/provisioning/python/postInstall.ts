// Some packages are of use only with files that they don't bring: a program that goes with the package fetches them.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { number, text } from '../../../base/loose.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { t } from '../../../base/texts/translate.ts';
import type { InstallProgress } from '../../../bridge/requests/localComponents.ts';
import { toldIn } from './downloadLines.ts';
import { hearProgram } from './heardProgram.ts';

export interface PostInstall {
  readonly python: string | undefined;
  readonly id: string;
  /** Its text. */
  readonly program: string;
  readonly args: readonly string[];
  readonly report: (progress: InstallProgress) => void;
  readonly signal?: AbortSignal;
  readonly log: Pick<Log, 'info' | 'warn'>;
}

/** Gives what went wrong. Never fails. */
export async function runPostInstallScript(postInstall: PostInstall): Promise<string | undefined> {
  const { python, id, program, args, report, signal, log } = postInstall;
  // Without an interpreter, nothing is started or logged; the caller just gets this text as the
  // failure.
  if (!python) return t('找不到 Python 运行时');
  let failure = '';
  // With -I, Python ignores PYTHON variables and the user's own packages; with -u, each line comes
  // as soon as it is printed, so progress isn't held back in a buffer. After -c, the first of args
  // is sys.argv[1] for the program.
  const { code, lastError, startFailure } = await hearProgram({
    command: python,
    args: ['-I', '-X', 'utf8', '-u', '-c', program, ...args],
    env: buildPythonEnv(process.env),
    ...(signal && { signal }),
    onLine: (line) => {
      const told = toldIn(line);
      // The last error told wins, and it counts as a failure below even if the exit code is 0.
      if (told?.phase === 'error') failure = text(told.line);
      const [index, total] = [number(told?.index), number(told?.total)];
      if (told?.phase !== 'downloading' || total === 0) return;
      // The index counts from 1 and names the file that is just beginning, so only those before it
      // are done: 2 of 4 gives 25, and 2 of 2 gives 50. A total of 0 has returned above, because
      // it can't be divided by.
      const percent = Math.round(((index - 1) / total) * 100);
      report({ id, phase: 'downloading', percent, line: `${t('正在下载模型资源…')} ${index}/${total}` });
    },
  });
  if (startFailure) return messageOf(startFailure);
  if (code === 0 && !failure) {
    log.info('py-ext', '[py-ext] 装后资源已就绪', { id });
    return undefined;
  }
  // The exit code is the last resort, for a program that ended without any words about the cause.
  const reason = failure || lastError || `exit ${code}`;
  log.warn('py-ext', '[py-ext] 装后资源下载失败', { id, error: reason });
  return reason;
}
