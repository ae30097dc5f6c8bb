// What variables can do to a command: give it its program, or end it and begin another.

import { ASSIGNMENT_RE } from './tables.ts';
import type { CommandSegment, Unwrapped } from './words.ts';

export const POWERSHELL_ASSIGNMENT = /^\$[A-Za-z]\w*(?::\w+)?\s*[-+*/]?=/;
/** With any of these a POSIX shell may have given a variable its value. */
const POSIX_ASSIGNMENT =
  /(?<![\w./-])(?:printf|read|readarray|mapfile|declare|typeset|local|export|readonly|eval|getopts|select|source|for\s+\w+)(?![\w./-])|(?<![$\w:.{])[A-Za-z_]\w*\+?=/;
/** The variable is a folder, the program's name is plain. */
const PROGRAM_IN_FOLDER = /^(?:"\$\{?\w+\}?[^"$`]*\/[\w.+-]+"|\$\{?\w+\}?[\w./+-]*\/[\w.+-]+)(?=\s|$)/;
/** They evaluate the names that they are given, and with them the index of a list. */
const EVALUATES_NAMES =
  /^(?:test|\[\[?|read|unset|declare|typeset|local|export|readonly|let|getopts|mapfile|readarray|wait|compgen|complete)$/;
const SETS_VARIABLES = /^(?:for|select|read|set|export|declare|typeset|local|readonly|printf|mapfile|readarray)?$/;
const DEFINES_FUNCTION = /\(\)\s*\{|\bfunction\s/;

const setsVariables = (command: string) => POSIX_ASSIGNMENT.test(command.replace(/["'\\]/g, ''));

/** Whether the name of a segment's program only comes about as the command runs. */
export function isComputed({ word, args }: Unwrapped, text: string, command: string): boolean {
  if (!/[$`*?[{%!]/.test(word)) return false;
  if (/[$`]/.test(word)) {
    // Without quotes a value may hold several words.
    if (PROGRAM_IN_FOLDER.test(text) && (text.startsWith('"') || !setsVariables(command))) return false;
    return !POWERSHELL_ASSIGNMENT.test(text) || setsVariables(command);
  }
  const name = word.slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1);
  const brace = word.indexOf('{');
  if ((brace >= 0 && /,|\.\./.test(word.slice(brace))) || /%[^%\s]+%|![A-Za-z_]\w*!/.test(name)) return true;
  const isFileList = args.length === 0 && /^\*\.\w+$/.test(name);
  return /[*?[]/.test(name) && !/^(?:\[\[?|\?)$/.test(name) && !isFileList;
}

/** Words whose quoted substitutions a shell may carry out all the same: x='a[$(rm y)]'; echo $((x)) */
export function evaluatedLater(program: string, words: readonly string[], text: string): readonly string[] {
  if (!/'|\\[$`]/.test(text)) return [];
  const evaluates = EVALUATES_NAMES.test(program) || (program === 'printf' && words.includes('-v'));
  return words.filter((word) => /\$[({]|`/.test(word) && (evaluates || ASSIGNMENT_RE.test(word)));
}

/** Whether a variable's value could end the command that it is put into, and begin another. */
export const variablesHoldSyntax = (command: string, segments: Iterable<CommandSegment>): boolean =>
  [...segments].some(({ program, tokenVariants: [words = []] }) => {
    const mayBeValue = SETS_VARIABLES.test(program) || DEFINES_FUNCTION.test(command);
    return words.some((word) => /[;&|\n"'`\\]/.test(word) && (mayBeValue || ASSIGNMENT_RE.test(word)));
  });
