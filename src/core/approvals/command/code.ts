// Program code within a command (python -c …). What it does can't be followed here; it is only told whether it may
// delete, start other programs, or make up code as it runs.

import type { Payload } from './payloads.ts';

/** Programs that run code, and the option whose value it is. */
const INTERPRETERS: readonly (readonly [program: RegExp, option: RegExp])[] = [
  [/^(?:python|pypy)[\d.]*w?$|^py$/, /^-[a-zA-Z]*c/],
  [/^(?:node|nodejs|bun|tsx|ts-node)$/, /^(?:-pe?|-e|--eval|--print)(?:=|$)/],
  [/^deno$/, /^eval$/],
  [/^(?:perl|ruby)[\d.]*$/, /^-[a-zA-Z\d]*[eE]/],
  [/^php[\d.]*$/, /^(?:-[rRBE]|--run|--process-\w+)/],
  [/^(?:lua(?:jit)?[\d.]*|rscript|julia|groovy|osascript|expect|elixir|ghc|scala)$/, /^(?:-[ec]|--eval)/],
];
const SQL_CLIENT = /^(?:sqlite3|psql|mysql|mariadb)$/;
/** Programs that leave their own language for a command when told so. */
const ESCAPES: readonly (readonly [program: RegExp, leaves: RegExp])[] = [
  [/^[gmn]?awk$/, /\bsystem\s*\(|(?<!\|)\|&?\s*(?:getline|"|\w+\s*(?:[;}\n]|$))/],
  [/^g?sed$/, /(?:^|[;{}\n/\d$])\s*e(?:\s|$)|\/[gpimI\d]*e[gpimI\d]*\s*(?:$|[;}\n])/],
  [/^(?:vim?|nvim|view|ex|ed|emacs|gdb|lldb)$/, /!|\b(?:system|shell|terminal|exec\w*|call-process)\b/],
  [SQL_CLIENT, /(?:^|\n)\s*[.\\](?:shell|system|!)|\bprogram\s+'/i],
  [/^(?:nc|ncat|netcat|socat)$/, /^-\w*[ec]$|^--(?:\w+-)?exec|\b(?:exec|system|shell):/i],
];
const ASKS_ABOUT_ITSELF = /^(?:-[vVh]|--version|--help|-version)$/;

const REACHES_FURTHER = new RegExp(
  [
    /\b(?:system|popen\w*|subprocess|child_process|spawn\w*|exec[vl]\w*|execFile\w*|execSync|fork|shell_exec|passthru)\b/,
    /\b(?:proc_open|pty|Open3|ProcessBuilder|getRuntime|Deno\.(?:run|Command)|Bun\.\$|do shell script|ctypes|cffi)\b/,
    /(?<![.\w])(?:exec|eval)\b|(?<![.\w])compile\s*\(|\bFunction\s*\(|\bconstructor\.constructor\b/,
    /\b(?:__import__|importlib|__builtins__|__dict__|__globals__|__subclasses__)\b|\b(?:vars|globals)\s*\(/,
    /\bgetattr\s*\(|\b(?:require|import)\s*\((?!\s*(?:'[^']*'|"[^"]*")\s*\))/,
    /\b(?:rmtree|unlink\w*|rmdir\w*|removedirs|rimraf|FileUtils|remove_entry\w*|truncate|rm(?:Sync)?)\b/,
    /\b(?:os|Deno|File|Dir|fs|shutil)\s*\.\s*(?:remove|del)\w*|\bimport\b.*\bremove\b|\bdelete\s+(?:posix|file|folder|every)\b|\bdo script\b/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
/** In Perl, Ruby and PHP backquotes run a command, and so does a pipe in the name of a file. */
const RUNS_IN_PLACE = /`|%x\W|\bqx\W|["'(]\s*\||\|\s*["')]|\$\w+\s*\(/;

const optionOf = (program: string) => INTERPRETERS.find(([name]) => name.test(program))?.[1];
const escapeOf = (program: string) => ESCAPES.find(([name]) => name.test(program))?.[1];

export const isInterpreter = (program: string): boolean => optionOf(program) !== undefined;
export const readsSql = (program: string): boolean => SQL_CLIENT.test(program);
/** Whether a program takes its input for code of its own. */
export const readsCode = (program: string): boolean => isInterpreter(program) || escapeOf(program) !== undefined;

export function codeReachesFurther(program: string, code: string): boolean {
  // In awk a "|" within a text runs nothing.
  const known = /awk$/.test(program) ? code.replace(/"(?:[^"\\]|\\.)*"/g, '""') : code;
  if (!isInterpreter(program)) return escapeOf(program)?.test(known) === true;
  return REACHES_FURTHER.test(code) || (/^(?:perl|ruby|php)/.test(program) && RUNS_IN_PLACE.test(code));
}

export function codePayloads(program: string, args: readonly string[]): readonly Payload[] {
  const option = optionOf(program);
  if (option) return interpreterPayloads(program, option, args);
  return args.some((word) => codeReachesFurther(program, word)) ? [{ opaque: 'program-code' }] : [];
}

function interpreterPayloads(program: string, option: RegExp, args: readonly string[]): readonly Payload[] {
  const at = args.findIndex((word) => option.test(word));
  if (at >= 0) return codeReachesFurther(program, args.slice(at).join('\n')) ? [{ opaque: 'program-code' }] : [];
  // The lines of a here-document are judged with the command that they belong to.
  if (args.includes('<<') || args.some((word) => ASKS_ABOUT_ITSELF.test(word))) return [];
  const script = args.find((word) => !word.startsWith('-') || word.startsWith('-m'));
  return script === undefined || readsStream(script) ? [{ opaque: 'shell-input' }] : [];
}

/** Whether a script is no file that stands there, but what another program puts out. */
export const readsStream = (script: string): boolean => /^(?:-$|<|\/dev\/(?:stdin|fd)|\/proc\/self\/fd)/.test(script);
