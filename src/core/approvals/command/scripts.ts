// Scripts that a command runs: what stands in them is read like the command itself.

import { posix } from 'node:path';
import { codeOption, isInterpreter, readsSql } from './code.ts';
import { RUNS_LATER } from './filesRunLater.ts';
import { normalizeProgram, quoteArg } from './normalize.ts';
import { UNKNOWN, withoutOutput } from './outputs.ts';
import { isPowerShell, isShell } from './shells.ts';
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
  /** Only where a command may be, such as behind a program that runs others: it may also be what that one reads. */
  readonly isGuess: boolean;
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
const SCRIPT_OPTION = /^(?:-\w*?f|--file=?)(.*)$/s;
const COMMAND_OPTION = /^-\w*c/;
const POWERSHELL_COMMAND_OPTION = /^[-/](?:c|en)/i;
/** Options that take the next word as their value. */
const VALUE_OPTIONS: readonly (readonly [program: RegExp, option: RegExp])[] = [
  [/^(?:powershell|pwsh)/, /^[-/](?:ex|ep|w|o|i[fn]|v|config|ps|cu|se)/i],
  [/sh$/, /^(?:[-+]\w*[oO]|--(?:rcfile|init-file))$/],
  [/^(?:python|pypy|py$)/, /^-\w*[WX]$/],
  [/^(?:node|bun|deno|tsx|ts-node)/, /^(?:-[rC]|--(?:require|import|loader|experimental-loader|env-file|conditions))$/],
  [/^(?:perl|ruby)/, /^-[Ir]$/],
  [/^php/, /^-[cdz]$/],
];
/** The next word names a file that runs first. */
const RUNS_FIRST = /^(?:-r|--(?:require|import|rcfile|init-file))$/;
const WINDOWS_SCRIPT = /\.(?:bat|cmd)$/i;
const POWERSHELL_SCRIPT = /\.ps1$/i;
export const ABSOLUTE = /^(?:[~/\\]|[a-z]:)/i;
const MAX_FOLDERS = 30;
/** As in `make -C tools` and `env --chdir=tools bash a.sh`. */
const STARTS_IN = /^(?:-C|--(?:chdir|cwd|directory|prefix)(?:=(.*))?)$/s;
/** In a path; the variables that the system sets lead to no folder that others could have changed. */
const ONLY_KNOWN_LATER = /[*?[{]|\$any_word/;

/** The files that a command runs: itself, or what it gives to a shell or another program that runs scripts. */
export function filesRun({ program, args, word }: Unwrapped): readonly ScriptRun[] {
  const itself = { path: word, runner: '', args };
  if (READS_SCRIPT.test(program)) return [itself, ...namedByOption(program, args)];
  if (program === 'uv') return [itself, ...pythonScripts(args)];
  if (!isShell(program) && !isInterpreter(program) && !SOURCES.test(program)) return [itself];
  const takesValue = VALUE_OPTIONS.find(([name]) => name.test(program))?.[1];
  const isOperand = (arg: string, at: number) => !/^[-+]/.test(arg) && !takesValue?.test(args[at - 1] ?? '');
  const start = args.findIndex((arg, at) => arg !== 'run' && isOperand(arg, at));
  const options = start < 0 ? args : args.slice(0, start);
  const runner = SOURCES.test(program) ? '.' : program;
  const first = options.flatMap((option, at): ScriptRun[] =>
    RUNS_FIRST.test(option) ? [{ path: args[at + 1] ?? '', runner, args: [], isModule: true }] : [],
  );
  const carriesCode = codeOption(program) ?? (isPowerShell(program) ? POWERSHELL_COMMAND_OPTION : COMMAND_OPTION);
  if (start < 0 || options.some((option) => carriesCode.test(option))) return [itself, ...first];
  const isModule = args[start - 1] === '-m';
  const paths = pathsOf(program, args[start] ?? '', isModule);
  const scripts = paths.map((path, at) => ({
    path,
    runner,
    args: args.slice(start + 1),
    isModule: isModule || at > 0,
  }));
  return [itself, ...first, ...scripts];
}

/** uv run report.py */
function pythonScripts(args: readonly string[]): readonly ScriptRun[] {
  const at = args.findIndex((arg) => arg.endsWith('.py'));
  return at < 0 || args[0] !== 'run' ? [] : [{ path: args[at] ?? '', runner: 'python3', args: args.slice(at + 1) }];
}

const namedByOption = (runner: string, args: readonly string[]): readonly ScriptRun[] =>
  args.flatMap((arg, at) => {
    const named = SCRIPT_OPTION.exec(arg)?.[1];
    return named === undefined ? [] : [{ path: named || (args[at + 1] ?? ''), runner, args: [] }];
  });

/** Where a program looks for what it is told to run. */
function pathsOf(program: string, named: string, isModule: boolean): readonly string[] {
  const path = isModule ? named.replaceAll('.', '/') : named;
  if (isModule) return [`${path}.py`, `${path}/__main__.py`];
  return /^(?:node|bun)/.test(program) && !/\.\w+$/.test(path) ? [path, `${path}.js`] : [path];
}

/** A path as far as it can be known. */
const plainPath = (path: string): string =>
  withoutOutput(path, '.')
    .replace(/^\$\{?HOME\}?(?=\/|$)/, '~')
    .replace(/^\$\{?PWD\}?(?=\/|$)/, '.');

/** Where commands may stand when they name a file, from the folder that the first starts in. */
export function foldersEntered(commands: readonly (readonly string[])[]): readonly string[] {
  const folders = new Set(['.']);
  for (const words of commands) {
    const { program, args } = stripWrappers(words);
    const isChange = /^(?:cd|pushd|chdir)$/.test(program);
    const targets = isChange ? [args.find((arg) => !arg.startsWith('-')) ?? '~'] : foldersOfOptions(words);
    for (const target of targets.map(plainPath)) {
      // A subshell may have come back from where it went.
      for (const folder of [...folders]) folders.add(ABSOLUTE.test(target) ? target : posix.join(folder, target));
    }
    if (folders.size > MAX_FOLDERS) return [...folders, UNKNOWN];
  }
  return [...folders];
}

const foldersOfOptions = (words: readonly string[]): readonly string[] =>
  words.flatMap((word, at) => {
    const option = STARTS_IN.exec(word);
    return option ? [option[1] ?? words[at + 1] ?? ''] : [];
  });

/** Nobody puts programs there without other rights. */
const SYSTEM_FOLDER = /^(?:\/(?:usr|s?bin|opt|nix|snap)(?:\/|$)|\$\{?PATH\b)/;

/** Where the command itself tells the shell to look for programs. */
const foldersOfPrograms = (commands: readonly (readonly string[])[]): readonly string[] => {
  const folders = commands.flat().flatMap((word) => /^PATH=(.*)/s.exec(word)?.[1]?.split(':') ?? []);
  return [...new Set(folders.map(plainPath))].filter((folder) => !SYSTEM_FOLDER.test(folder));
};

/** The scripts that may lie on the disk. Those that nobody changes without a person's word were judged then. */
export function scriptsOnDisk(segments: readonly CommandSegment[]): readonly ScriptOnDisk[] {
  const commands = segments.flatMap(({ tokenVariants }) => tokenVariants);
  const folders = foldersEntered(commands);
  const programs = foldersOfPrograms(commands);
  const runs = new Map<string, ScriptRun & { readonly isGuess: boolean }>();
  for (const { text, tokenVariants, source } of segments) {
    for (const run of tokenVariants
      .map(stripWrappers)
      .flatMap((command) => [...filesRun(command), ...sqlRead(command, text)])) {
      const key = JSON.stringify(run);
      const isGuess = source === 'fragment' && runs.get(key)?.isGuess !== false;
      if (run.path !== '') runs.set(key, { ...run, isGuess });
    }
  }
  return [...runs.values()].flatMap((run) => {
    const path = posix.normalize(plainPath(run.path));
    // Programs without a path are found elsewhere, except on Windows.
    const isFile = run.runner !== '' || /[\\/]/.test(run.path) || WINDOWS_SCRIPT.test(run.path);
    const named = isFile ? [path] : programs.map((folder) => posix.join(folder, path));
    const places = named
      .filter((place) => !RUNS_LATER.test(place))
      .flatMap((place) => (ABSOLUTE.test(place) ? [place] : folders.map((folder) => posix.join(folder, place))));
    if (places.length === 0) return [];
    return [{ ...run, places, mayLieElsewhere: isFile && places.some((place) => ONLY_KNOWN_LATER.test(place)) }];
  });
}

/** mysql shop < tidy.sql */
function sqlRead({ program }: Unwrapped, text: string): readonly ScriptRun[] {
  const path = readsSql(program) ? /(?<!<)<\s*(?![<&(])["']?([^\s"'<>&|;]+)/.exec(text)?.[1] : undefined;
  return path === undefined ? [] : [{ path, runner: program, args: [] }];
}

/** What runs a script, and its text without the line that says so. */
export function readScript(content: string, runner: string): Script {
  if (isInterpreter(runner) || READS_SCRIPT.test(runner) || readsSql(runner)) return { interpreter: runner, content };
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
