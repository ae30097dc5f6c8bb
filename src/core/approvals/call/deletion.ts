// Tells whether a command deletes files, or changes what others have already fetched from a git remote.

import { normalizeProgram } from '../command/normalize.ts';
import { isUnknownWord, withoutVariables } from '../command/outputs.ts';

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

/** These delete even without naming a file: it may come from the command before. */
const DELETE_ALWAYS = words(
  'remove-item ri clear-content clc clear-item clear-recyclebin srm wipe sdelete rimraf del-cli trash-empty',
);
const DELETE_FILE_PROGRAMS = words('rm grm rmdir rd del erase unlink shred trash trash-put truncate gio-trash');
const TAKES_SLASH_OPTIONS = words('del erase rd rmdir');
const COPIES = words('cp ln mv install copy move mklink copy-item new-item');
/** Options of archivers that delete what was packed. */
const MOVES_TO_ARCHIVE: ReadonlyMap<string, RegExp> = new Map([
  ['tar', /^--remove/],
  ['zip', /^(?:--move|-[a-zA-Z]*m[a-zA-Z]*)$/],
  ['7z', /^-sdel$/],
]);
const GIT_VALUE_OPTIONS = words('-C -c --git-dir --work-tree --namespace --super-prefix --config-env --exec-path');

const EMPTIES = /^(?::|true|cat \/dev\/null|type nul|echo -n|printf (?:''|""))?\s*\d?>\|?\s*(?!&|>|\/dev\/)\S+$/i;
/** Programs that delete when told to. */
const MAY_DELETE = /\/(?:find|rsync|git|busybox|toybox|coreutils|perl|sudo)$/;
/** cp $(which rm) x */
const FINDS_DELETER =
  /^(?:\$\(|`)\s*(?:which|command|type|whence|where)\b.*\b(?:rm|rmdir|unlink|shred|find|rsync|git|busybox|sudo)\b/;

/** Without what is left of quotes in a text that was cut apart. */
const cleanArg = (word: string) => word.replace(/^["'`]+|["'`)]+$/g, '');

/** Also when a variable holds it, or is part of it. */
const hasOption = (args: readonly string[], option: RegExp): boolean =>
  args.some((word) => isUnknownWord(word) || option.test(word) || option.test(withoutVariables(word)));

function hasDeleteTarget(program: string, args: readonly string[]): boolean {
  const end = args.indexOf('--');
  const isOption = (word: string) =>
    word === '' ||
    (/^-/.test(word) && !/^-\w+:./.test(word)) ||
    (TAKES_SLASH_OPTIONS.has(program) && /^\/\w$/.test(word));
  return args.some((word, at) => (end >= 0 && at > end) || !isOption(word));
}

/** The subcommand behind git's own options. */
export function gitSubcommand(args: readonly string[]): { readonly name: string; readonly rest: readonly string[] } {
  let at = 0;
  while (args[at]?.startsWith('-')) at += GIT_VALUE_OPTIONS.has(args[at] ?? '') ? 2 : 1;
  return { name: (args[at] ?? '').toLowerCase(), rest: args.slice(at + 1) };
}

export function detectDelete(program: string, given: readonly string[]): boolean {
  const args = given.map(cleanArg);
  // The last is a method: (Get-Item a.txt).Delete()
  if (DELETE_ALWAYS.has(program) || /\.delete(?:file|folder)?$/.test(program)) return true;
  if (/^(?:%|foreach|foreach-object)$/.test(program)) return args.some((word) => /^delete$/i.test(word));
  if (program === 'robocopy') return args.some((word) => /^\/(?:mir|purge|mov\w*)$/i.test(word));
  if (DELETE_FILE_PROGRAMS.has(program)) return hasDeleteTarget(program, args);
  if (program === 'gio') return args[0]?.toLowerCase() === 'trash' && hasDeleteTarget('gio-trash', args.slice(1));
  if (program === 'find') return hasOption(args, /^-delete$/);
  const moves = MOVES_TO_ARCHIVE.get(program);
  if (moves) return args.some((word) => moves.test(word));
  if (program === 'rsync') return hasOption(args, /^--(?:del|remove-source)/);
  if (program === 'dd') return args.some((word) => /^if=(?:\/dev\/null|nul)$/i.test(word));
  if (COPIES.has(program)) return replacesOrRenames(args);
  if (program !== 'git') return false;
  const { name, rest } = gitSubcommand(args);
  if (name === 'rm') return !rest.includes('--cached') && hasDeleteTarget('rm', rest);
  return name === 'clean' && hasOption(rest, /^--f|^-[a-zA-Z]*f/);
}

/** A program that deletes gets another name, or a file is replaced by nothing. */
function replacesOrRenames(args: readonly string[]): boolean {
  const deletes = (path: string) => DELETE_FILE_PROGRAMS.has(normalizeProgram(path)) || MAY_DELETE.test(path);
  return (
    args.some((word) => /^(?:\/dev\/null|nul)$/i.test(word)) ||
    args.slice(0, -1).some((path) => (/(?:^|\/)bin\//.test(path) && deletes(path)) || FINDS_DELETER.test(path))
  );
}

/** Such as `: > notes.txt` or `> notes.txt`: nothing is left of the file. */
export const emptiesFile = (text: string): boolean => EMPTIES.test(text.replace(/"[^"]+"|'[^']+'/g, 'x'));

/** `git checkout` with the names of files takes back what was not committed. */
export function detectDiscard(program: string, given: readonly string[]): boolean {
  if (program !== 'git') return false;
  const { name, rest } = gitSubcommand(given.map(cleanArg));
  if (name !== 'checkout' || rest.some((word) => /^-(?:[bBt]|-orphan|-track|-detach)/.test(word))) return false;
  const operands = rest.filter((word) => !word.startsWith('-'));
  return operands.length > 1 || operands.some((word) => /[a-z_-]\.[a-z]\w{0,5}$/i.test(word));
}

export function detectForcePush(program: string, args: readonly string[]): boolean {
  if (program !== 'git') return false;
  const { name, rest } = gitSubcommand(args.map(cleanArg));
  // Long options may be shortened as long as they stay unique.
  return name === 'push' && hasOption(rest, /^--(?:[Ff]orce|m|de|pru)|^-[a-zA-Z]*[fd]|^[+:]\S/);
}
