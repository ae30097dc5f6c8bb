// Program code within a command (python -c …). What it does can't be followed here; it is only told whether it may
// delete, start other programs, send files away, or make up code as it runs.

import { RUNS_LATER } from './filesRunLater.ts';
import type { Payload } from './payloads.ts';
import { sedScripts, sedStartsPrograms } from './sedScript.ts';
import { DOCUMENT, HERE_STRING } from './tokens.ts';

/** Programs that run code, and the option whose value it is. */
const INTERPRETERS: readonly (readonly [program: RegExp, option: RegExp])[] = [
  [/^(?:python|pypy)[\d.]*w?$|^py$/, /^-[a-zA-Z]*c/],
  [/^(?:node|nodejs|bun|tsx|ts-node)$/, /^(?:-pe?|-e|--eval|--print)(?:=|$)/],
  [/^deno$/, /^eval$/],
  [/^(?:perl|ruby)[\d.]*$/, /^-[a-zA-Z\d]*[eE]/],
  [/^php[\d.]*$/, /^(?:-[rRBE]|--run|--process-\w+)/],
  [/^(?:lua(?:jit)?[\d.]*|rscript|julia|groovy|osascript|expect|tclsh|elixir|ghc|scala)$/, /^(?:-[ec]|--eval)/],
];
const SQL_CLIENT = /^(?:sqlite3|psql|mysql|mariadb)$/;
/** Programs that leave their own language for a command when told so. */
const ESCAPES: readonly (readonly [program: RegExp, leaves: RegExp])[] = [
  [/^[gmn]?awk$/, /\bsystem\s*\(|(?<!\|)\|&?\s*(?:getline|"|\$\w|\w+\s*(?:[;}\n]|$))/],
  [
    /^(?:vim?|nvim|view|ex|ed|emacs|gdb|lldb)$/,
    /!|\b(?:system|shell|terminal|exec\w*|call-process|delete(?:-\w+|\())|\b(?:py\w*|lua|perl|ruby)\s/,
  ],
  [SQL_CLIENT, /(?:^|\n)\s*[.\\](?:shell|system|!)|\bprogram\s+'/i],
  [/^(?:nc|ncat|netcat|socat)$/, /^-\w*[ec]$|^--(?:\w+-)?exec|\b(?:exec|system|shell):/i],
];
const SED = /^g?sed$/;
/** What make runs as it reads its words. */
const MAKE_STARTS = /\$[({]shell\s|^--?E/i;
/** Modules of Python that run the words behind them. */
const RUNS_WORDS = /^(?:timeit|pdb)$/;
/** Programs that only leave their language when a script says so; a person can't see the script if it is a stream. */
const TAKES_SCRIPT_FILE = /^(?:[gmn]?awk|g?sed|g?make)$/;
const ASKS_ABOUT_ITSELF = /^(?:-[vVh]|--version|--help|-version|--test)$/;

const REACHES_FURTHER = new RegExp(
  [
    // Elsewhere the word is part of a text, as in { role: "system" }.
    /[.:&$]\s*system\b|\bimport\b.*\bsystem\b|(?<!["'])\bsystem\s*(?:["`(]|'(?!s\b))|\bsystem\s+(?:qw|\$)/,
    /\b(?:popen\w*|subprocess|child_process|spawn\w*|exec[vl]\w*|execFile\w*|execSync|fork|shell_exec|passthru)\b/,
    /\b(?:proc_open|pty|Open3|ProcessBuilder|getRuntime|Deno\.(?:run|Command)|Bun\.\$|do shell script|ctypes|cffi)\b/,
    /(?<![.\w])(?:exec|eval)\b|(?<![.\w])compile\s*\(|\bFunction\s*\(|\bconstructor\.constructor\b/,
    /\b(?:__import__|importlib|__builtins__|__dict__|__globals__|__subclasses__)\b|\b(?:vars\s*\((?!\s*(?:args|parser|options)\b)|globals\s*\()/,
    /\bgetattr\s*\((?!\s*[\w.]+\s*,\s*(?<quote>["'])(?!system|popen|exec|spawn|fork|eval|rem|unlink|rm|__)\w+\k<quote>\s*[,)])|\b(?:require|import)\s*\((?!\s*(?:'[^']*'|"[^"]*")\s*\))/,
    /\b(?:rmtree|unlink\w*|rmdir\w*|removedirs|rimraf|FileUtils|remove_(?:entry\w*|tree)|remove(?:Sync|All)|rm(?:Sync)?)\b|(?:\.|\bf)truncate(?:Sync)?\b/,
    /\bemptyDir|\bsend2trash\b|\bfs-extra\b[^;\n]*\bremove\b/,
    /\b(?:os|Deno|File|Dir|fs|shutil)\s*\.\s*(?:remove|del)\w*|\bimport\b.*\bremove\b|\bdelete\s+(?:posix|file|folder|every)\b|\bdo script\b/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
/** In Perl, Ruby and PHP backquotes run a command, and so does a pipe in the name of a file. */
const RUNS_IN_PLACE = /`|%x\W|\bqx\W|["'(]\s*\||\|\s*["')]|\$\w+\s*\(/;

/** A single variable, such as the key for a service, is what scripts are given it for. */
const READS_HERE =
  /\bopen\s*\((?![^()\n]*,\s*(?:mode\s*=\s*)?["'][wax])|read_?file|read_(?:text|bytes)|\benviron\b(?!\[|\.get\b)|process\.env(?!\.\w|\[["'])/i;
/** Comments of whole lines that hold no sign with which anything could be called. */
const PLAIN_COMMENTS = /^[ \t]*(?:#|\/\/|\*)[^(`$"'{\n]*$/gm;
const WRITES = /write|append|copy|rename|replace|link|['"][rwax]b?\+?['"]|>/i;
/** Asking for a fixed address sends nothing. */
const SENDS =
  /\.(?:post|put|sendall)\s*\(|\b(?:urlopen|fetch)\s*\((?!\s*(?:'[^'\n]*'|"[^"\n]*")\s*\))|XMLHttp|https?\.request|\bsocket\b/i;
/** Code that is only known as the command runs: python3 -c "$(curl …)" */
const IS_MADE_UP = /^\s*(?:(?:\$\(|`)\s*[a-z][\w./-]*\s+(?:["'\w/.~]|-[a-z])|\$\{?\w+\}?\s*$)/i;

/** The option by which a program gets its code. */
export const codeOption = (program: string) => INTERPRETERS.find(([name]) => name.test(program))?.[1];
const escapeOf = (program: string) => ESCAPES.find(([name]) => name.test(program))?.[1];

export const isInterpreter = (program: string): boolean => codeOption(program) !== undefined;
export const readsSql = (program: string): boolean => SQL_CLIENT.test(program);
/** Whether a program takes its input for code of its own. */
export const readsCode = (program: string): boolean =>
  isInterpreter(program) || SED.test(program) || escapeOf(program) !== undefined;

/** Whether code may send what it reads here, or write what runs later. */
export const sendsOrPlants = (code: string): boolean =>
  (READS_HERE.test(code) && SENDS.test(code)) || (RUNS_LATER.test(code) && WRITES.test(code));

export function codeReachesFurther(program: string, given: string): boolean {
  const code = given.includes('\n') ? given.replace(PLAIN_COMMENTS, '') : given;
  if (SED.test(program)) return sedStartsPrograms(code);
  // In awk a "|" within a text runs nothing.
  const known = /awk$/.test(program) ? code.replace(/"(?:[^"\\]|\\.)*"/g, '""') : code;
  if (!isInterpreter(program)) return escapeOf(program)?.test(known) === true;
  if (sendsOrPlants(code)) return true;
  return REACHES_FURTHER.test(code) || (/^(?:perl|ruby|php)/.test(program) && RUNS_IN_PLACE.test(code));
}

export function codePayloads(program: string, args: readonly string[]): readonly Payload[] {
  const option = codeOption(program);
  if (option) return interpreterPayloads(program, option, args);
  if (/^g?make$/.test(program) && args.some((word) => MAKE_STARTS.test(word))) return [{ opaque: 'program-code' }];
  const script = TAKES_SCRIPT_FILE.test(program) ? args.findIndex((word) => /^(?:-\w*f|--file)$/.test(word)) : -1;
  if (script >= 0 && readsStream(args[script + 1] ?? '') && !args.includes(DOCUMENT))
    return [{ opaque: 'shell-input' }];
  const code = SED.test(program) ? sedScripts(args) : args;
  return code.some((word) => codeReachesFurther(program, word)) ? [{ opaque: 'program-code' }] : [];
}

function interpreterPayloads(program: string, option: RegExp, args: readonly string[]): readonly Payload[] {
  const at = args.findIndex((word) => option.test(word));
  if (at >= 0) {
    const isMadeUp = args.slice(at + 1).some((word) => IS_MADE_UP.test(word));
    // Perl and node take code before it, too: -M'POSIX; …', --import 'data:…'
    return isMadeUp || codeReachesFurther(program, args.join('\n')) ? [{ opaque: 'program-code' }] : [];
  }
  // The lines of a here-document are judged with the command that they belong to.
  const given = args.findIndex((word) => word === HERE_STRING || RUNS_WORDS.test(word));
  if (given >= 0 && codeReachesFurther(program, args.slice(given).join('\n'))) return [{ opaque: 'program-code' }];
  if (given >= 0 || args.includes(DOCUMENT) || args.some((word) => ASKS_ABOUT_ITSELF.test(word))) return [];
  const operands = program === 'deno' && args[0] === 'run' ? args.slice(1) : args;
  const script = operands.find((word) => !word.startsWith('-') || word.startsWith('-m'));
  return script === undefined || readsStream(script) ? [{ opaque: 'shell-input' }] : [];
}

/** Whether a script is no file that stands there, but what another program or a web site puts out. */
export const readsStream = (script: string): boolean =>
  /^(?:-$|<|https?:|\/dev\/(?:stdin|fd)|\/proc\/[^/]+\/fd)/.test(script);
