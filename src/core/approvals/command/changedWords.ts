// The words of a command that may name what it changes. Whatever isn't known to leave its files alone counts in full.

import { analyzeCommand, type CommandSegment } from './analyze.ts';
import { codeOption, isInterpreter } from './code.ts';
import { WRITES_NOTHING } from './fragments.ts';
import { foldersEntered } from './scripts.ts';
import { isShell } from './shells.ts';
import { DOCUMENT } from './tokens.ts';

export interface ChangedWords {
  readonly words: readonly string[];
  /** Where they may start, from the folder of the command. */
  readonly folders: readonly string[];
}

/** Programs that change no file, whatever their options. Shells and `xargs` run commands that are looked at by themselves. */
const READERS =
  /^(?:|basename|cat|cd|cksum|cmp|column|comm|cut|df|diff|dirname|du|echo|egrep|export|false|fgrep|file|grep|head|jq|ls|md5sum|nl|od|printf|pushd|popd|pwd|read|realpath|set|sha\d+sum|stat|strings|tac|tail|test|tr|true|type|wc|which|xargs|\[\[?)$/;
/** Others, with the options that make them change something. */
const MOSTLY_READERS: Readonly<Record<string, RegExp>> = {
  date: /^(?:-\w*s|--s)/,
  file: /^(?:-\w*C|--compile)/,
  find: /^-(?:delete|exec|ok|fprint|fls)/,
  rg: /^--(?:pre|hostname-bin)/,
  sort: /^(?:-\w*[oT]|--(?:o|t|comp))/,
  tree: /^(?:-\w*o|--output)/,
};
const GIT_READS = /^(?:add|blame|commit|diff|grep|log|ls-files|rev-parse|shortlog|show|status)$/;
const COPIES = /^(?:cp|copy|install|ln|rsync|scp)$/;
const NAMES_TARGET = /^(?:-\w*t|--target|--remove-source|--delete)/;
const REDIRECTED_TO = />\|?\s*("[^"]*"|'[^']*'|[^\s;&|<>()]+)/g;
const CODE_CHANGES =
  /write|appendfile|copy|move|rename|os\.replace|link|remove|rmdir|rmtree|mkdir|touch|save|dump|truncate|chmod|\bto_\w+\(|["'](?:[wax]b?\+?|rb?\+)["']|exec|spawn|system|subprocess|popen|eval|>>|`/i;
/** It only shows as the command runs. */
const UNKNOWN_WORD = /[$`]/;
const PIECE = /[^\s"'`<>|;&()=]+/g;

export function changedWords(command: string): ChangedWords {
  const { segments, opaque } = analyzeCommand(command);
  const folders = foldersEntered(segments.flatMap(({ tokenVariants }) => tokenVariants));
  const changed = segments.map((segment) => changedBy(segment, command));
  const isUnknown = (words: readonly string[]) => words.some((word) => word === DOCUMENT || UNKNOWN_WORD.test(word));
  const isChanging = changed.some((words) => words.length > 0);
  const isUnclear = opaque.length > 0 || changed.some(isUnknown) || (isChanging && isUnknown(folders));
  const words = isUnclear
    ? [command, ...segments.flatMap(({ tokenVariants }) => tokenVariants.flat())]
    : changed.flat();
  return { words: [...new Set(words.flatMap((word) => [word, ...(word.match(PIECE) ?? [])]))], folders };
}

function changedBy({ program, args, privileged, text, tokenVariants }: CommandSegment, command: string) {
  const written = [...text.replace(WRITES_NOTHING, '_').matchAll(REDIRECTED_TO)].map(([, target = '']) => target);
  // On Windows a backslash stands between folders, elsewhere it protects a letter.
  const redirected = written.flatMap((target) => [target.replace(/["']/g, ''), target.replace(/["'\\]/g, '')]);
  if (!privileged && onlyReads(program, args, command)) return redirected;
  const operands = args.filter((word) => !word.startsWith('-'));
  if (COPIES.test(program) && operands.length > 1 && !args.some((word) => NAMES_TARGET.test(word))) {
    return [...redirected, operands.at(-1) ?? ''];
  }
  return [...redirected, ...tokenVariants.flat()];
}

/** Whether a program that people take for a reader is told to write or run something. */
export function changesByOption(program: string, args: readonly string[]): boolean {
  const changing = program === 'git' ? /^--output(?!-indicator)/ : readerOption(program);
  return changing !== undefined && args.some((word) => changing.test(word));
}

const readerOption = (program: string): RegExp | undefined =>
  Object.hasOwn(MOSTLY_READERS, program) ? MOSTLY_READERS[program] : undefined;

function onlyReads(program: string, args: readonly string[], command: string): boolean {
  if (READERS.test(program) || isShell(program)) return true;
  if (readerOption(program)) return !changesByOption(program, args);
  if (program === 'git') return GIT_READS.test(args[0] ?? '') && !changesByOption(program, args);
  const carriesCode = args.includes(DOCUMENT) || args.some((word) => codeOption(program)?.test(word));
  const editsInPlace = args.some((word) => /^-\w*i/.test(word));
  return isInterpreter(program) && carriesCode && !editsInPlace && !CODE_CHANGES.test(command);
}
