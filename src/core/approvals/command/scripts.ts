// Scripts that a command runs: what stands in them is read like the command itself.

import { posix } from 'node:path';
import { codeOption, isInterpreter } from './code.ts';
import { RUNS_LATER } from './filesRunLater.ts';
import { normalizeProgram, quoteArg } from './normalize.ts';
import { withoutOutput } from './outputs.ts';
import { isShell } from './shells.ts';
import { type CommandSegment, stripWrappers, type Unwrapped } from './words.ts';

export interface ScriptRun {
  /** As the command names it. */
  readonly path: string;
  /** The program that runs it; empty when the file is started by itself. */
  readonly runner: string;
  readonly args: readonly string[];
  /** May also be installed somewhere. */
  readonly isModule?: boolean;
}

export interface ScriptOnDisk extends ScriptRun {
  /** Where it may lie, seen from the folder that the command starts in. */
  readonly places: readonly string[];
  /** Its path, or the folder, only comes about as the command runs. */
  readonly mayLieElsewhere: boolean;
}

export interface Script {
  /** For a shell script nothing or a shell. */
  readonly interpreter: string;
  readonly content: string;
}

const INTERPRETER_LINE = /^\s*#!\s*\S*\/([^\s/]+)(?:[ \t]+(?:-S[ \t]+)?([\w.]+))?.*/;
const SOURCES = /^(?:source|\.)$/;
/** Programs that take their script by an option. */
const READS_SCRIPT = /^(?:[gmn]?awk|g?sed|psql)$/;
const SCRIPT_OPTION = /^(?:-\w*f|--file)$/;
const COMMAND_OPTION = /^-(?:\w*c|c\w+|en\w*)$/i;
/** They take the next word as their value. */
const VALUE_OPTION =
  /^(?:[-+]\w*[oO]|-[rWXI]|--(?:require|import|loader|experimental-loader|rcfile|init-file|env-file)|-(?:ep|executionpolicy))$/i;
const WINDOWS_SCRIPT = /\.(?:bat|cmd)$/i;
const POWERSHELL_SCRIPT = /\.ps1$/i;
const ABSOLUTE = /^(?:[~/\\]|[a-z]:)/i;
const MAX_FOLDERS = 10;
/** In a path; the variables that the system sets lead to no folder that others could have changed. */
const ONLY_KNOWN_LATER = /[*?]|\$any_word/;

/** The files that a command runs: itself, or what it gives to a shell or another program that runs scripts. */
export function filesRun({ program, args, word }: Unwrapped): readonly ScriptRun[] {
  const itself = { path: word, runner: '', args };
  const option = READS_SCRIPT.test(program) ? args.findIndex((arg) => SCRIPT_OPTION.test(arg)) : -1;
  if (option >= 0) return [itself, { path: args[option + 1] ?? '', runner: program, args: [] }];
  const takesScript = isShell(program) || isInterpreter(program) || SOURCES.test(program);
  const isOperand = (arg: string, at: number) => !/^[-+]/.test(arg) && !VALUE_OPTION.test(args[at - 1] ?? '');
  const start = takesScript ? args.findIndex((arg, at) => arg !== 'run' && isOperand(arg, at)) : -1;
  const carriesCode = codeOption(program) ?? COMMAND_OPTION;
  if (start < 0 || args.slice(0, start).some((arg) => carriesCode.test(arg))) return [itself];
  const named = args[start] ?? '';
  const isModule = args[start - 1] === '-m';
  const path = isModule ? `${named.replaceAll('.', '/')}.py` : named;
  return [itself, { path, runner: SOURCES.test(program) ? '.' : program, args: args.slice(start + 1), isModule }];
}

/** A path as far as it can be known. */
const plainPath = (path: string): string =>
  withoutOutput(path, '.')
    .replace(/^\$\{?HOME\}?(?=\/|$)/, '~')
    .replace(/^\$\{?PWD\}?(?=\/|$)/, '.');

/** Where a command may stand when it names a file, from the folder that it starts in. */
function foldersEntered(commands: readonly Unwrapped[]): readonly string[] {
  const folders = ['.'];
  for (const { program, args } of commands) {
    const target = /^(?:cd|pushd|chdir)$/.test(program) ? args.find((arg) => !arg.startsWith('-')) : undefined;
    if (target === undefined || folders.length > MAX_FOLDERS) continue;
    const folder = plainPath(target);
    folders.push(ABSOLUTE.test(folder) ? folder : posix.join(folders.at(-1) ?? '.', folder));
  }
  return folders;
}

/** The scripts that may lie on the disk. Those that nobody changes without a person's word were judged then. */
export function scriptsOnDisk(segments: readonly CommandSegment[]): readonly ScriptOnDisk[] {
  const commands = segments.flatMap(({ tokenVariants }) => tokenVariants.map(stripWrappers));
  const folders = foldersEntered(commands);
  // Programs without a path are found elsewhere, except on Windows.
  const isFile = ({ path, runner }: ScriptRun) =>
    path !== '' && (runner !== '' || /[\\/]/.test(path) || WINDOWS_SCRIPT.test(path));
  const runs = new Map(commands.flatMap(filesRun).map((run) => [JSON.stringify(run), run]));
  return [...runs.values()].filter(isFile).flatMap((run) => {
    const path = posix.normalize(plainPath(run.path));
    if (RUNS_LATER.test(path)) return [];
    const places = ABSOLUTE.test(path) ? [path] : folders.map((folder) => posix.join(folder, path));
    return [{ ...run, places, mayLieElsewhere: places.some((place) => ONLY_KNOWN_LATER.test(place)) }];
  });
}

/** What runs a script, and its text without the line that says so. */
export function readScript(content: string, runner: string): Script {
  if (isInterpreter(runner) || READS_SCRIPT.test(runner)) return { interpreter: runner, content };
  const [, program = '', behindEnv = ''] = INTERPRETER_LINE.exec(content) ?? [];
  const interpreter = normalizeProgram(program === 'env' ? behindEnv : program);
  return { interpreter, content: content.replace(INTERPRETER_LINE, '') };
}

/** A command line that does the same as the script; nothing for what is no script but a program. */
export function commandOfScript({ path, runner, args }: ScriptRun, given: string): string | undefined {
  if (given.includes('\0')) return undefined;
  const { interpreter, content } = readScript(given, runner);
  if (WINDOWS_SCRIPT.test(path)) return `cmd /c ${quoteArg(content)}`;
  if (POWERSHELL_SCRIPT.test(path)) return `pwsh -Command ${quoteArg(content)}`;
  if (interpreter === '' || isShell(interpreter)) {
    return args.length > 0 ? `set -- ${args.map(quoteArg).join(' ')}\n${content}` : content;
  }
  // No line of the script may end it early.
  const mark = `END_${'_'.repeat(Math.max(0, ...(content.match(/END_+/g) ?? []).map(({ length }) => length)))}`;
  return `${interpreter} <<'${mark}'\n${content}\n${mark}`;
}
