// Results of commands that ran in a sandbox, fit to be shown: without the path of the work folder, where that is nobody's
// business, and with the truth about a command that didn't run. Older runtimes on Windows report such a command as done,
// when all that came back is the opening of a command window.

import { literally } from '../../base/literally.ts';
import { isRecord, numeric, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';

export interface RunSurroundings {
  /** Of the computer on which it ran. Absent, it counts as Windows. */
  readonly platform?: string;
  readonly command?: string;
  /** Their paths in the output become the label. */
  readonly workFolders?: readonly string[];
  readonly workFolderLabel?: string;
}

const CMD_BANNER_RE = /^Microsoft Windows \[[^\]]*\d+\.\d+[^\]]*\]$/i;
const PS_BANNER_RE = /^(?:Windows PowerShell|PowerShell \d+(?:\.\d+)+)$/i;
const PROMPT_RE = /^(?:PS )?(?:[A-Z]:\\|\\\\)[^<>|]*>$/i;
/** In other languages and editions of Windows the first line has more words. */
const SHELL_BANNER_RE = /^(?:Microsoft|Windows)\b.*(?:Windows|PowerShell|\[.*\d+\.\d+.*\])/i;
const SHELL_PROMPT_RE = /^(?:PS )?(?:[A-Z]:|\\\\|[~/]).*>$/i;
const MAX_BANNER_LINES = 4;
/** No banner or prompt is longer, and the patterns take too long for lines that are. */
const MAX_LINE = 400;
const MIN_FOLDER_LENGTH = 3;
const PATH_ENDS = String.raw`(?=$|[\\/\s>"'<|:;,)\]}])`;

/** Anything but a record comes back as it is. */
export function normalizeSandboxRunResult(result: unknown, surroundings: RunSurroundings = {}): unknown {
  if (!isRecord(result)) return result;
  const { command = '', platform = 'win32', workFolderLabel = '', workFolders = [] } = surroundings;
  const isWindows = platform === 'win32';
  const clean = (output: unknown) =>
    typeof output === 'string' ? redactWorkDir(output, workFolders, workFolderLabel, isWindows) : output;
  const cleaned = {
    ...result,
    ...('stdout' in result && { stdout: clean(result.stdout) }),
    ...('stderr' in result && { stderr: clean(result.stderr) }),
  };
  const { exitCode, ok, stdout, timedOut } = result;
  const counts = isWindows && timedOut !== true && ok !== false && numeric(exitCode) === 0;
  if (!counts || !looksLikeInteractiveCmdBanner(text(stdout), command)) return cleaned;
  const why = t(
    '命令没有真正执行：只拿到了命令行窗口的开头信息，没有命令自己的输出。这是旧版运行组件在 Windows 上的问题，请更新到最新版本后重试。',
  );
  const stderr = [why, text(clean(result.stderr))].filter(Boolean).join('\n');
  return { ...cleaned, ok: false, notExecuted: true, stderr };
}

/** A command that opens a shell has done what it was asked to. */
export function looksLikeInteractiveCmdBanner(stdout: string, command: string): boolean {
  const lines = linesOf(stdout);
  const isWider = lines.length >= 2 && SHELL_BANNER_RE.test(lines[0] ?? '') && SHELL_PROMPT_RE.test(lines.at(-1) ?? '');
  return (isWider || looksLikeBareShellBanner(stdout)) && !opensShell(command);
}

export function looksLikeBareShellBanner(stdout: string): boolean {
  const lines = linesOf(stdout);
  const [first = '', ...others] = lines;
  const last = others.pop() ?? '';
  if (lines.length > MAX_BANNER_LINES || !PROMPT_RE.test(last)) return false;
  const isNotice = (line: string) => /^\(c\)|copyright|microsoft|https?:\/\/aka\.ms\//i.test(line);
  return (CMD_BANNER_RE.test(first) || PS_BANNER_RE.test(first)) && others.every(isNotice);
}

const linesOf = (output: string): readonly string[] =>
  output
    .split(/\r\n?|\n/)
    .map((line) => line.trim().slice(0, MAX_LINE))
    .filter(Boolean);

/** Its program is a shell that gets nothing to run. */
function opensShell(command: string): boolean {
  const [, program = '', args = ''] = /^\s*(?:start\s+)?"?([^"\s]+)"?(.*)$/is.exec(command) ?? [];
  if (!/(?:^|[\\/])(?:cmd|powershell|pwsh)(?:\.exe)?$/i.test(program)) return false;
  return !/(?:^|\s)(?:\/c|-c\w*|-f\w*|-e\w*)(?:\s|$)/i.test(args) || /\s(?:\/k|-noexit)\b/i.test(args);
}

export function redactWorkDir(output: string, folders: readonly string[], label: string, isWindows: boolean): string {
  if (output === '' || label === '') return output;
  const variants = folders
    .map((folder) => folder.replace(/[\\/]+$/, ''))
    .filter((folder) => folder.length >= MIN_FOLDER_LENGTH)
    .flatMap((folder) => (isWindows ? [folder, folder.replaceAll('/', '\\'), folder.replaceAll('\\', '/')] : [folder]));
  return [...new Set(variants)]
    .sort((one, other) => other.length - one.length)
    .reduce(
      (cleaned, folder) =>
        cleaned.replace(new RegExp(literally(folder) + PATH_ENDS, isWindows ? 'gi' : 'g'), () => label),
      output,
    );
}
